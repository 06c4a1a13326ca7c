import { ChevronDown, Download, Settings2, SlidersHorizontal } from 'lucide'
import type { JSX } from 'react'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { Icon } from '../../kit/Icon.tsx'
import { MenuButton } from '../../kit/menus.tsx'
import { Segmented } from '../../kit/Segmented.tsx'
import { Select } from '../../kit/Select.tsx'
import { accountLabel } from '../../models/results/insights.ts'
import { PLATFORM_IDS, PLATFORM_NAMES, type PlatformInfos } from '../../models/results/result-types.ts'
import type { FilterInput, ResultsFilters } from '../../models/results/results-model.ts'
import { CHANNEL_SETTINGS } from './ResultsNotes.tsx'

const PERIODS = [
  { value: '7', label: '7 Tage' },
  { value: '28', label: '28 Tage' },
  { value: '90', label: '90 Tage' },
  { value: 'all', label: 'Alle' },
]
const SOURCES: readonly { value: ResultsFilters['source']; label: string }[] = [
  { value: 'all', label: 'Alle Beiträge' },
  { value: 'radarez', label: 'Mit Radarez veröffentlicht' },
  { value: 'imported', label: 'Importiert' },
]

/** Which posts the page is about. */
export function ResultsTools({
  filters,
  platforms,
  count,
  onChoose,
  onExport,
}: {
  filters: ResultsFilters
  platforms: PlatformInfos
  /** Posts that the filters let through. */
  count: number
  onChoose: (change: FilterInput) => void
  onExport: () => void
}): JSX.Element {
  const { t } = useLocale()
  const { period, platform, source, accounts } = filters
  const active = Number(source !== 'all') + Number(accounts === 'all')
  const channelName = (id: (typeof PLATFORM_IDS)[number]) =>
    [PLATFORM_NAMES[id], accountLabel(platforms, id)].filter(Boolean).join(' · ')
  return (
    <div className="results-tools">
      <Segmented
        label={t('Zeitraum')}
        value={String(period)}
        options={PERIODS.map(({ value, label }) => ({ value, label: t(label) }))}
        onChange={(value) => onChoose({ period: value })}
      />
      <Select
        label={t('Kanal')}
        labelHidden
        value={platform}
        options={[
          { value: 'all', label: t('Alle Kanäle') },
          ...PLATFORM_IDS.map((id) => ({ value: id, label: channelName(id) })),
        ]}
        onChange={(value) => onChoose({ platform: value })}
      />
      <MenuButton
        className="button button-neutral"
        align="start"
        label={active > 0 ? t('Filter ({n} aktiv)', { n: active }) : t('Filter')}
        items={() => [
          { type: 'heading', label: t('Quelle') },
          ...SOURCES.map(({ value, label }) => ({
            label: t(label),
            radio: true,
            checked: source === value,
            onSelect: () => onChoose({ source: value }),
          })),
          '-',
          {
            label: t('Andere Marken einbeziehen'),
            checked: accounts === 'all',
            onSelect: () => onChoose({ accounts: accounts === 'all' ? 'brand' : 'all' }),
          },
          '-',
          {
            icon: Download,
            label: t('{n} Beiträge als CSV exportieren', { n: count }),
            disabled: count === 0,
            onSelect: onExport,
          },
          {
            icon: Settings2,
            label: t('Konten verwalten'),
            onSelect: () => {
              location.hash = CHANNEL_SETTINGS
            },
          },
        ]}
      >
        <Icon icon={SlidersHorizontal} size={16} />
        {t('Filter')} {active > 0 && <span className="results-filter-count">{active}</span>}
        <Icon icon={ChevronDown} size={14} />
      </MenuButton>
    </div>
  )
}
