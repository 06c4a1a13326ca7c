import './ConceptChips.css'
import { Shuffle } from 'lucide'
import type { JSX } from 'react'
import { useLocale } from '../../../clients/LocaleProvider.tsx'
import { Icon } from '../../../kit/Icon.tsx'
import { PillChecks, type PillOption } from '../../../kit/Pills.tsx'
import { type ConceptCounts, conceptOptions } from '../../../models/discover/concepts.ts'

const ALL = 'all'

/** How the found slideshows are built, and how many of each there are. */
export function ConceptChips({
  counts,
  concept,
  isMixed,
  onChange,
}: {
  counts: ConceptCounts
  /** Empty for all. */
  concept: string
  /** They take turns in the list. */
  isMixed: boolean
  onChange: (concept: string) => void
}): JSX.Element | null {
  const { t } = useLocale()
  const concepts = conceptOptions(counts)
  if (!concept && concepts.length < 2) return null
  const total = concepts.reduce((sum, { count }) => sum + count, 0)
  const options: PillOption<string>[] = [
    { value: ALL, label: t('Alle'), count: total },
    ...concepts.map(({ value, label, hint, count, format }) => ({
      value,
      label: t(label),
      count,
      color: `var(--concept-${value})`,
      hint: [t(hint), format && t('Eigene Version als „{format}“', { format: t(format) })]
        .filter(Boolean)
        .join(' · '),
    })),
  ]
  const chosen = concept || ALL
  const choose = (values: string[]) => {
    const [next = ALL] = values.filter((value) => value !== chosen)
    onChange(next === ALL ? '' : next)
  }
  return (
    <div className="concepts">
      <p className="concepts-caption">
        {isMixed && !concept && <Icon icon={Shuffle} size={14} />}
        {isMixed && !concept ? t('{count} Konzepte gemischt', { count: concepts.length }) : t('Konzepte')}
      </p>
      <PillChecks
        className="concept-chips"
        label={t('Konzepte')}
        options={options}
        values={[chosen]}
        onChange={choose}
      />
    </div>
  )
}
