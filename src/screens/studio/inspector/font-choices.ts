import type { FontOption } from '../../../models/slide/fonts.ts'
import type { Slide } from '../../../models/slide/slide-types.ts'
import { plainText } from '../../../models/slide/text-spans.ts'

const RECENT_KEY = 'radarez:recent-fonts'
const MOST_RECENT = 5
const LONGEST_SAMPLE = 26

/** Every font of the deck once, in the order of its first use. */
export function deckFonts(slides: readonly Slide[]): string[] {
  const fonts = slides.flatMap(({ design, nativeTypography, layers }) => [
    ...(design
      ? [design.titleFontStyle ?? 'classic', design.bodyFontStyle ?? 'classic']
      : [nativeTypography?.titleFontStyle, nativeTypography?.bodyFontStyle]),
    ...layers.filter((layer) => layer.type === 'text').map((layer) => layer.font || 'classic'),
  ])
  return [...new Set(fonts.filter((font) => font !== undefined))]
}

export function readRecentFonts(): string[] {
  try {
    const stored: unknown = JSON.parse(localStorage.getItem(RECENT_KEY) ?? '')
    return Array.isArray(stored) ? stored.filter((id) => typeof id === 'string') : []
  } catch {
    return []
  }
}

/** The newest first; answers the new list. */
export function rememberFont(id: string, recent: readonly string[]): string[] {
  const next = [id, ...recent.filter((other) => other !== id)].slice(0, MOST_RECENT)
  try {
    localStorage.setItem(RECENT_KEY, JSON.stringify(next))
  } catch {
    // The list then lasts until the page is closed.
  }
  return next
}

export interface FontSection {
  id: 'search' | 'used' | 'recent' | 'all'
  label: string
  fonts: readonly Readonly<FontOption>[]
}

export function fontSections({
  all,
  used,
  recent,
  query,
  locale,
}: {
  all: readonly Readonly<FontOption>[]
  used: readonly string[]
  recent: readonly string[]
  query: string
  locale: string
}): FontSection[] {
  const wanted = query.trim().toLocaleLowerCase(locale)
  if (wanted) {
    const textOf = ({ label, family, category }: FontOption) => `${label} ${family} ${category}`
    const found = all.filter((font) => textOf(font).toLocaleLowerCase(locale).includes(wanted))
    return found.length > 0 ? [{ id: 'search', label: '', fonts: found }] : []
  }
  const named = (ids: readonly string[]) =>
    ids.map((id) => all.find((font) => font.id === id)).filter((font) => font !== undefined)
  const sections: FontSection[] = [
    { id: 'used', label: 'In diesem Beitrag', fonts: named(used) },
    { id: 'recent', label: 'Zuletzt verwendet', fonts: named(recent.filter((id) => !used.includes(id))) },
    { id: 'all', label: 'Alle Schriften', fonts: all },
  ]
  return sections.filter(({ fonts }) => fonts.length > 0)
}

/** The beginning of the text that the font is for. */
export function fontSample(text: string): string {
  const sample = plainText(text).replace(/\s+/g, ' ').trim()
  if (!sample) return 'Aa Bb 123'
  return sample.length > LONGEST_SAMPLE ? `${sample.slice(0, LONGEST_SAMPLE - 1)}…` : sample
}
