import './QuickStartRow.css'
import { Bookmark, Compass, Search } from 'lucide'
import type { JSX } from 'react'
import { useLocale } from '../../../clients/LocaleProvider.tsx'
import { Button } from '../../../kit/Button.tsx'
import type { QuickStartChip } from '../quick-start.ts'

const icons = { preset: Bookmark, brand: Compass, topic: Search }

/** Searches that are one click away. */
export function QuickStartRow({
  chips,
  label = 'Schnellstart',
  disabled,
  onPick,
}: {
  chips: readonly QuickStartChip[]
  /** German. */
  label?: string
  disabled: boolean
  onPick: (chip: QuickStartChip) => void
}): JSX.Element | null {
  const { t } = useLocale()
  if (chips.length === 0) return null
  return (
    <fieldset className="quick-start" aria-label={t(label)}>
      <span className="quick-start-label">{t(label)}</span>
      {chips.map((chip) => (
        <Button
          key={chip.id ?? chip.query}
          size="compact"
          icon={icons[chip.kind]}
          disabled={disabled}
          title={chip.kind === 'preset' ? t('Gespeicherte Suche: {query}', { query: chip.query }) : undefined}
          onClick={() => onPick(chip)}
        >
          {chip.label}
        </Button>
      ))}
    </fieldset>
  )
}
