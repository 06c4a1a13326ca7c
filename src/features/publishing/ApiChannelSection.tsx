import './ApiChannelSection.css'
import { Send } from 'lucide'
import { type JSX, type RefObject, useCallback, useEffect, useEffectEvent, useRef, useState } from 'react'
import {
  type ApiChannel,
  type ApiChannelConnection,
  type ChannelPostRecord,
  readApiChannels,
  readChannelPosts,
  reportChannelPostMissing,
  sendChannelPost,
} from '../../clients/api-channels-client.ts'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { mayAsk } from '../../clients/may-ask.ts'
import { usePageWish } from '../../clients/page-wishes.ts'
import { whileUnsent } from '../../clients/unsent-posts.ts'
import { useChangesOf } from '../../clients/use-changes.ts'
import { activeWorkspaceId, requestId } from '../../clients/workspace-scope.ts'
import { Button } from '../../kit/Button.tsx'
import { ChannelLogo } from '../../kit/brand-marks.tsx'
import { Segmented } from '../../kit/Segmented.tsx'
import { Switch } from '../../kit/Switch.tsx'
import { TextField } from '../../kit/TextField.tsx'
import { showToast } from '../../kit/toast-stack.ts'
import { AppError } from '../../models/core/app-error.ts'
import { recordOf } from '../../models/core/json.ts'
import { refuseAfterSleep } from '../../models/publishing/asked-hours-ago.ts'
import { API_CHANNELS, CHANNEL_CAPABILITIES } from '../../models/publishing/channel-capabilities.ts'
import { ownPostsPage } from '../../models/publishing/channel-pages.ts'
import { CONFIRMATIONS } from '../../models/publishing/confirmations.ts'
import { TITLE_MAX_LENGTH } from '../../models/publishing/publication-copy.ts'
import { ApiChannelConnectSheet } from '../channels/ApiChannelConnectSheet.tsx'
import { type ChannelValidation, validateChannelPost } from './channel-validation.ts'
import { isRefusedRoute } from './panel-requests.ts'
import type { FurtherChoice } from './publish-blockers.ts'
import type { Question } from './use-question.ts'

const formatLabels: Readonly<Record<string, string>> = {
  carousel: 'Karussell',
  pin: 'Ein Bild',
  document: 'PDF-Dokument',
  images: 'Bilder',
}

const resultLabels: Readonly<Record<string, string>> = {
  published: 'Veröffentlicht',
  'pending-review': 'Wird geprüft',
  uncertain: 'Ungeklärt: prüfe dein Konto, nicht erneut senden',
  'dry-run': 'Testlauf: nichts gesendet',
}

/** What became of one channel's post. */
export interface ChannelPostResult {
  status?: string
  /** The earlier post that the person has to look for, or delete, before its slides can go out again. */
  earlier?: EarlierPost | undefined
  receipt?: { url?: string } | null
  error?: { message?: string } | null
}

/** Only a refusal proves that nothing was sent. Without one, the post may be out. */
export function failedPost(error: unknown): { result: ChannelPostResult; isRefused: boolean } {
  const { status = 0 } = error instanceof AppError ? error : {}
  const isRefused = status >= 400 && status < 500
  const message = error instanceof Error ? error.message : ''
  return { result: { status: isRefused ? 'refused' : 'uncertain', error: { message } }, isRefused }
}

/** Its next try may get through. What may be in the account already needs a decision of its own. */
const isDue = (result: ChannelPostResult | undefined) =>
  !result || (['refused', 'blocked'].includes(result.status ?? '') && !result.earlier)

/** For whoever has closed the panel since. */
function tellResult(name: string, { status = '', error }: ChannelPostResult): void {
  const isLive = status === 'published'
  const message = (!isLive && error?.message) || (resultLabels[status] ?? 'Nicht gesendet')
  showToast({ name, message, tone: isLive ? 'ok' : 'warn' })
}

interface EarlierPost {
  id: string
  isLive: boolean
  /** The post itself, or else what its account shows. */
  address: string
}

