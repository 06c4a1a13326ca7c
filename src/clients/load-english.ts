import { getCurrentLocale, translate } from '../locales/translate.ts'

// English is loaded only for those who read it: first what the frame and the start page say, then with each
// page or dialog those of all of them, and last what comes as data. A build divides the catalogs that way by itself.

const loadStart = () => import('../locales/english-texts.ts')
const loadLater = () => import('../locales/english-of-later.ts')

/** The texts of all that is there: whoever switches to English later needs them, too. */
const texts = new Set<() => Promise<unknown>>([loadStart])
const stillGerman = new Set<string>()
const sentence = Promise.withResolvers<void>()
let loaded = false
let dataLoaded = false

/** Ends once a whole sentence stands there in German: that is no time to wait for an idle moment. */
export const germanSentenceShown: Promise<void> = sentence.promise

export async function loadEnglish(): Promise<void> {
  await Promise.all([...texts].map((load) => load()))
  loaded = true
}

export function hasEnglish(): boolean {
  return loaded
}

/** Loads the texts that come as data. Ends with whether one of them has been shown in German until now. */
export async function loadEnglishOfData(): Promise<boolean> {
  await import('../locales/english-of-data.ts')
  dataLoaded = true
  return [...stillGerman].some((german) => translate('en', german) !== german)
}

const tryEnglishOfData = () => loadEnglishOfData().catch(() => {})

/** For a screen that shows what the service says about posts: it comes with the English of that. */
export async function withEnglishOfData<File>(file: Promise<File>): Promise<File> {
  texts.add(tryEnglishOfData)
  const [loadedFile] = await Promise.all([file, getCurrentLocale() === 'en' && tryEnglishOfData()])
  return loadedFile
}

/** Remembers a text that no English was found for while more of it is on its way. */
export function noteGerman(text: string): void {
  if (dataLoaded) return
  stillGerman.add(text)
  if (/ .*\.$/.test(text)) sentence.resolve()
}

/** What a build makes of every `import('./Page.tsx')`: its English comes with it. */
export async function withEnglish<File>(file: Promise<File>): Promise<File> {
  texts.add(loadLater)
  const [loadedFile] = await Promise.all([file, getCurrentLocale() === 'en' && loadLater()])
  return loadedFile
}
