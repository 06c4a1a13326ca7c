import { plainText } from '../slide/text-spans.ts'

/** Words that ask the reader for something. Only their beginning has to match. */
const CTA_WORDS =
  /(?<!\w)(?:folg|speicher|merk dir|teil|kommentier|schreib|link|bio|probier|lade|hol dir|follow|save|share|comment|try|download|get)/i

export function hasCallToAction(...texts: unknown[]): boolean {
  return CTA_WORDS.test(texts.map(plainText).join(' '))
}

/** Becomes part of the slide, so it is written in the slideshow's language. There is none for the others. */
export function callToAction(language: string): string | undefined {
  return { de: 'Speicher dir das für später.', en: 'Save this for later.' }[language]
}
