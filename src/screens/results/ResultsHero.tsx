import './ResultsHero.css'
import { ArrowDown, ArrowUp, Bell } from 'lucide'
import type { JSX } from 'react'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import {
  formatCompact,
  formatNumber,
  formatPercent,
  formatTimes,
} from '../../features/results/results-format.ts'
import { Checkbox } from '../../kit/Checkbox.tsx'
import { Icon } from '../../kit/Icon.tsx'
import { MIN_BASELINE_POSTS } from '../../models/results/account-scores.ts'
import type { Hero } from '../../models/results/hero.ts'
import { PLATFORM_NAMES } from '../../models/results/result-types.ts'
import type { Change, Kpis, ResultsPeriod } from '../../models/results/results-model.ts'
import type { Breakout } from '../../models/results/results-state.ts'
import { CalculationInfo } from './CalculationInfo.tsx'

const VERDICTS: Record<Hero['verdict']['key'], string> = {
  up: 'Mehr Aufrufe als in den {days} Tagen davor.',
  down: 'Weniger Aufrufe als in den {days} Tagen davor.',
  flat: 'Etwa so viele Aufrufe wie in den {days} Tagen davor.',
  strong:
    '{strong} von {scored} bewerteten Beiträgen liefen mindestens doppelt so gut wie dein typischer Beitrag.',
  steady: 'Deine Beiträge liegen nah an deinem typischen Beitrag – noch kein klarer Ausreißer.',
  few: 'Für Vergleiche braucht es mindestens {n} gemessene Beiträge pro Konto.',
  none: 'Für diese Auswahl liefern die Plattformen noch keine Aufrufe.',
}

/** How it went: the views of the period, how they compare, and each post in the chart below. */
export function ResultsHero({
  hero,
  kpis,
  notice,
  chart,
}: {
  hero: Hero
  kpis: Kpis
  notice: JSX.Element
  chart: JSX.Element
}): JSX.Element {
  const { t } = useLocale()
  const { verdict, views, change, period } = hero
  const n = verdict.key === 'strong' ? verdict.strong : MIN_BASELINE_POSTS + 1
  const verdictText = t(VERDICTS[verdict.key], { ...verdict, n })
  return (
    <div className="results-hero">
      <section aria-labelledby="results-views">
        <h2 id="results-views" className="results-hero-title">
          {t('Aufrufe')}{' '}
          <span>{period === 'all' ? t('Alle Zeiträume') : t('Letzte {days} Tage', { days: period })}</span>
        </h2>
        <p className="results-hero-answer">
          <strong title={formatNumber(views)}>{formatCompact(views)}</strong>
          {change && <ChangeBadge change={change} period={period} />}
          <span>{verdictText}</span>
        </p>
        {notice}
        {chart}
      </section>
      <KeyFigures hero={hero} kpis={kpis} />
    </div>
  )
}

function ChangeBadge({ change: { ratio, previous }, period }: { change: Change; period: ResultsPeriod }) {
  const { t } = useLocale()
  const isMore = ratio >= 0
  const explained = t(
    'Ggü. den Beiträgen der vorherigen {days} Tage, gemessen am Ende jenes Zeitraums ({value})',
    { days: period, value: formatNumber(previous) },
  )
  return (
    <span className="results-change" data-more={isMore} title={explained}>
      <Icon icon={isMore ? ArrowUp : ArrowDown} size={14} />
      {formatPercent(Math.abs(ratio), 0)}
      <span className="visually-hidden">
        {isMore ? t('mehr') : t('weniger')} · {explained}
      </span>
    </span>
  )
}

function KeyFigures({ hero, kpis }: { hero: Hero; kpis: Kpis }) {
  const { t } = useLocale()
  const { typical, engagement } = hero
  return (
    <section className="results-figures" aria-label={t('Kennzahlen')}>
      <div className="results-key-figure">
        <h3>{t('Typischer Beitrag')}</h3>
        <p className="results-figure">{formatCompact(typical)}</p>
        <p>
          {typical === null
            ? t('ab {n} gemessenen Beiträgen', { n: MIN_BASELINE_POSTS })
            : t('Aufrufe im Median')}
        </p>
      </div>
      <div className="results-key-figure">
        <h3>{t('Interaktionsrate')}</h3>
        <p className="results-figure">{formatPercent(engagement.rate, 1)}</p>
        <p>{t('Likes, Kommentare, Geteilt & Gespeichert pro Aufruf')}</p>
      </div>
      <CalculationInfo hero={hero} kpis={kpis} />
    </section>
  )
}

/** Posts that just began to do unusually well, and whether the computer should tell of the next one. */
export function BreakoutNotice({
  breakouts,
  desktop,
  notifyOn,
  onNotify,
}: {
  breakouts: readonly Breakout[]
  desktop: boolean
  notifyOn: boolean
  onNotify: (on: boolean) => void
}): JSX.Element | null {
  const { t } = useLocale()
  const [first] = breakouts
  if (!first && !desktop) return null
  const values = {
    n: breakouts.length,
    title: first?.title || t('Beitrag'),
    platform: first ? PLATFORM_NAMES[first.channel] : '',
    x: formatTimes(first?.score),
  }
  return (
    <div className="results-breakout" data-new={first ? true : undefined}>
      {first && (
        <p role="status">
          {breakouts.length === 1
            ? t('Neu über 2× typisch: „{title}“ auf {platform} ({x} typisch).', values)
            : t(
                '{n} Beiträge haben seit der letzten Synchronisierung erstmals 2× typisch erreicht, zuerst „{title}“ ({x} typisch).',
                values,
              )}
        </p>
      )}
      {desktop && (
        <Checkbox checked={notifyOn} onChange={onNotify}>
          <Icon icon={Bell} size={14} />
          {t('Mac-Mitteilung bei neuem Ausreißer (höchstens 1× pro Tag und Konto)')}
        </Checkbox>
      )}
    </div>
  )
}
