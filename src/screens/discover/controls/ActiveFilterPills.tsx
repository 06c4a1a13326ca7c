import './QuickStartRow.css'
import { X } from 'lucide'
import type { JSX } from 'react'
import { useLocale } from '../../../clients/LocaleProvider.tsx'
import { Button } from '../../../kit/Button.tsx'
import { LinkButton } from '../../../kit/TextLink.tsx'
import { getFormattingLocale } from '../../../locales/translate.ts'
import { activeFilterList, type Narrowing } from '../narrowing.ts'

/** What is narrowed, each with a way to let it go. */
export function ActiveFilterPills({
  narrowing,
  onChange,
  onReset,
}: {
  narrowing: Narrowing
  onChange: (clear: Partial<Narrowing>) => void
  onReset: () => void
}): JSX.Element | null {
  const { t } = useLocale()
  const filters = activeFilterList(narrowing, getFormattingLocale())
  if (filters.length === 0) return null
  return (
    <fieldset className="active-filters" aria-label={t('Aktive Filter')}>
      {filters.map(({ id, label, values, clear }) => {
        const name = t(label, values)
        return (
          <Button
            key={id}
            size="compact"
            trailing={X}
            aria-label={t('Filter entfernen: {label}', { label: name })}
            onClick={() => onChange(clear)}
          >
            {name}
          </Button>
        )
      })}
      {filters.length > 1 && <LinkButton onClick={onReset}>{t('Zurücksetzen')}</LinkButton>}
    </fieldset>
  )
}
