import type { JSX, ReactNode } from 'react'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { getFontInfo } from '../../models/slide/fonts.ts'
import type { EditSteps } from './edit-steps.ts'
import { ScrubNumberField } from './ScrubNumberField.tsx'
import { SegmentedControl } from './SegmentedControl.tsx'
import { fitToRange } from './step-numbers.ts'

/** A size in pixels. Its label is dragged to change it: "Aa", or the text at the left of a row. */
export function FontSizeField({
  value,
  onChange,
  min = 2,
  max = 160,
  label,
  rowLabel,
  ...steps
}: EditSteps & {
  value: number
  onChange: (value: number) => void
  min?: number
  max?: number
  /** Its accessible name. */
  label?: string
  rowLabel?: ReactNode
}): JSX.Element {
  const { t } = useLocale()
  return (
    <ScrubNumberField
      {...steps}
      className={rowLabel ? 'inspector-row' : undefined}
      label={rowLabel ?? 'Aa'}
      ariaLabel={label ?? t('Größe')}
      unit="px"
      min={min}
      max={max}
      value={Math.round(value)}
      onChange={(size) => onChange(fitToRange(size, { step: 1, min, max }))}
    />
  )
}

const weightNames: Readonly<Record<number, string>> = {
  100: 'Dünn',
  200: 'Fein',
  300: 'Leicht',
  400: 'Normal',
  500: 'Medium',
  600: 'Halbfett',
  700: 'Fett',
  800: 'Extra',
  900: 'Black',
}

/** The weights that a font has. Nothing for a font with a single one. */
export function FontWeightControl({
  font,
  value,
  onChange,
  seal,
}: Pick<EditSteps, 'seal'> & {
  font: string
  value: number
  onChange: (weight: number) => void
}): JSX.Element | null {
  const { t } = useLocale()
  const weights = [...new Set(getFontInfo(font).weights)].sort((a, b) => a - b)
  if (weights.length < 2) return null
  const nearest = weights.reduce((best, weight) =>
    Math.abs(weight - value) < Math.abs(best - value) ? weight : best,
  )
  return (
    <SegmentedControl
      label={t('Schriftstärke')}
      className={weights.length > 4 ? 'segmented-dense' : 'segmented-full'}
      options={weights.map((weight) => ({
        value: String(weight),
        label: weightNames[weight] ? t(weightNames[weight]) : String(weight),
      }))}
      value={String(nearest)}
      seal={seal}
      onChange={(weight) => onChange(Number(weight))}
    />
  )
}
