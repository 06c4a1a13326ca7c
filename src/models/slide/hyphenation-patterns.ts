/// <reference path="./hyphen.d.ts" />
import type { ContentLanguage } from '../language/content-language.ts'
import type { Hyphenate } from './hyphenation.ts'

/**
 * Each import sits in a function with a literal path, so a bundler can split the files and none
 * loads before its language is asked for.
 */
const PATTERN_FILES: Partial<Record<ContentLanguage, () => Promise<{ default: unknown }>>> = {
  de: () => import('hyphen/patterns/de-1996.js'),
  en: () => import('hyphen/patterns/en-us.js'),
  fr: () => import('hyphen/patterns/fr.js'),
  es: () => import('hyphen/patterns/es.js'),
  it: () => import('hyphen/patterns/it.js'),
  pt: () => import('hyphen/patterns/pt.js'),
  nl: () => import('hyphen/patterns/nl.js'),
  pl: () => import('hyphen/patterns/pl.js'),
  tr: () => import('hyphen/patterns/tr.js'),
  sv: () => import('hyphen/patterns/sv.js'),
  da: () => import('hyphen/patterns/da.js'),
  // Norwegian takes the Bokmål patterns, whose file has another code.
  no: () => import('hyphen/patterns/nb.js'),
}

/** A file of its own for each language, up to a few hundred kilobytes large. */
export async function loadHyphenationPatterns(language: ContentLanguage): Promise<Hyphenate | null> {
  const patterns = await PATTERN_FILES[language]?.()
  if (!patterns) return null
  // Imported only after patterns were found, so a language without them doesn't load the library.
  const { default: createHyphenator } = await import('hyphen')
  // `syllablesOf` splits at this same soft hyphen, so both must change together.
  return createHyphenator(patterns.default, { html: false, hyphenChar: '\u00ad' })
}
