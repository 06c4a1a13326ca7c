import { Info } from 'lucide'
import { type JSX, useRef, useState } from 'react'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { formatCompact, formatNumber } from '../../features/results/results-format.ts'
import { Button } from '../../kit/Button.tsx'
import { Popover } from '../../kit/floating/Popover.tsx'
import type { TextValues } from '../../locales/translate.ts'
import { MIN_AGE_MS, MIN_BASELINE_POSTS } from '../../models/results/account-scores.ts'
import type { Hero } from '../../models/results/hero.ts'
import {
  METRIC_KEYS,
  METRIC_LABELS,
  PLATFORM_NAMES,
  type ResultPlatform,
  type ScoreReason,
} from '../../models/results/result-types.ts'
import type { Kpi, Kpis } from '../../models/results/results-model.ts'

const REASONS: Partial<Record<ScoreReason, string>> = {
  young: 'Jünger als 48 Std.',
  'no-data': 'Ohne Aufrufe',
  'few-posts': 'Zu wenige Vergleichsbeiträge',
  'no-date': 'Ohne Datum',
  'zero-baseline': 'Vergleichswert 0',
}

type Translate = (german: string, values?: TextValues) => string

const namesOf = (platforms: readonly ResultPlatform[]) => platforms.map((id) => PLATFORM_NAMES[id]).join(', ')

/** What a reader must know to trust the numbers: what is added up, and what is missing. */
function explanations({ hero, kpis }: { hero: Hero; kpis: Kpis }, t: Translate): string[] {
  const { period, previousCoverage, posts, rated, unrated, unratedReasons } = hero
  const { metrics, scope, coverage } = kpis
  const { views } = metrics
  const texts: string[] = []
  if (METRIC_KEYS.some((key) => metrics[key].combined)) {
    const platforms = namesOf(scope)
    texts.push(
      t('Summe der verfügbaren Werte von {platforms} – jede Plattform zählt etwas anders.', { platforms }),
    )
  }
  if (views.counted < views.eligible) {
    const { counted, eligible } = views
    texts.push(
      t('Aufrufe aus {counted} von {eligible} Beiträgen; für die übrigen liefert die Plattform keine Zahl.', {
        counted,
        eligible,
      }),
    )
  }
  if (period !== 'all' && !views.change && coverage.covered) {
    texts.push(
      t(
        'Der Vergleich mit dem Vorzeitraum erscheint, sobald tägliche Messungen beide Zeiträume vollständig abdecken.',
      ),
    )
  }
  if (period !== 'all' && previousCoverage && !previousCoverage.covered) {
    const { limit, missing } = previousCoverage
    const values = { platforms: namesOf(missing), days: period, days2: 2 * period, max: limit ?? 0 }
    texts.push(
      limit === null
        ? t(
            'Vorzeitraum: Bei {platforms} sind die Beiträge von vor {days2} Tagen nicht importiert, deshalb gibt es keinen Vergleich mit den {days} Tagen davor.',
            values,
          )
        : t(
            'Vorzeitraum: Der Import holt die neuesten {max} Beiträge je Konto. Bei {platforms} reicht das nicht {days2} Tage zurück, deshalb gibt es keinen Vergleich mit den {days} Tagen davor.',
            values,
          ),
    )
  }
  if (unrated > 0) {
    const reasons = Object.entries(unratedReasons)
      .sort(([, a], [, b]) => b - a)
      .map(([reason, count]) => {
        const label = REASONS[reason as ScoreReason] ?? 'Ohne Vergleichswert'
        return `${t(label)}: ${formatNumber(count)}`
      })
    texts.push(
      t('Bewertet sind {rated} von {posts} Beiträgen; die übrigen haben noch keinen ×N ({reasons}).', {
        rated: formatNumber(rated),
        posts: formatNumber(posts),
        reasons: reasons.join(' · '),
      }),
    )
  }
  const n = MIN_BASELINE_POSTS
  return [
    ...texts,
    t('Typischer Beitrag: Median der Aufrufe, ab {n} gemessenen Beiträgen.', { n }),
    t(
      'Interaktionsrate: (Likes + Kommentare + Geteilt + Speicherungen) ÷ Aufrufe, nur Beiträge mit Aufrufen.',
    ),
    t(
      '×N: Aufrufe ÷ Median deiner anderen Beiträge auf derselben Plattform – ab {n} Beiträgen, die älter als {hours} Std. sind.',
      { n, hours: MIN_AGE_MS / 3_600_000 },
    ),
  ]
}

function noteOf({ providing, missing, counted, eligible }: Kpi, t: Translate): string {
  const platforms = namesOf(missing)
  if (providing.length === 0) return platforms && t('Nicht von {platforms}', { platforms })
  if (platforms) return t('ohne {platforms}', { platforms })
  return counted < eligible ? t('aus {counted} von {eligible} Beiträgen', { counted, eligible }) : ''
}

export function CalculationInfo({ hero, kpis }: { hero: Hero; kpis: Kpis }): JSX.Element {
  const { t } = useLocale()
  const button = useRef<HTMLButtonElement>(null)
  const [open, setOpen] = useState(false)
  const title = t('So wird gerechnet')
  return (
    <>
      <Button
        ref={button}
        look="plain"
        icon={Info}
        aria-haspopup="dialog"
        aria-expanded={open}
        onClick={() => setOpen(!open)}
      >
        {title}
      </Button>
      <Popover
        open={open}
        anchor={button}
        align="end"
        width="23.75rem"
        label={title}
        sheetOnPhone
        sheetTitle={title}
        onClose={() => setOpen(false)}
      >
        <div className="results-calculation">
          <h2>{title}</h2>
          <ul>
            {explanations({ hero, kpis }, t).map((text) => (
              <li key={text}>{text}</li>
            ))}
          </ul>
          <dl>
            {METRIC_KEYS.map((key) => {
              const kpi = kpis.metrics[key]
              return [
                <dt key={key}>{t(METRIC_LABELS[key])}</dt>,
                <dd key={`${key}-total`} title={formatNumber(kpi.total)}>
                  {formatCompact(kpi.total)}
                </dd>,
                <dd key={`${key}-note`}>{noteOf(kpi, t)}</dd>,
              ]
            })}
          </dl>
          {hero.chartTruncated && (
            <p>{t('Diagramm: die neuesten {n} Beiträge mit Aufrufen.', { n: hero.chart.length })}</p>
          )}
        </div>
      </Popover>
    </>
  )
}
