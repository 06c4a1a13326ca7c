import './ResultsInsights.css'
import {
  CalendarClock,
  Clock,
  GalleryVerticalEnd,
  type IconNode,
  Images,
  LayoutTemplate,
  MessageCircleQuestionMark,
  Palette,
  Repeat,
} from 'lucide'
import type { JSX } from 'react'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { wishFor } from '../../clients/page-wishes.ts'
import type { Navigate } from '../../features/frame/screen-props.ts'
import { formatTimes } from '../../features/results/results-format.ts'
import { Button } from '../../kit/Button.tsx'
import { Icon } from '../../kit/Icon.tsx'
import {
  type DimensionId,
  type Finding,
  type Insights,
  type MakeMoreInput,
  makeMoreInput,
} from '../../models/results/insights.ts'
import type { ResultsPeriod } from '../../models/results/results-model.ts'
import { dimensionLabel, insightGroupLabel, insightTitle } from './insight-texts.ts'

const ICONS: Record<DimensionId, IconNode> = {
  template: LayoutTemplate,
  format: GalleryVerticalEnd,
  hook: MessageCircleQuestionMark,
  look: Palette,
  made: Repeat,
  time: Clock,
  mediaType: Images,
}

interface FindingActions {
  onMakeMore: (input: MakeMoreInput) => void
  onNavigate: Navigate
}

/** At most three findings, each with what to do about it. Where the numbers say nothing, it says so. */
export function ResultsInsights({
  insights,
  period,
  ...actions
}: FindingActions & { insights: Insights; period: ResultsPeriod }): JSX.Element {
  const { t } = useLocale()
  const { recommendations, dimensions, thresholds } = insights
  const unclear = dimensions
    .filter(({ signal, status }) => !signal && status !== 'ok')
    .map((dimension) => dimensionLabel(dimension, t))
  return (
    <section className="insights" aria-labelledby="results-insights">
      <h2 id="results-insights">{t('Was funktioniert')}</h2>
      {recommendations.length > 0 ? (
        <>
          <p className="insights-sub">
            {t('Verglichen mit deinem typischen Beitrag auf derselben Plattform.')}
          </p>
          <ul className="insights-list">
            {recommendations.map((finding) => (
              <li key={`${finding.id}${finding.channel}`}>
                <InsightCard finding={finding} {...actions} />
              </li>
            ))}
          </ul>
        </>
      ) : (
        <NoPattern insights={insights} period={period} />
      )}
      <p className="insights-rule">
        {t(
          'Ein Muster braucht mindestens {group} Beiträge je Variante, zwei Varianten und {dimension} Beiträge mit ×N.',
          { group: thresholds.group, dimension: thresholds.dimension },
        )}{' '}
        {unclear.length > 0 &&
          t('Noch kein Vergleich möglich bei: {list}.', { list: [...new Set(unclear)].join(' · ') })}
      </p>
    </section>
  )
}

function InsightCard({ finding, ...actions }: FindingActions & { finding: Finding }) {
  const { t } = useLocale()
  const { id, strength, best, restMedian } = finding
  return (
    <article className="insight">
      <Icon icon={ICONS[id]} size={18} />
      <div>
        <h3>{insightTitle(finding, t)}</h3>
        <p>
          {formatTimes(best.medianScore)}{' '}
          {t('dein typischer Beitrag, die übrigen {rest}', { rest: formatTimes(restMedian) })}
        </p>
        <InsightRanking finding={finding} />
        <p className="insight-foot">
          <FindingAction finding={finding} {...actions} />
          <span className="insight-strength">
            {dimensionLabel(finding, t)} · {strength === 'clear' ? t('Klares Muster') : t('Erste Tendenz')}
          </span>
        </p>
      </div>
    </article>
  )
}

function InsightRanking({ finding }: { finding: Finding }) {
  const { t } = useLocale()
  const { id, groups, best } = finding
  const longest = Math.max(1, ...groups.map(({ medianScore }) => medianScore))
  return (
    <ol
      className="insight-ranking"
      aria-label={t('Rangfolge: {dimension}', { dimension: dimensionLabel(finding, t) })}
    >
      {groups.map((group) => (
        <li key={group.key} data-best={group.key === best.key || undefined}>
          <span className="insight-name">{insightGroupLabel(id, group, t)}</span>
          <span className="insight-track">
            <span style={{ width: `${Math.max(4, (group.medianScore / longest) * 100)}%` }} />
          </span>
          <b>{formatTimes(group.medianScore)}</b>
          <span className="insight-count">{t('{n} Beiträge', { n: group.n })}</span>
        </li>
      ))}
    </ol>
  )
}

function FindingAction({ finding, onMakeMore, onNavigate }: FindingActions & { finding: Finding }) {
  const { t } = useLocale()
  const { id, best, channel } = finding
  if (id === 'time') {
    const openTimes = () => {
      wishFor('plan', { show: 'times', channel: channel ?? 'tiktok' })
      onNavigate('plan')
    }
    return (
      <Button size="compact" icon={CalendarClock} onClick={openTimes}>
        {t('Posting-Zeiten anpassen')}
      </Button>
    )
  }
  if (id === 'made' && best.key === 'automation') {
    return (
      <Button size="compact" onClick={() => onNavigate('automations')}>
        {t('Automation öffnen')}
      </Button>
    )
  }
  const { maker } = best
  return (
    maker && (
      <Button size="compact" onClick={() => onMakeMore(makeMoreInput(maker))}>
        {id === 'template' ? t('Mit dieser Vorlage erstellen') : t('Mehr davon')}
      </Button>
    )
  )
}

function NoPattern({ insights, period }: { insights: Insights; period: ResultsPeriod }) {
  const { t } = useLocale()
  const have = insights.scoredOwn
  const need = insights.thresholds.dimension
  const isShort = have < need
  return (
    <div className="insights-none">
      <h3>{t('Noch kein klares Muster')}</h3>
      <p>
        {isShort
          ? t(
              'Sobald {n} mit Radarez veröffentlichte Beiträge einen ×N haben, siehst du hier, welche Vorlage, welcher Hook und welcher Look am besten laufen.',
              { n: need },
            )
          : t('Deine Varianten liegen nah beieinander oder es fehlen noch Beiträge je Variante.')}{' '}
        {period !== 'all' && t('Mit „Alle“ als Zeitraum gibt es mehr Daten.')}
      </p>
      {isShort && (
        <div
          className="insights-progress"
          role="meter"
          aria-label={t('{have} von {need} Beiträgen', { have, need })}
          aria-valuemin={0}
          aria-valuemax={need}
          aria-valuenow={have}
        >
          <span className="insight-track">
            <span style={{ width: `${Math.min(100, (have / need) * 100)}%` }} />
          </span>
          {have}/{need}
        </div>
      )}
    </div>
  )
}