function earlierPostOf(post: ChannelPostRecord): EarlierPost {
  const { id, channel, status, receipt } = post
  return { id, isLive: status === 'published', address: receipt?.url || ownPostsPage(channel, post) }
}

/** The post that stands in the way of a new one. */
async function earlierPost(failure: unknown): Promise<EarlierPost | undefined> {
  const { existingId } = failure instanceof AppError ? recordOf(failure.details) : {}
  if (!existingId) return undefined
  const { posts = [] } = await readChannelPosts().catch(() => ({ posts: undefined }))
  const earlier = posts.find(({ id }) => id === existingId)
  return earlier && earlierPostOf(earlier)
}

interface DrawnImages {
  images: string[]
  /** Names what they show: the slideshow may be edited while the channels get them one after the other. */
  drawnHash: string
}

interface ApiChannelSectionProps {
  slideCount: number
  caption: string
  title: string
  /** Where no other field shows the title, this section does. */
  onTitle?: ((text: string) => void) | undefined
  /** Rights and content are confirmed. */
  confirmed: boolean
  /** What is still being made of the post. */
  awaited: string
  busy: boolean
  draftId: string | null
  renderImages: () => Promise<DrawnImages>
  /** Nothing else of the panel starts meanwhile: it would take this section away, and the rest would stay unsent. */
  onSending: (send: () => Promise<void>) => void
  onChoice: (choice: FurtherChoice) => void
  /** Sends to all that are chosen: for the panel's own button, where nothing else is. */
  sendAll: RefObject<() => void>
  question: Question
  onManage: () => void
}

interface Row {
  id: ApiChannel
  label: string
  info: ApiChannelConnection
  connected: boolean
  selected: boolean
  format: string
  validation: ChannelValidation
  boardMissing: boolean
}

const namesOf = (rows: readonly Row[]) => rows.map(({ label }) => label).join(', ')

