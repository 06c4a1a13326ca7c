import './PublishingSendingView.css'
import { ExternalLink } from 'lucide'
import type { JSX } from 'react'
import { useLocale } from '../../../clients/LocaleProvider.tsx'
import { Button } from '../../../kit/Button.tsx'
import { ChannelLogo } from '../../../kit/brand-marks.tsx'
import { ErrorBanner } from '../../../kit/ErrorBanner.tsx'
import { StatusChip } from '../../../kit/status/StatusChip.tsx'
import { StatusProgress } from '../../../kit/status/StatusProgress.tsx'
import type { TextValues } from '../../../locales/translate.ts'
import { platformName } from '../../../models/publishing/channel-capabilities.ts'
import type { ListedChannel, ListedPublication } from '../../../models/publishing/listed-publication.ts'
import { publicationDisplayChannels } from '../../../models/publishing/publication-history.ts'
import { publicationChannelStatus } from '../../../models/status/publication-status.ts'
import type { StatusRecord } from '../../../models/status/status-types.ts'

export interface SendingRow {
  channel: string
  state: ListedChannel
  status: StatusRecord
}

/** The channels of a running publication. One that is next in line says whom it waits for. */
export function sendingRows(publication: ListedPublication): SendingRow[] {
  const states = new Map(publicationDisplayChannels(publication))
  const rows = ['tiktok', 'instagram', 'youtube'].flatMap((channel) => {
    const state = states.get(channel)
    const status = state && publicationChannelStatus(state, channel, publication)
    return status ? [{ channel, state, status }] : []
  })
  const running = rows.find(({ status }) => status.state === 'running')
  if (publication.status !== 'publishing' || !running) return rows
  const next = {
    label: 'Wartet',
    detail: 'Startet, wenn {platform} fertig ist',
    values: { platform: platformName(running.channel) },
  }
  return rows.map((row) =>
    row.status.state === 'waiting' && !row.status.detail
      ? { ...row, status: { ...row.status, ...next } }
      : row,
  )
}

/** What each channel is doing right now. */
export function PublishingSendingView({
  job,
  error,
  onCheckAccount,
}: {
  job: ListedPublication
  error: string
  onCheckAccount?: (channel: string, profileId: string) => void
}): JSX.Element {
  const { t } = useLocale()
  return (
    <div className="publish-sending">
      <ul aria-label={t('Kanäle')}>
        {sendingRows(job).map((row) => (
          <Row key={row.channel} job={job} row={row} onCheckAccount={onCheckAccount} />
        ))}
      </ul>
      {error && <ErrorBanner title={error} />}
      <div>
        <h3>{t('Du kannst das schließen')}</h3>
        <p>
          {t(
            'Die Veröffentlichung läuft auf deinem Mac weiter. Das Ergebnis findest du unter Aktivität und Beiträge.',
          )}
        </p>
      </div>
    </div>
  )
}

function Row({
  job,
  row: { channel, state, status },
  onCheckAccount,
}: {
  job: ListedPublication
  row: SendingRow
  onCheckAccount?: (channel: string, profileId: string) => void
}) {
  const { t } = useLocale()
  const platform = platformName(channel)
  const needsLook = ['needs-you', 'failed', 'uncertain'].includes(status.state)
  const profileId = job.accountTargets?.[channel]?.profileId ?? state.profileId
  const canCheck = needsLook && profileId && onCheckAccount
  const detail = status.state === 'failed' ? status.reason : status.detail
  return (
    <li>
      <ChannelLogo id={channel} />
      <div className="publish-sending-text">
        <b>{platform}</b>
        {detail && <small>{t(detail, status.values as TextValues)}</small>}
        <StatusProgress status={status} compact />
        {needsLook && status.next && !canCheck && (
          <small>{t('Nächster Schritt: {step}', { step: t(status.next) })}</small>
        )}
      </div>
      <StatusChip status={status} hidePlatform />
      {status.state === 'succeeded' && status.evidenceUrl.startsWith('https://') && (
        <a
          className="button button-neutral button-compact"
          href={status.evidenceUrl}
          target="_blank"
          rel="noreferrer"
        >
          {t('Beitrag öffnen')}
        </a>
      )}
      {canCheck && (
        <Button size="compact" icon={ExternalLink} onClick={() => onCheckAccount(channel, profileId)}>
          {t(state.attention === 'music' ? status.next : 'Auf {platform} prüfen', { platform })}
        </Button>
      )}
    </li>
  )
}
