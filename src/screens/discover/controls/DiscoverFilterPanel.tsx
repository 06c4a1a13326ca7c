import './DiscoverFilterPanel.css'
import { SlidersHorizontal, X } from 'lucide'
import { type JSX, type ReactNode, useId, useRef, useState } from 'react'
import { useLocale } from '../../../clients/LocaleProvider.tsx'
import { Button } from '../../../kit/Button.tsx'
import { Popover } from '../../../kit/floating/Popover.tsx'
import { IconButton } from '../../../kit/IconButton.tsx'
import { PillChecks } from '../../../kit/Pills.tsx'
import { Segmented } from '../../../kit/Segmented.tsx'
import { Switch } from '../../../kit/Switch.tsx'
import { TextField } from '../../../kit/TextField.tsx'
import { LinkButton } from '../../../kit/TextLink.tsx'
import { type FacetCounts, RADAR_FACETS } from '../../../models/discover/radar-taxonomy.ts'
import { FACET_HEADINGS, facetOptions, type Narrowing } from '../narrowing.ts'
import type { ReachPreset, SecondMetric } from '../view-state.ts'

interface DiscoverFilterPanelProps {
  facetCounts: Partial<FacetCounts> | undefined
  narrowing: Narrowing
  onChange: (change: Partial<Narrowing>) => void
  secondMetric: SecondMetric
  onSecondMetric: (metric: SecondMetric) => void
  /** How many filters are on. */
  activeCount: number
  resultCount: number
  onReset: () => void
  /** The form that keeps this search under a name. */
  savedSearch?: ReactNode
  notes?: ReactNode
}

/** Everything that narrows the results, behind one button. */
export function DiscoverFilterPanel(props: DiscoverFilterPanelProps): JSX.Element {
  const { activeCount, resultCount, onReset, savedSearch, notes } = props
  const { t } = useLocale()
  const id = useId()
  const button = useRef<HTMLButtonElement>(null)
  const [open, setOpen] = useState(false)
  const close = () => setOpen(false)
  return (
    <>
      <Button
        ref={button}
        icon={SlidersHorizontal}
        aria-haspopup="dialog"
        aria-expanded={open}
        aria-controls={open ? id : undefined}
        onClick={() => setOpen(!open)}
      >
        {t('Filter')}
        {activeCount > 0 && <span className="filter-count">{activeCount}</span>}
      </Button>
      <Popover
        id={id}
        open={open}
        anchor={button}
        side="bottom"
        align="end"
        width="24rem"
        label={t('Filter')}
        sheetOnPhone
        sheetTitle={t('Filter')}
        className="filter-popover"
        style={{ maxHeight: 'min(640px, 100dvh - 16px)' }}
        onClose={close}
      >
        <header className="filter-head">
          <h2>{t('Filter')}</h2>
          <IconButton icon={X} size="compact" label={t('Schließen')} keys={['Esc']} onClick={close} />
        </header>
        <div className="filter-body">
          <Facets {...props} />
          <Reach {...props} />
          <SearchOptions {...props} />
          {savedSearch && <section>{savedSearch}</section>}
          {notes}
        </div>
        <footer className="filter-foot">
          <Button look="plain" onClick={onReset}>
            {t('Zurücksetzen')}
          </Button>
          <Button look="primary" onClick={close}>
            {t('{count} zeigen', { count: resultCount })}
          </Button>
        </footer>
      </Popover>
    </>
  )
}

type PartProps = Pick<
  DiscoverFilterPanelProps,
  'facetCounts' | 'narrowing' | 'onChange' | 'secondMetric' | 'onSecondMetric'
>

function Facets({ facetCounts, narrowing: { facets }, onChange }: PartProps): ReactNode {
  const { t } = useLocale()
  return RADAR_FACETS.map((facet) => {
    const heading = t(FACET_HEADINGS[facet])
    const chosen = facets[facet]
    const options = facetOptions(facet, facetCounts?.[facet], chosen).map((option) => ({
      ...option,
      label: t(option.label),
    }))
    return (
      <section key={facet}>
        <h3>{heading}</h3>
        {options.length === 0 ? (
          <p className="filter-none">{t('Keine Treffer in diesem Reiter')}</p>
        ) : (
          <PillChecks
            className="filter-pills"
            label={heading}
            options={options}
            values={chosen ? [chosen] : []}
            // One value at a time; pressed again, it goes.
            onChange={(values) => onChange({ facets: { ...facets, [facet]: values.at(-1) ?? '' } })}
          />
        )}
      </section>
    )
  })
}

function Reach({ narrowing: { minPreset, minViews, minLikes }, onChange }: PartProps): JSX.Element {
  const { t } = useLocale()
  const presets: { value: ReachPreset; label: string }[] = [
    { value: 'all', label: t('Alle') },
    { value: '50k', label: '50K' },
    { value: '100k', label: '100K' },
    { value: '1m', label: '1M' },
  ]
  const digits = (text: string) => text.replace(/\D/g, '').slice(0, 12)
  return (
    <section>
      <h3>{t('Reichweite')}</h3>
      <Segmented
        onPanel
        label={t('Mindestanzahl Aufrufe')}
        options={presets}
        value={minViews === '' ? minPreset : null}
        onChange={(preset) => onChange({ minPreset: preset, minViews: '' })}
      />
      <div className="filter-fields">
        <TextField
          label={t('Aufrufe ab')}
          aria-label={t('Eigene Mindestanzahl Aufrufe')}
          type="number"
          inputMode="numeric"
          min={0}
          step={10_000}
          placeholder={t('z. B. 250000')}
          value={minViews}
          onChange={(text) => onChange({ minViews: digits(text), minPreset: 'all' })}
        />
        <TextField
          label={t('Likes ab')}
          aria-label={t('Mindestanzahl Likes')}
          type="number"
          inputMode="numeric"
          min={0}
          step={1000}
          placeholder={t('z. B. 10000')}
          value={minLikes}
          onChange={(text) => onChange({ minLikes: digits(text) })}
        />
      </div>
    </section>
  )
}

function SearchOptions({ narrowing, onChange, secondMetric, onSecondMetric }: PartProps): JSX.Element {
  const { t } = useLocale()
  const { includeRelated, onlyPreview, scope } = narrowing
  const showsAll = scope === 'all'
  return (
    <>
      <section>
        <h3>{t('Suche')}</h3>
        <Switch checked={includeRelated} onChange={(on) => onChange({ includeRelated: on })}>
          {t('Ähnliche Themen einbeziehen')}
        </Switch>
        <Switch checked={onlyPreview} onChange={(on) => onChange({ onlyPreview: on })}>
          {t('Nur mit Bildvorschau')}
        </Switch>
        <LinkButton onClick={() => onChange({ scope: showsAll ? 'search' : 'all' })}>
          {t(showsAll ? 'Zum Suchthema zurück' : 'Alle erfassten Themen zeigen')}
        </LinkButton>
      </section>
      <section>
        <h3>{t('Zweite Zahl auf Karten')}</h3>
        <Segmented
          onPanel
          label={t('Zweite Zahl auf Karten')}
          options={[
            { value: 'saves', label: t('Speicherungen') },
            { value: 'likes', label: t('Likes') },
          ]}
          value={secondMetric}
          onChange={onSecondMetric}
        />
      </section>
    </>
  )
}