/** Channels that the service itself posts to, each of them exactly once per click. */
export function ApiChannelSection(props: ApiChannelSectionProps): JSX.Element | null {
  const { slideCount, caption, title, onTitle, confirmed, awaited, busy, draftId } = props
  const { renderImages, onSending, onChoice, sendAll, question, onManage } = props
  const { t } = useLocale()
  const [connections, setConnections] = useState<Partial<Record<ApiChannel, ApiChannelConnection>>>()
  const [isTest, setTest] = useState(false)
  const [selected, setSelected] = useState<readonly ApiChannel[]>([])
  const [formats, setFormats] = useState<Readonly<Record<string, string>>>({})
  const [sending, setSending] = useState(false)
  const [results, setResults] = useState<Readonly<Partial<Record<ApiChannel, ChannelPostResult>>>>({})
  const [error, setError] = useState('')
  const [isChoosingBoard, setChoosingBoard] = useState(false)
  /** Kept while the outcome is unknown: the same id never posts twice. */
  const requestIds = useRef(new Map<ApiChannel, string>())
  /** Those that were last signed in. */
  const accounts = useRef(new Map<ApiChannel, string>())
  const mounted = useRef(true)
  const section = useRef<HTMLElement>(null)

  const read = useCallback(() => {
    readApiChannels().then(
      ({ channels = {}, stub = false }) => {
        if (!mounted.current) return
        setConnections(channels)
        setTest(stub)
        for (const id of API_CHANNELS) {
          const before = accounts.current.get(id)
          const account = channels[id]?.accountId || before
          if (account) accounts.current.set(id, account)
          // Whoever signed in as somebody else meanwhile has not chosen that account.
          if (before && before !== account) setSelected((last) => last.filter((chosen) => chosen !== id))
        }
      },
      (failure: unknown) => {
        // Without these channels there is nothing to offer.
        if (mounted.current && !isRefusedRoute(failure)) setConnections((last) => last ?? {})
      },
    )
  }, [])
  const isOffered = mayAsk('channel-posts')
  useEffect(() => {
    mounted.current = true
    if (isOffered) read()
    return () => {
      mounted.current = false
    }
  }, [isOffered, read])
  useChangesOf(['api-channel-connection'], read, isOffered)
  usePageWish('further-channels', (wish) => {
    if (wish.draftId !== draftId) return false
    setSelected(API_CHANNELS.filter((id) => wish.channels.includes(id)))
    return true
  })

  const rows = API_CHANNELS.map((id): Row => {
    const { label, defaultFormat } = CHANNEL_CAPABILITIES[id]
    const info = connections?.[id] ?? { status: 'not-connected' }
    const connected = info.status === 'connected'
    const format = formats[id] ?? defaultFormat
    const post = { channel: id, format, slideCount, caption, title: id === 'bluesky' ? '' : title }
    return {
      id,
      label,
      info,
      connected,
      // Signed out meanwhile, it must not hold up the others.
      selected: connected && selected.includes(id),
      format,
      validation: validateChannelPost(post),
      boardMissing: id === 'pinterest' && connected && !info.boardId,
    }
  })
  const chosen = rows.filter((row) => row.selected)
  const unfit = chosen.find(({ validation, boardMissing }) => !validation.ok || boardMissing)
  const canSend = chosen.length > 0 && !unfit && confirmed && !awaited && !busy
  const names = namesOf(chosen)
  const unsent = namesOf(chosen.filter(({ id }) => !results[id]))
  const due = chosen.filter(({ id }) => isDue(results[id]))
  const isOver = due.length === 0
  // What is out already doesn't go along once more with what failed, also when its slides were corrected since.
  const next = isOver ? chosen : due
  const [issue] = unfit?.validation.issues ?? []
  const problem = issue ? t(issue.label, issue.values) : unfit ? `${unfit.label}: ${t('Board fehlt')}` : ''
  const tellChoice = useEffectEvent(onChoice)
  useEffect(() => tellChoice({ names, unsent, isOver, problem }), [names, unsent, isOver, problem])
  useEffect(() => {
    sendAll.current = () => canSend && onSending(() => send(due))
  })

  if (!isOffered) {
    const names = API_CHANNELS.map((id) => CHANNEL_CAPABILITIES[id].label).join(', ')
    return (
      <section className="publish-section">
        <h3>{t('Weitere Kanäle')}</h3>
        <p className="publish-channel-detail">{t('Nur auf deinem Mac: {names}', { names })}</p>
      </section>
    )
  }
  if (!connections) return null

  async function send(rows: readonly Row[], missing?: EarlierPost): Promise<void> {
    const askedAt = Date.now()
    const workspaceId = activeWorkspaceId()
    const isWanted = () => mounted.current && activeWorkspaceId() === workspaceId
    // Whoever is asked whether to close the panel may never see it again.
    const isSeen = () => mounted.current && !section.current?.closest('[inert]')
    const unsent = [...rows]
    setSending(true)
    setError('')
    try {
      if (missing) await reportChannelPostMissing(missing.id, missing.isLive ? 'published' : 'uncertain')
      const post = { draftId: draftId ?? '', title: title || caption, planAt: null }
      const untilDone = <Result,>(work: () => Promise<Result>) =>
        unsent.length > 0
          ? whileUnsent(
              workspaceId,
              { ...post, names: namesOf(unsent), chosen: unsent.map(({ id }) => id) },
              work,
            )
          : work()
      const drawn = await untilDone(renderImages)
      for (const row of rows) {
        await untilDone(question.answered)
        if (!isWanted()) break
        unsent.shift()
        const result = await untilDone(() => sendOne(row, drawn, { workspaceId, askedAt }))
        if (mounted.current) setResults((last) => ({ ...last, [row.id]: result }))
        // Of a stored one that is unclear, the activity list tells.
        if (!isSeen() && (result.status !== 'uncertain' || !result.earlier)) tellResult(row.label, result)
      }
    } catch (failure) {
      setError(failure instanceof Error ? failure.message : '')
    } finally {
      setSending(false)
    }
    if (isWanted() || unsent.length === 0) return
    showToast({
      tone: 'warn',
      message: 'Nicht gesendet, weil du das Fenster vorher geschlossen hast: {names}',
      values: { names: namesOf(unsent) },
    })
  }

  async function sendOne(
    { id, format, info: { accountId } }: Row,
    drawn: DrawnImages,
    { workspaceId, askedAt }: { workspaceId: string; askedAt: number },
  ): Promise<ChannelPostResult> {
    const ids = requestIds.current
    const request = ids.get(id) ?? requestId()
    ids.set(id, request)
    try {
      refuseAfterSleep(askedAt)
      const confirmed = { confirm: CONFIRMATIONS.publish, rightsConfirmed: true, requestId: request }
      const post = { channel: id, accountId, format, draftId, ...drawn, caption, title, ...confirmed }
      const answer = await sendChannelPost(post, workspaceId)
      ids.delete(id)
      const earlier = answer.status === 'uncertain' ? earlierPostOf(answer) : undefined
      return { ...(answer as ChannelPostResult), earlier }
    } catch (failure) {
      const { result, isRefused } = failedPost(failure)
      if (isRefused) ids.delete(id)
      return { ...result, earlier: await earlierPost(failure) }
    }
  }

  const toggle = (id: ApiChannel, on: boolean) =>
    setSelected((last) => (on ? [...last, id] : last.filter((other) => other !== id)))
  const [first] = next
  const titled = chosen.filter(({ id, format }) => id === 'pinterest' || format === 'document')
  const readyHint = isTest
    ? 'Testmodus: es wird nichts gesendet.'
    : 'Wird genau einmal gesendet. Bei unklarem Ausgang wird nichts erneut gesendet.'
  const hint =
    awaited || (confirmed ? readyHint : 'Bestätige unten Inhalte und Rechte, dann kannst du senden.')
  return (
    <section ref={section} className="publish-section api-channels" data-testid="publish-api-channels">
      <header className="publish-section-head">
        <h3>{t('Weitere Kanäle')}</h3>
        <button type="button" className="publish-link" onClick={onManage}>
          {t('Kanäle verbinden')}
        </button>
      </header>
      <ul className="publish-channels">
        {rows.map((row) => (
          <ChannelRow
            key={row.id}
            row={row}
            busy={busy || sending}
            onToggle={(on) => toggle(row.id, on)}
            onFormat={(format) => setFormats((last) => ({ ...last, [row.id]: format }))}
            onManage={onManage}
            onBoard={() => setChoosingBoard(true)}
          />
        ))}
      </ul>
      <ApiChannelConnectSheet
        channel="pinterest"
        info={connections.pinterest ?? {}}
        open={isChoosingBoard}
        onClose={() => setChoosingBoard(false)}
        onConnected={read}
      />
      {chosen.map(({ id, validation }) => validation.note && <p key={id}>{t(validation.note)}</p>)}
      {onTitle && titled.length > 0 && (
        <TextField
          data-copy="title"
          label={t('Titel')}
          counter={{ used: title.trim().length, limit: TITLE_MAX_LENGTH }}
          value={title}
          maxLength={TITLE_MAX_LENGTH}
          placeholder={t('Titel für deinen Beitrag')}
          onChange={onTitle}
        />
      )}
      {first && (
        <div className="api-channels-send">
          <p>{t(hint)}</p>
          <Button icon={Send} busy={sending} disabled={!canSend} onClick={() => onSending(() => send(next))}>
            {next.length === 1
              ? t('An {v0} senden', { v0: first.label })
              : t('An {v1} weitere Kanäle senden', { v1: next.length })}
          </Button>
        </div>
      )}
      <Results
        results={results}
        busy={!canSend || sending}
        onSendAnew={(id, missing) =>
          onSending(() =>
            send(
              rows.filter((row) => row.id === id),
              missing,
            ),
          )
        }
      />
      {error && (
        <p className="api-channels-error" role="alert">
          {t(error)}
        </p>
      )}
    </section>
  )
}

