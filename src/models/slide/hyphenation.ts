import { type ContentLanguage, likeliestLanguage } from '../language/content-language.ts'

/*
 * Where long words may be broken. The patterns of a language are large and rarely needed: they load when
 * the first word is wider than its line, and until then words shrink instead.
 */

/** Puts soft hyphens into a word. */
export type Hyphenate = (word: string) => string
/** Answers `null` for a language without patterns. */
export type LoadHyphenation = (language: ContentLanguage) => Promise<Hyphenate | null>

let loadHyphenation: LoadHyphenation | undefined
const loaded = new Map<ContentLanguage, Hyphenate | null>()
const loading = new Map<ContentLanguage, Promise<void>>()
const listeners = new Set<() => void>()

/** Without it, as in the service, no word is broken. */
export function provideHyphenation(load: LoadHyphenation): void {
  loadHyphenation = load
}

async function load(language: ContentLanguage): Promise<void> {
  loaded.set(language, (await loadHyphenation?.(language).catch(() => null)) ?? null)
  loading.delete(language)
  for (const listener of listeners) listener()
}

const SHORTEST_PART = 3

/** The parts of a word between which a line may end with a hyphen; the text tells its language. */
export function syllablesOf(word: string, text: string): string[] {
  if (!loadHyphenation) return [word]
  const language = likeliestLanguage(text)
  const hyphenate = loaded.get(language)
  if (hyphenate === undefined && !loading.has(language)) loading.set(language, load(language))
  if (!hyphenate) return [word]
  const syllables = hyphenate(word).split('\u00ad')
  while (syllables.length > 1 && syllables[0]!.length < SHORTEST_PART) {
    syllables.splice(0, 2, syllables[0]! + syllables[1]!)
  }
  while (syllables.length > 1 && syllables.at(-1)!.length < SHORTEST_PART) {
    syllables.splice(-2, 2, syllables.at(-2)! + syllables.at(-1)!)
  }
  return syllables
}

/** Settles when all patterns that texts have been measured without can be used. */
export async function hyphenationLoading(): Promise<void> {
  await Promise.all(loading.values())
}

/** Calls the listener whenever long words may break at new places. */
export function onHyphenationLoad(listener: () => void): void {
  listeners.add(listener)
}
