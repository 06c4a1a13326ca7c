import { Unlink } from 'lucide'
import { type JSX, useCallback, useEffect, useState } from 'react'
import {
  type ApiChannel,
  type ApiChannelConnection,
  disconnectApiChannel,
  readApiChannels,
} from '../../clients/api-channels-client.ts'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { mayAsk } from '../../clients/may-ask.ts'
import { useChangesOf } from '../../clients/use-changes.ts'
import { ConfirmDialog } from '../../kit/ConfirmDialog.tsx'
import { FieldError } from '../../kit/FieldError.tsx'
import { Spinner } from '../../kit/Spinner.tsx'
import { getFormattingLocale, type TextValues } from '../../locales/translate.ts'
import { AppError, messageOf } from '../../models/core/app-error.ts'
import { makeStatus } from '../../models/status/status.ts'
import { AccountConnectButton, AccountMenu, AccountRow } from './AccountRow.tsx'
import { ApiChannelConnectSheet, accountName } from './ApiChannelConnectSheet.tsx'
import { API_CHANNELS } from './api-channel-texts.ts'
import { useConfirmedWork } from './use-confirmed-work.ts'

type Connections = Partial<Record<ApiChannel, ApiChannelConnection>>
const CHANNELS = Object.keys(API_CHANNELS) as ApiChannel[]

const STATUSES = {
  connected: makeStatus('succeeded', { label: 'Verbunden' }),
  reauth: makeStatus('needs-you', { label: 'Neu verbinden' }),
  error: makeStatus('needs-you', { label: 'Neu verbinden' }),
}

/** Bluesky, Pinterest and LinkedIn, with the user's own credentials. */
export function ApiChannelList({
  active,
  knownProblem,
}: {
  active: boolean
  /** What the host says already; German. */
  knownProblem?: string
}): JSX.Element | null {
  const { t } = useLocale()
  const [channels, setChannels] = useState<Connections>()
  const [isMissing, setMissing] = useState(false)
  const [error, setError] = useState('')
  const [opened, setOpened] = useState<ApiChannel | null>(null)
  const [leaving, setLeaving] = useState<ApiChannel | null>(null)
  const load = useCallback(async () => {
    try {
      const answer = await readApiChannels()
      setChannels(answer.channels ?? {})
      setError('')
    } catch (reason) {
      // This service can't post there.
      if (reason instanceof AppError && reason.status === 404) setMissing(true)
      else setError(messageOf(reason))
    }
  }, [])
  useEffect(() => {
    if (active) void load()
  }, [active, load])
  // Another window may have changed them, or a post have found the sign-in gone.
  useChangesOf(['api-channel-connection'], () => void load(), active)

  // A phone signs in to nothing, and only shows what is connected.
  const mayConnect = mayAsk('api-channels/connect')
  const isNew = (channel: ApiChannel) => (channels?.[channel]?.status ?? 'not-connected') === 'not-connected'
  const shown = channels ? CHANNELS.filter((channel) => mayConnect || !isNew(channel)) : []
  if (isMissing || (!mayConnect && !error && shown.length === 0)) return null
  return (
    <section className="channels-more">
      <h3>{t('Weitere Kanäle')}</h3>
      <p>
        {t('Mit deinem eigenen Konto oder deiner eigenen App. Schlüssel bleiben im macOS-Schlüsselbund.')}
      </p>
      {!channels && !error && (
        <p className="channels-loading" role="status">
          <Spinner />
          {t('Wird geladen …')}
        </p>
      )}
      {channels &&
        shown.map((channel) => {
          const info = channels[channel] ?? {}
          const { name } = API_CHANNELS[channel]
          return (
            <AccountRow
              key={channel}
              platform={channel}
              name={info.label || name}
              {...describeAccount(channel, info, t)}
              status={info.status && info.status !== 'not-connected' ? STATUSES[info.status] : undefined}
              action={
                mayConnect &&
                info.status !== 'connected' && (
                  <AccountConnectButton onClick={() => setOpened(channel)}>
                    {t(isNew(channel) ? 'Kanal verbinden' : 'Neu verbinden')}
                  </AccountConnectButton>
                )
              }
              menu={
                mayConnect &&
                !isNew(channel) && (
                  <AccountMenu
                    label={t('Weitere Aktionen für {platform}', { platform: name })}
                    items={[
                      { label: t('Verwalten'), onSelect: () => setOpened(channel) },
                      '-',
                      { label: t('Trennen'), danger: true, onSelect: () => setLeaving(channel) },
                    ]}
                  />
                )
              }
            />
          )
        })}
      {CHANNELS.map((channel) => (
        <ApiChannelConnectSheet
          key={channel}
          channel={channel}
          info={channels?.[channel] ?? {}}
          open={opened === channel}
          onClose={() => setOpened(null)}
          onConnected={() => void load()}
        />
      ))}
      {error && error !== knownProblem && <FieldError>{t(error)}</FieldError>}
      {leaving && (
        <Disconnect
          channel={leaving}
          onClose={() => setLeaving(null)}
          onDone={() => load().then(() => setLeaving(null))}
        />
      )}
    </section>
  )
}

/** The account with what matters about it, else what it takes to connect one. */
function describeAccount(
  channel: ApiChannel,
  info: ApiChannelConnection,
  t: (german: string, values?: TextValues) => string,
) {
  const account = info.status === 'not-connected' ? '' : accountName(channel, info)
  if (!account) return { sub: t(API_CHANNELS[channel].needs) }
  if (info.status !== 'connected') return { account }
  if (channel === 'pinterest') {
    const board = info.boardName ? t('Board: {v0}', { v0: info.boardName }) : t('Noch kein Board gewählt')
    return { account: `${account} · ${board}` }
  }
  if (channel === 'linkedin' && info.expiresAt) {
    const format = new Intl.DateTimeFormat(getFormattingLocale(), { day: 'numeric', month: 'long' })
    return { account: `${account} · ${t('gültig bis {v0}', { v0: format.format(info.expiresAt) })}` }
  }
  return { account }
}

function Disconnect({
  channel,
  onClose,
  onDone,
}: {
  channel: ApiChannel
  onClose: () => void
  onDone: () => Promise<void>
}): JSX.Element {
  const { t } = useLocale()
  const platform = API_CHANNELS[channel].name
  const work = useConfirmedWork(async () => {
    await disconnectApiChannel(channel)
    await onDone()
  })
  return (
    <ConfirmDialog
      title={t('Kanal trennen?')}
      summary={t('{platform} von Radarez trennen', { platform })}
      icon={Unlink}
      confirmLabel={t('Trennen')}
      busyLabel={t('Wird getrennt …')}
      onCancel={onClose}
      {...work}
    >
      {t(
        'Radarez löscht den gespeicherten Schlüssel für {platform} aus dem macOS-Schlüsselbund. Deine Beiträge dort bleiben erhalten.',
        { platform },
      )}
    </ConfirmDialog>
  )
}
