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

export function formatShortDateTime(value: string | number | Date | null | undefined): string {
  const date = value ? new Date(value) : null
  if (!date || Number.isNaN(date.getTime())) return MISSING
  return date.toLocaleString(getFormattingLocale(), {
    dateStyle: 'short',
    timeStyle: 'short',
    hourCycle: 'h23',
  })
}