function ChannelRow({
  row,
  busy,
  onToggle,
  onFormat,
  onManage,
  onBoard,
}: {
  row: Row
  busy: boolean
  onToggle: (on: boolean) => void
  onFormat: (format: string) => void
  onManage: () => void
  onBoard: () => void
}) {
  const { t } = useLocale()
  const { id, label, info, connected, selected, format, validation, boardMissing } = row
  const { formats } = CHANNEL_CAPABILITIES[id]
  const handle = info.handle && (id === 'bluesky' ? `@${info.handle.replace(/^@/, '')}` : info.handle)
  const missing = info.status === 'reauth' ? t('Neu verbinden') : t('Nicht verbunden')
  const [issue] = validation.issues
  const verdict = issue ?? validation.summary
  return (
    <li>
      <Switch
        checked={selected}
        disabled={busy || !connected}
        label={t('{v0} veröffentlichen', { v0: info.label || label })}
        onChange={onToggle}
      />
      <ChannelLogo id={id} />
      <div className="publish-channel-name">
        <b>{label}</b>
        <span>{connected ? handle || info.displayName : missing}</span>
      </div>
      <div className="publish-channel-end">
        {selected && formats.length > 1 && (
          <Segmented
            compact
            onPanel
            label={t('{v0}-Format', { v0: label })}
            value={format}
            options={formats.map((value) => ({
              value,
              label: t(formatLabels[value] ?? value),
              disabled: busy,
            }))}
            onChange={onFormat}
          />
        )}
        {selected && (
          <span
            className="publish-channel-detail"
            data-testid={`badge-${id}`}
            data-fits={validation.ok && !boardMissing}
          >
            {boardMissing ? t('Board fehlt') : t(verdict.label, verdict.values)}
          </span>
        )}
        {boardMissing && (
          <Button size="compact" disabled={busy} onClick={onBoard}>
            {t('Board auswählen')}
          </Button>
        )}
        {!connected && (
          <Button size="compact" onClick={onManage}>
            {t('Verbinden')}
          </Button>
        )}
      </div>
    </li>
  )
}

