import type { StarterLanguage } from './starter-types.ts'

const DEFAULT_BRAND_NAMES = ['my brand', 'meine marke']
const BRAND_LENGTH = 60

/** The catalogue speaks German and English: every other language reads the English texts. */
export function starterLanguage(language: unknown): StarterLanguage {
  return language === 'de' ? 'de' : 'en'
}

/** The name that stands for `{brand}`. */
export function starterBrandName(brand: string | null | undefined, language: unknown): string {
  const name = brand?.trim() ?? ''
  if (name && !DEFAULT_BRAND_NAMES.includes(name.toLowerCase())) return name.slice(0, BRAND_LENGTH)
  return starterLanguage(language) === 'de' ? 'meine App' : 'my app'
}

export function fillBrand(text: string, brandName: string): string {
  // "Rosie’s, Inc." ends a sentence with its own point.
  const place = brandName.endsWith('.') ? /\{brand\}\.?/g : '{brand}'
  // A function: as a plain replacement, a brand called "$&" would be read as a pattern.
  return text.replaceAll(place, () => brandName)
}
