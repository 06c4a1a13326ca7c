import { getFormattingLocale } from '../../locales/translate.ts'

const MISSING = '—'

/** 12.3K, 1.3M. */
export function compactNumber(value: number | null | undefined): string {
  if (value === null || value === undefined || Number.isNaN(value)) return MISSING
  return new Intl.NumberFormat(getFormattingLocale(), {
    notation: 'compact',
    maximumFractionDigits: 1,
  }).format(value)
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
