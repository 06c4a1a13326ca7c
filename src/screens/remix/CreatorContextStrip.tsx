import './OriginalPreview.css'
import type { JSX } from 'react'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { getFormattingLocale } from '../../locales/translate.ts'
import {
  compactCount,
  formatOutlier,
  type MissingScoreReason,
  outlierBand,
} from '../../models/discover/outlier-score.ts'
import type { CreatorContext } from '../../models/research/creator-context.ts'
import { useJsonResource } from './use-json-resource.ts'

const REASONS: Readonly<Record<MissingScoreReason, string>> = {
  'no-baseline': 'Creator-Profil noch nicht gelesen',
  'few-posts': 'Weniger als 10 vergleichbare Beiträge',
  'no-views': 'Aufrufe noch nicht bestätigt',
  'zero-median': 'Creator hat noch keine Aufrufe',
}

/** A post beside its creator's other ones. */
export function CreatorContextStrip({ postId }: { postId: string }): JSX.Element | null {
  const { t } = useLocale()
  const context = useJsonResource<CreatorContext>(`research/creator?postId=${encodeURIComponent(postId)}`)
  if (!context) return null
  const locale = getFormattingLocale()
  const { score, median, n, views, inSample, posts, handle } = context
  const bars = !inSample && views !== null ? [{ id: 'self', views, state: 'self' as const }, ...posts] : posts
  const tallest = Math.max(1, ...bars.map((bar) => bar.views ?? 0))
  const heightOf = (value: number | null) => Math.max(3, Math.round(Math.sqrt((value ?? 0) / tallest) * 100))
  const badge = (
    <span className="creator-score" data-band={outlierBand(score)}>
      {formatOutlier(score, locale)}
    </span>
  )
  // The badge stands in the sentence, wherever the language wants it.
  const [before, after] = t('{score} über dem Creator-Median', { score: '\n' }).split('\n')
  return (
    <section className="creator-context" aria-label={t('Im Kontext des Creators')}>
      <p className="creator-context-head">
        {score === null ? (
          <>
            {badge} {t(REASONS[context.reason as MissingScoreReason] ?? REASONS['no-baseline'])}
          </>
        ) : (
          <>
            {before}
            {badge}
            {after}
          </>
        )}
      </p>
      <small>
        @{handle}
        {median !== null &&
          ` · ${t('Median {median} aus {count} Beiträgen', { median: compactCount(median, locale), count: n })}`}
      </small>
      {bars.length > 0 && (
        <>
          <div
            className="creator-bars"
            role="img"
            aria-label={t('Letzte Beiträge des Creators mit Median-Linie')}
          >
            {median !== null && (
              <span
                className="creator-median"
                style={{ bottom: `${heightOf(median)}%` }}
                title={t('Median')}
              />
            )}
            {bars.map((bar) => (
              <span
                key={bar.id}
                className="creator-bar"
                data-state={bar.state}
                style={{ height: `${heightOf(bar.views)}%` }}
                title={bar.views === null ? t('Aufrufe unbekannt') : compactCount(bar.views, locale)}
              />
            ))}
          </div>
          <p className="creator-legend">
            <span data-state="self">{t('Dieser Beitrag')}</span>
            <span data-state="used">{t('Im Median')}</span>
            <span data-state="other">{t('Nicht gezählt')}</span>
          </p>
        </>
      )}
    </section>
  )
}
