import './StatusProgress.css'
import type { JSX } from 'react'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import type { TextValues } from '../../locales/translate.ts'
import type { StatusRecord } from '../../models/status/status-types.ts'

/** How far running work is. Nothing for work that does not run. */
export function StatusProgress({
  status,
  compact = false,
}: {
  status: StatusRecord | null | undefined
  /** The bar alone; its caption is still read out. */
  compact?: boolean
}): JSX.Element | null {
  const { t } = useLocale()
  if (status?.state !== 'running') return null
  const { detail, values, count, total } = status
  const percent = status.progress === null ? null : Math.round(status.progress * 100)
  const caption = [
    detail && t(detail, values as TextValues),
    count !== null && total !== null && t('{count} von {total}', { count, total }),
  ]
    .filter(Boolean)
    .join(' · ')
  return (
    <div className="status-progress">
      <div
        className="status-progress-track"
        role="progressbar"
        aria-label={caption || t('Läuft')}
        aria-valuemin={0}
        aria-valuemax={100}
        aria-valuenow={percent ?? undefined}
      >
        {percent === null ? (
          <span className="status-progress-bar status-progress-unknown" />
        ) : (
          <span className="status-progress-bar" style={{ width: `${Math.max(4, percent)}%` }} />
        )}
      </div>
      {!compact && caption && <span className="status-progress-caption">{caption}</span>}
    </div>
  )
}
