import { getFormattingLocale } from '../../locales/translate.ts'

const MISSING = '—'

const compactFormats = new Map<string, Intl.NumberFormat>()

/** 12.3K, 1.3M; in German 12,3 Tsd., 1,3 Mio. */
export function compactNumber(
  value: number | null | undefined,
  locale: string = getFormattingLocale(),
): string {
  if (value === null || value === undefined || Number.isNaN(value)) return MISSING
  // Making a format takes longer than drawing the card that shows the number.
  const format =
    compactFormats.get(locale) ??
    new Intl.NumberFormat(locale, { notation: 'compact', maximumFractionDigits: 1 })
  compactFormats.set(locale, format)
  // The short German form leaves thousands written out.
  const isThousands = locale.startsWith('de') && value >= 1000 && value < 1_000_000
  if (!isThousands) return format.format(value)
  return value < 999_950 ? `${format.format(value / 1000)}\u00a0Tsd.` : format.format(1_000_000)
}

/** 53% in English, 53 % in German. */
export function percentText(percent: number | null): string {
  if (percent === null) return MISSING
  return (percent / 100).toLocaleString(getFormattingLocale(), { style: 'percent' })
}

export function formatShortDateTime(value: string | number | Date | null | undefined): string {
  const date = value ? new Date(value) : null
  if (!date || Number.isNaN(date.getTime())) return MISSING
  return date.toLocaleString(getFormattingLocale(), {
    dateStyle: 'short',
    timeStyle: 'short',
    hourCycle: 'h23',
  })
}
