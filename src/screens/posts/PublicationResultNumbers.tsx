/*
 * Draws a line of views, score and age for each platform result of a post, followed by one link
 * into the results page, or nothing when there are no results.
 */
import type { JSX } from 'react'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import {
  formatCompact,
  formatRelativeTime,
  formatTimes,
  type PublicationResult,
  resultsPostLink,
} from '../../features/results/results-format.ts'
import { ChannelLogo } from '../../kit/brand-marks.tsx'

/** What a post achieved on each platform, with the way to its place among the others. */
export function PublicationResultNumbers({
  results,
}: {
  results: readonly PublicationResult[]
}): JSX.Element | null {
  const { t } = useLocale()
  // The link goes to the first result that has a view count, zero included, and otherwise to the
  // first result at all.
  const linked = results.find(({ views }) => views !== null) ?? results[0]
  if (!linked) return null
  return (
    <div className="sent-numbers" role="group" aria-label={t('Zahlen aus Ergebnisse')}>
      {results.map(({ channel, stableKey, views, score, scoreReason, observedAt }) => {
        // A missing score gives the word for new when its reason is young, and false otherwise,
        // which leaves the part out. A score of 0 is still formatted, since just null counts as
        // missing.
        const times = score === null ? scoreReason === 'young' && t('Neu') : formatTimes(score)
        return (
          <span key={stableKey} className="sent-number">
            <ChannelLogo id={channel} small />
            <span>
              {views === null ? t('Noch keine Zahl') : t('{count} Aufrufe', { count: formatCompact(views) })}
              {times && ` · ${times}`}
              {observedAt && <span title={t('Zuletzt gemessen')}> · {formatRelativeTime(observedAt)}</span>}
            </span>
          </span>
        )
      })}
      <a href={resultsPostLink(linked.stableKey)}>{t('In Ergebnissen zeigen')}</a>
    </div>
  )
}
