import { getFormattingLocale } from '../../locales/translate.ts'
import { clamp } from '../../models/core/numbers.ts'

export interface StepRange {
  step: number
  min?: number
  max?: number
}

/** Halves go upwards; 24 steps of 0.05 are exactly 1.2. */
export function roundToStep(value: number, step: number): number {
  const decimals = Math.min(6, Math.max(0, Math.ceil(-Math.log10(step))))
  return Number((Math.round(value / step) * step).toFixed(decimals))
}

export function fitToRange(
  value: number,
  { step, min = Number.NEGATIVE_INFINITY, max = Number.POSITIVE_INFINITY }: StepRange,
): number {
  return clamp(roundToStep(value, step), min, max)
}

/** As people here write it. */
export function writeNumber(value: number): string {
  return value.toLocaleString(getFormattingLocale(), { useGrouping: false, maximumFractionDigits: 6 })
}

/** What was typed, with a comma or a point; null when it is no number. */
export function readNumber(text: string): number | null {
  const trimmed = text.trim().replace(',', '.')
  const number = Number(trimmed)
  return trimmed && Number.isFinite(number) ? number : null
}
