import './recovery.css'
import { type JSX, useEffect, useEffectEvent, useRef, useState } from 'react'
import { desktopBridge } from '../../../clients/desktop-bridge.ts'
import { apiRequest } from '../../../clients/json-request.ts'
import { useLocale } from '../../../clients/LocaleProvider.tsx'
import {
  invalidatePublicationHistory,
  readPublicationHistory,
} from '../../../clients/publication-history-client.ts'
import { sendRequest } from '../../../clients/publication-recovery.ts'
import { startPublication } from '../../../clients/start-publication.ts'
import { Button } from '../../../kit/Button.tsx'
import { Checkbox } from '../../../kit/Checkbox.tsx'
import { platformName } from '../../../models/publishing/channel-capabilities.ts'
import { CONFIRMATIONS } from '../../../models/publishing/confirmations.ts'
import type { ListedChannel, ListedPublication } from '../../../models/publishing/listed-publication.ts'
import {
  hasPublicationEvidence,
  isCanonicalPlatformPostUrl,
} from '../../../models/publishing/publication-evidence.ts'
import { publicationStatusLabel } from '../../../models/publishing/publication-messages.ts'
import { gotNoAnswer } from '../unclear-outcome.ts'
import { PlatformFormatPreview } from './PlatformFormatPreview.tsx'

/** What proves the deleted post: the new one is bound to it. */
function channelReceiptId(state: ListedChannel, channel: string): string {
  const { receiptId, providerReceiptId, providerPostId, postId, url } = state
  const known = receiptId || providerReceiptId || providerPostId || postId
  return known || (url && isCanonicalPlatformPostUrl(url, channel) ? url : '')
}

export function findChannelRecreation(
  publications: readonly ListedPublication[],
  sourceId: string,
  channel: string,
): ListedPublication | undefined {
  return publications.find(
    ({ recreateOf, recreateChannel }) => recreateOf === sourceId && recreateChannel === channel,
  )
}

function sourceOf(job: ListedPublication, channel: string) {
  const state = job.channels?.[channel] ?? {}
  const images =
    job.platformPreviews?.[channel]?.images ?? (channel === 'tiktok' ? job.images : undefined) ?? []
  return {
    fingerprint: state.fingerprint || job.fingerprint,
    receiptId: channelReceiptId(state, channel),
    images,
    caption: job.captions?.[channel] || state.caption,
    account: job.accountTargets?.[channel] ?? state.accountTarget ?? state.account,
    isProven: state.status === 'published' && hasPublicationEvidence(state, channel),
  }
}

/** Whether a deleted post of this channel can be made again. */
export function canRecreateChannel(job: ListedPublication, channel: string): boolean {
  const { fingerprint, receiptId, images, caption, isProven } = sourceOf(job, channel)
  return Boolean(
    isProven &&
      fingerprint &&
      receiptId &&
      images.length > 0 &&
      caption &&
      !job.deletionReport &&
      desktopBridge()?.publishPublication,
  )
}

const underWay = ['publishing', 'submitting', 'preparing']
const FOLLOW_MS = 2000

interface Note {
  text: string
  values?: Record<string, string>
}