/** What a refusal of the same slides leaves as it was. */
function standing(status: string, earlier: EarlierPost | undefined): string {
  if (!earlier) return status
  return earlier.isLive ? 'published' : 'uncertain'
}

interface ResultsProps {
  results: Readonly<Partial<Record<ApiChannel, ChannelPostResult>>>
  busy: boolean
  onSendAnew: (channel: string, missing: EarlierPost) => void
}

function Results({ results, busy, onSendAnew }: ResultsProps) {
  const { t } = useLocale()
  const list = useRef<HTMLUListElement>(null)
  // Whoever pressed the panel's own button may be looking elsewhere.
  useEffect(() => {
    if (results) list.current?.scrollIntoView({ block: 'nearest' })
  }, [results])
  const entries = Object.entries(results)
  if (entries.length === 0) return null
  return (
    <ul ref={list} className="api-channels-results" aria-live="polite">
      {entries.map(([id, { status = '', receipt, error, earlier }]) => (
        <li key={id}>
          <b>{CHANNEL_CAPABILITIES[id as ApiChannel].label}:</b>{' '}
          {t(resultLabels[standing(status, earlier)] ?? 'Nicht gesendet')}{' '}
          {receipt?.url && (
            <a href={receipt.url} target="_blank" rel="noopener noreferrer">
              {t('Ansehen')}
            </a>
          )}
          {error?.message && status !== 'published' && (
            <small>
              {earlier && status === 'refused' && `${t('Nicht gesendet')}: `}
              {t(error.message)}
            </small>
          )}
          {earlier?.address && (
            <a href={earlier.address} target="_blank" rel="noopener noreferrer">
              {earlier.isLive
                ? t('Ansehen')
                : t('Auf {platform} prüfen', { platform: CHANNEL_CAPABILITIES[id as ApiChannel].label })}
            </a>
          )}{' '}
          {earlier && (
            <Button size="compact" disabled={busy} onClick={() => onSendAnew(id, earlier)}>
              {t(
                earlier.isLive
                  ? 'Ich habe ihn dort gelöscht. Neu senden'
                  : 'Ich habe im Konto nachgesehen und will trotzdem einen neuen Beitrag.',
              )}
            </Button>
          )}
          {id === 'pinterest' && status === 'published' && (
            <small>
              {t(
                'Mit dem Trial-Zugang sieht nur du die Pins. Für öffentliche Pins braucht deine App den Standard-Zugang von Pinterest.',
              )}
            </small>
          )}
        </li>
      ))}
    </ul>
  )
}
