import { type ContentLanguage, normalizeContentLanguage } from '../language/content-language.ts'
import { likeliestLanguage } from '../language/detect-language.ts'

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

/** Without it, no word is broken. */
export function provideHyphenation(load: LoadHyphenation): void {
  loadHyphenation = load
}

async function load(language: ContentLanguage): Promise<void> {
  loaded.set(language, (await loadHyphenation?.(language).catch(() => null)) ?? null)
  loading.delete(language)
  for (const listener of listeners) listener()
}

/*
 * A slide's few words don't tell their language, but its slideshow does.
 */

let spoken: ContentLanguage | null = null

/** The language of all texts that are measured from now on, but for those whose context names its own. */
export function speakLanguage(language: unknown): void {
  spoken = normalizeContentLanguage(language)
}

/** Places the texts of a slideshow in one go, with long words broken as its language breaks them. */
export function inLanguage<Placed>(language: unknown, place: () => Placed): Placed {
  const before = spoken
  speakLanguage(language)
  try {
    return place()
  } finally {
    spoken = before
  }
}

export function spokenLanguage(ctx: { textLanguage?: string }): ContentLanguage | null {
  return normalizeContentLanguage(ctx.textLanguage) ?? spoken
}

/** Settles when long words of this language can be broken: whoever stores where texts stand waits for it. */
export async function readyToHyphenate(language: unknown): Promise<void> {
  const code = normalizeContentLanguage(language)
  if (!code || !loadHyphenation || loaded.has(code)) return
  if (!loading.has(code)) loading.set(code, load(code))
  await loading.get(code)
}

const SHORTEST_PART = 3

/** The parts of a word between which a line may end with a hyphen. Without a language, the text tells it. */
export function syllablesOf(word: string, text: string, known: ContentLanguage | null = null): string[] {
  if (!loadHyphenation) return [word]
  const language = known ?? likeliestLanguage(text)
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