/** Posts one channel again after its post was deleted there: prepared first, sent after a second look. */
export function ChannelRecreatePanel({
  job,
  channel,
  onOpen,
}: {
  job: ListedPublication
  channel: 'tiktok' | 'instagram'
  /** Shows the new post by itself, with what can be done about it. */
  onOpen?: (publication: ListedPublication) => void
}): JSX.Element | null {
  const { t } = useLocale()
  const name = platformName(channel)
  const [open, setOpen] = useState(false)
  const [deleted, setDeleted] = useState(false)
  const [reviewed, setReviewed] = useState(false)
  const [recreation, setRecreation] = useState<ListedPublication | null>(null)
  const [busy, setBusy] = useState(false)
  /** The step of which nobody knows whether it took effect. It isn't repeated before that is known. */
  const [unclear, setUnclear] = useState<'prepare' | 'send' | null>(null)
  const [error, setError] = useState<Note | null>(null)
  const [message, setMessage] = useState<Note | null>(null)
  const mounted = useRef(true)
  useEffect(() => {
    mounted.current = true
    return () => {
      mounted.current = false
    }
  }, [])

  const readStored = async () => {
    const list = await readPublicationHistory({ workspaceId: job.workspaceId, force: true })
    return findChannelRecreation(list, job.id, channel)
  }
  const checkFailed = (failure: unknown) =>
    setError({
      text:
        (failure instanceof Error && failure.message) ||
        'Der gespeicherte Status konnte nicht geprüft werden.',
    })

  async function check(): Promise<void> {
    try {
      const found = await readStored()
      if (!mounted.current) return
      if (!found && unclear === 'prepare') {
        // Should the request still be on its way, the service answers the next one with the same version.
        setUnclear(null)
        return setError({ text: 'Es wurde noch nichts vorbereitet. Versuche es noch einmal.' })
      }
      if (!found) return
      setRecreation(found)
      if (unclear !== 'prepare' || found.status !== 'ready') return
      setUnclear(null)
      setError(null)
      setReviewed(false)
    } catch (failure) {
      if (mounted.current) checkFailed(failure)
    }
  }
  const follow = useEffectEvent(() => void check())
  const isUnderWay = open && underWay.includes(recreation?.status ?? '')
  useEffect(() => {
    if (!isUnderWay) return
    const clock = setInterval(follow, FOLLOW_MS)
    return () => clearInterval(clock)
  }, [isUnderWay])

  if (!canRecreateChannel(job, channel)) return null
  const source = sourceOf(job, channel)

  async function run(task: () => Promise<void>): Promise<void> {
    if (busy) return
    setBusy(true)
    setError(null)
    setMessage(null)
    try {
      await task()
    } finally {
      if (mounted.current) setBusy(false)
    }
  }

  const openForm = () =>
    run(async () => {
      setReviewed(false)
      setOpen(true)
      try {
        const found = await readStored()
        if (!found || !mounted.current) return
        setRecreation(found)
        setMessage(
          found.status === 'ready'
            ? { text: 'Die vorbereitete Einzelkanal-Version ist gespeichert und wartet auf deine Freigabe.' }
            : { text: 'Gespeicherter Status: {v0}.', values: { v0: t(publicationStatusLabel(found)) } },
        )
      } catch (failure) {
        if (mounted.current) checkFailed(failure)
      }
    })

  const prepare = () =>
    run(async () => {
      const { fingerprint, receiptId, account } = source
      try {
        const answer = await apiRequest<ListedPublication & { publication?: ListedPublication }>(
          `publications/${encodeURIComponent(job.id)}/channel-recreate`,
          {
            channel,
            fingerprint,
            receiptId,
            sourceReceiptId: receiptId,
            confirm: CONFIRMATIONS.recreateChannel,
            deletedConfirmed: true,
            contentReviewed: true,
            ...(account && { accountTargets: { [channel]: account } }),
          },
          { workspaceId: job.workspaceId, timeoutMs: 180_000 },
        )
        invalidatePublicationHistory(job.workspaceId)
        if (!mounted.current) return
        setRecreation(answer.publication ?? answer)
        setReviewed(false)
        setMessage({
          text: 'Nur {v0} wurde als neuer Auftrag vorbereitet. Es wurde noch nichts gesendet.',
          values: { v0: name },
        })
      } catch (failure) {
        if (!mounted.current) return
        if (!gotNoAnswer(failure)) return setError({ text: (failure as Error).message })
        setUnclear('prepare')
        setError({
          text: 'Unklar, ob die Vorbereitung gespeichert wurde. Prüfe den Status – es wird kein zweiter Auftrag erstellt.',
        })
      }
    })

  const send = () =>
    run(async () => {
      if (!recreation?.id || !recreation.reviewToken) {
        return setError({
          text: 'Für diesen vorbereiteten Auftrag fehlt die Freigabe. Prüfe den gespeicherten Status.',
        })
      }
      try {
        const request = sendRequest(recreation, recreation.workspaceId || job.workspaceId || 'main')
        const publish = desktopBridge()?.publishPublication
        const started = publish && (await startPublication(publish, request))
        if (started?.status !== 'publishing') throw new Error('unknown')
        if (!mounted.current) return
        setRecreation({ ...recreation, status: 'publishing' })
        setMessage({
          text: 'Nur {v0} wurde zur Veröffentlichung übergeben. Der gespeicherte Status bestätigt den weiteren Fortschritt.',
          values: { v0: name },
        })
      } catch {
        if (!mounted.current) return
        setUnclear('send')
        setError({
          text: 'Die Übergabe von {v0} ist unklar. Prüfe den gespeicherten Status – es wird nicht erneut gesendet.',
          values: { v0: name },
        })
        await check()
      }
    })

  if (!open) {
    return (
      <Button busy={busy} onClick={() => void openForm()}>
        {t('Neue Version erstellen …')}
      </Button>
    )
  }
  const locked = busy || unclear !== null
  const isReady = recreation?.status === 'ready' && !recreation.trashedAt
  const account = recreation?.accountTargets?.[channel] ?? source.account
  return (
    <div className="recreate">
      <p>
        {t(
          'Der neue Auftrag verwendet die ursprünglichen freigegebenen {name}-Bilder und Texte. Spätere Entwurfsänderungen sind nicht enthalten. Alle anderen Kanäle bleiben unverändert.',
          { name },
        )}
      </p>
      <PlatformFormatPreview
        job={{
          ...job,
          youtube: null,
          channels: { [channel]: job.channels?.[channel] },
          platformPreviews: {
            [channel]: job.platformPreviews?.[channel] ?? {
              width: 1080,
              height: channel === 'instagram' ? 1350 : 1920,
              images: source.images,
            },
          },
        }}
      />
      <p>
        <b>{name}</b> {account?.expectedHandle ? `@${account.expectedHandle}` : t('Gespeichertes Konto')}
        <br />
        {source.caption}
      </p>
      <Checkbox checked={deleted} disabled={locked || recreation !== null} onChange={setDeleted}>
        {t('Ich bestätige, dass der bisherige {name}-Beitrag gelöscht wurde.', { name })}
      </Checkbox>
      <Checkbox checked={reviewed} disabled={locked} onChange={setReviewed}>
        {t('Ich habe diese Bilder, den Text und das Konto für {name} geprüft.', { name })}
      </Checkbox>
      {recreation && (
        <p>{t('Neuer {name}-Auftrag: {status}', { name, status: t(publicationStatusLabel(recreation)) })}</p>
      )}
      {error && (
        <p className="recovery-error" role="alert">
          {t(error.text, error.values)}
        </p>
      )}
      {message && <p role="status">{t(message.text, message.values)}</p>}
      <div className="recreate-actions">
        <Button look="plain" disabled={busy} onClick={() => setOpen(false)}>
          {t('Abbrechen')}
        </Button>
        {(unclear || (recreation && !isReady)) && (
          <Button onClick={() => void check()}>{t('Status prüfen')}</Button>
        )}
        {recreation && (unclear === 'send' || !isReady) && onOpen && (
          <Button onClick={() => onOpen(recreation)}>{t('Details ansehen')}</Button>
        )}
        {recreation ? (
          <Button
            look="primary"
            busy={busy}
            disabled={unclear !== null || !isReady || !reviewed}
            onClick={() => void send()}
          >
            {recreation.status === 'publishing'
              ? t('{name} wird veröffentlicht …', { name })
              : t('Nur {name} veröffentlichen', { name })}
          </Button>
        ) : (
          <Button
            look="primary"
            busy={busy}
            disabled={unclear !== null || !deleted || !reviewed}
            onClick={() => void prepare()}
          >
            {t('Nur {name} vorbereiten', { name })}
          </Button>
        )}
      </div>
    </div>
  )
}
