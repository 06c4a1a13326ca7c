import './ChatGPTConnectionCard.css'
import { Check, CircleCheck, Copy } from 'lucide'
import { type JSX, useCallback, useEffect, useEffectEvent, useRef, useState } from 'react'
import { hasStoredKey, refreshAiSetup, useAiSetup } from '../../clients/ai-setup.ts'
import { followWork } from '../../clients/follow-work.ts'
import { apiRequest } from '../../clients/json-request.ts'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { subscribeChanges } from '../../clients/live-events.ts'
import { Button } from '../../kit/Button.tsx'
import { Chip } from '../../kit/Chip.tsx'
import { focusQuietly } from '../../kit/floating/focus.ts'
import { isFocusFree } from '../../kit/floating/lost-focus.ts'
import { Icon } from '../../kit/Icon.tsx'
import { InfoTip } from '../../kit/InfoTip.tsx'
import { Spinner } from '../../kit/Spinner.tsx'
import { LinkButton, OutsideLink } from '../../kit/TextLink.tsx'
import { type ChatGPTLogin, type ChatGPTStatus, planDraws } from '../../models/ai/chatgpt-status.ts'
import { SIGN_IN_LOST } from '../../models/ai/recovery.ts'
import { AppError, messageOf } from '../../models/core/app-error.ts'
import { chatgptCardState } from './chatgpt-card-state.ts'

const POLL_MS = 1500

type Action = { action: 'login'; mode: 'device' | 'browser' } | { action: 'cancel' | 'logout' }

interface Failure {
  message: string
  /** What was asked for; without one, only the state was read. */
  action?: Action
}

const BILLED = 'Ein Teil deiner Aufgaben läuft über deinen eigenen API-Key und wird pro Nutzung berechnet.'

const KEY_FOLLOWS =
  'Meldest du dich ab, macht dein API-Key weiter, auch mit Slideshows, die noch warten. Er rechnet pro Nutzung ab.'

const LOGIN_NOTES: Partial<Record<ChatGPTLogin['status'], string>> = {
  failed: 'Die Anmeldung hat nicht geklappt.',
  timeout: 'Die Anmeldung ist abgelaufen. Starte sie neu.',
  cancelled: 'Anmeldung abgebrochen.',
}
const PROGRAM_NOTES: Partial<Record<NonNullable<ChatGPTLogin['error']>, string>> = {
  CHATGPT_DOWNLOAD_FAILED:
    'Die ChatGPT-Verbindung konnte nicht geladen werden. Prüfe deine Internetverbindung und versuche es erneut.',
  CHATGPT_DISK_FULL:
    'Für die ChatGPT-Verbindung ist zu wenig Speicherplatz frei. Sie braucht für einen Moment gut 600 MB.',
}

/** Connects the user's ChatGPT plan, the shortest way to AI. */
export function ChatGPTConnectionCard(): JSX.Element {
  const { t } = useLocale()
  const [status, setStatus] = useState<ChatGPTStatus | null>(null)
  const [failure, setFailure] = useState<Failure | null>(null)
  const [busy, setBusy] = useState(false)
  // Known earlier than the rest, so that what comes finds its place kept.
  const { catalog, credentials } = useAiSetup()
  const isSignedOut = catalog?.chatgpt?.signedIn === false
  const { textProvider, visionProvider, imageProvider } = catalog?.preferences ?? {}
  const usesKey = [textProvider, visionProvider, imageProvider].some(
    (provider) => provider !== 'chatgpt' && credentials?.configured?.[String(provider)],
  )
  const signedIn = useRef<boolean>(undefined)
  const isBegun = useRef(false)

  const accept = useCallback((next: ChatGPTStatus) => {
    const { login } = next
    if (login.status !== 'idle' || next.signedIn) {
      isBegun.current = chatgptCardState(next, false) === 'waiting'
    }
    // A restart of the service forgets it, and the code that its person may just be typing.
    const isForgotten = isBegun.current && login.status === 'idle'
    setStatus(isForgotten ? { ...next, login: { ...login, status: 'timeout' } } : next)
    setFailure(null)
    // Everything that uses AI learns of it, and which provider the tasks go to now.
    if (signedIn.current !== undefined && signedIn.current !== next.signedIn) void refreshAiSetup()
    signedIn.current = next.signedIn
  }, [])
  const take = useCallback(
    async (action?: Action): Promise<ChatGPTStatus | null> => {
      try {
        const next = await apiRequest<ChatGPTStatus>('ai/chatgpt', action)
        accept(next)
        return next
      } catch (reason) {
        const isElsewhere = reason instanceof AppError && reason.status === 403
        const message = isElsewhere
          ? 'Die ChatGPT-Anmeldung ist nur in der Radarez-Mac-App verfügbar.'
          : messageOf(reason)
        setFailure({ message, action })
        return null
      }
    },
    [accept],
  )
  const looking = useRef<ReturnType<typeof take>>(undefined)
  const firstLook = useCallback(() => {
    looking.current ??= take()
    return looking.current
  }, [take])
  const act = async (...actions: Action[]) => {
    setBusy(true)
    for (const action of actions) await take(action)
    setBusy(false)
  }
  /** Whoever presses it while the connection is still being checked, or even before that began, has to press only once. */
  const signInSoon = async () => {
    setBusy(true)
    const found = await firstLook()
    if (found?.available && !found.signedIn) await take({ action: 'login', mode: 'device' })
    setBusy(false)
  }
  useEffect(() => void firstLook(), [firstLook])
  useEffect(
    () =>
      // After a restart of the service, and when the sign-in was lost, gained or ended elsewhere.
      subscribeChanges((frame, { kinds }) => {
        if (frame === 'hello' || (Array.isArray(kinds) && kinds.includes('ai-connection'))) void take()
      }),
    [take],
  )
  const login = status?.login
  const state = chatgptCardState(status, failure !== null)
  const isLoading = state === 'loading'
  const isWaiting = state === 'waiting'
  useEffect(() => {
    if (!isWaiting) return
    const signIn = followWork({
      read: (signal) => apiRequest<ChatGPTStatus>('ai/chatgpt', undefined, { signal }),
      take(next) {
        accept(next)
        return chatgptCardState(next, false) === 'waiting' ? 'again' : 'over'
      },
      everyMs: POLL_MS,
      evenHidden: true,
    })
    return signIn.end
  }, [isWaiting, accept])

  if (isLoading && !isSignedOut) {
    return (
      <section className="chatgpt-card" aria-label="ChatGPT">
        <p className="chatgpt-wait" role="status">
          <Spinner />
          {t('ChatGPT-Verbindung wird geprüft …')}
        </p>
      </section>
    )
  }
  if (state === 'signed-in') {
    return (
      <section className="chatgpt-card chatgpt-connected" aria-label="ChatGPT" aria-live="polite">
        <Icon icon={CircleCheck} size={18} />
        <div>
          <h3>
            {t('Mit ChatGPT verbunden')}
            {status?.planLabel && <Chip size="sm">{status.planLabel}</Chip>}
            <InfoTip id="settings.chatgptPlan" />
          </h3>
          <p>
            {status?.email && `${status.email} · `}
            {t(
              usesKey
                ? BILLED
                : planDraws(status?.plan)
                  ? 'Texte, Bilder und Analyse laufen über dein Abo.'
                  : 'Texte und Analyse laufen über dein Konto. Bilder erstellt der kostenlose Plan nicht: Nimm Fotos oder einen API-Key von OpenAI. Hast du inzwischen ein Abo, melde dich einmal neu an.',
            )}
          </p>
          {hasStoredKey({ credentials }) && <p>{t(KEY_FOLLOWS)}</p>}
        </div>
        <Button busy={busy} onClick={() => void act({ action: 'logout' })}>
          {t('Abmelden')}
        </Button>
      </section>
    )
  }
  if (isWaiting && login) {
    return (
      <section className="chatgpt-card" aria-label="ChatGPT" aria-live="polite">
        <WaitingLogin
          login={login}
          busy={busy}
          onCancel={() => void act({ action: 'cancel' })}
          onOtherWay={(mode) => void act({ action: 'cancel' }, { action: 'login', mode })}
        />
      </section>
    )
  }

  const note = failure?.message || (login?.error && PROGRAM_NOTES[login.error])
  const loginNote = note || (login && LOGIN_NOTES[login.status]) || (status?.lost && SIGN_IN_LOST)
  const isRetry = state === 'error' || state === 'failed' || state === 'timeout'
  return (
    <section className="chatgpt-card" aria-label="ChatGPT" aria-live="polite">
      <div>
        <h3>
          {t('Nutze dein ChatGPT-Abo')}
          <Chip size="sm" tone="running">
            {t('Empfohlen')}
          </Chip>
          <InfoTip id="settings.subscriptionVsKey" />
        </h3>
        <p>
          {t('Texte und Bilder ohne API-Key.')} {t('Funktioniert mit ChatGPT Plus, Pro oder Business.')}
        </p>
        {usesKey && <p>{t('Dein Key rechnet pro Nutzung ab.')}</p>}
      </div>
      {state === 'unavailable' ? (
        <p>
          {t(
            status?.error === 'CHATGPT_RUNTIME_INCOMPATIBLE'
              ? 'Die ChatGPT-Verbindung braucht ein App-Update. Manuelles Erstellen geht weiter.'
              : 'Die ChatGPT-Verbindung ist in dieser App-Version nicht enthalten.',
          )}
        </p>
      ) : (
        <>
          {loginNote && (
            <p className={state === 'cancelled' ? undefined : 'field-error'} role="status">
              {t(loginNote)}
            </p>
          )}
          <Button
            look="primary"
            size="main"
            busy={busy}
            onClick={() => {
              if (isLoading) void signInSoon()
              else if (status && !status.signedIn) void act({ action: 'login', mode: 'device' })
              else if (failure?.action) void act(failure.action)
              else void take()
            }}
          >
            {t(isRetry ? 'Erneut versuchen' : 'Mit ChatGPT anmelden')}
          </Button>
          {state === 'failed' && (
            <LinkButton disabled={busy} onClick={() => void act({ action: 'login', mode: 'browser' })}>
              {t('Lieber im Browser anmelden')}
            </LinkButton>
          )}
        </>
      )}
    </section>
  )
}

function WaitingLogin({
  login: { code, url, mode, expiresAt, progress },
  busy,
  onCancel,
  onOtherWay,
}: {
  login: ChatGPTLogin
  busy: boolean
  onCancel: () => void
  onOtherWay: (mode: 'device' | 'browser') => void
}): JSX.Element {
  const { t } = useLocale()
  const [copied, setCopied] = useState(false)
  const hasCode = mode === 'device' && Boolean(code)
  const next = useRef<HTMLButtonElement>(null)
  useEffect(() => {
    // The button that asked for the code is gone, and this is what its person goes on with.
    if (hasCode && isFocusFree()) focusQuietly(next.current)
  }, [hasCode])
  const copy = useEffectEvent(() =>
    navigator.clipboard.writeText(code ?? '').then(
      () => setCopied(true),
      () => setCopied(false),
    ),
  )
  useEffect(() => {
    if (code && mode === 'device') void copy()
  }, [code, mode])
  const copyCode = () =>
    navigator.clipboard.writeText(code ?? '').then(
      () => setCopied(true),
      () => setCopied(false),
    )
  return (
    <>
      {hasCode ? (
        <>
          <h3>{t('Gib diesen Code auf der Anmeldeseite ein')}</h3>
          <div className="chatgpt-code">
            <output aria-label={t('Anmeldecode')}>{code}</output>
            <Button icon={copied ? Check : Copy} aria-label={t('Code kopieren')} onClick={copyCode}>
              {t(copied ? 'Kopiert' : 'Kopieren')}
            </Button>
          </div>
          <p>
            {t(
              'Die Seite von OpenAI nennt die Verbindung „Codex“. Das ist die ChatGPT-Anbindung von Radarez.',
            )}
            {/* Accounts take codes only once their owner, or that of their workspace, has allowed it there. */}{' '}
            {t('Verlangt sie, Codes für Codex erst zu erlauben? Dann melde dich lieber im Browser an.')}
          </p>
        </>
      ) : (
        <div className="chatgpt-wait" role="status">
          <Spinner />
          {mode === 'browser' && url
            ? t('Melde dich im Browser bei ChatGPT an')
            : progress === null
              ? t('Anmeldung wird vorbereitet …')
              : t('Die ChatGPT-Verbindung wird geladen … {percent} %', { percent: progress })}
        </div>
      )}
      <div className="chatgpt-actions">
        {url && hasCode && (
          <Button
            ref={next}
            look="primary"
            onClick={() => {
              void copyCode()
              window.open(url, '_blank', 'noopener,noreferrer')
            }}
          >
            {t('Code kopieren und Seite öffnen')}
          </Button>
        )}
        {url && !hasCode && <OutsideLink href={url}>{t('Anmeldeseite öffnen')}</OutsideLink>}
        <Button disabled={busy} onClick={onCancel}>
          {t('Abbrechen')}
        </Button>
      </div>
      <p className="chatgpt-hint">
        {/* A download may take as long as it likes. */}
        {expiresAt && progress === null && <Countdown until={expiresAt} />}
        {url && (
          <LinkButton disabled={busy} onClick={() => onOtherWay(mode === 'device' ? 'browser' : 'device')}>
            {t(mode === 'device' ? 'Lieber im Browser anmelden' : 'Lieber mit Code anmelden')}
          </LinkButton>
        )}
      </p>
    </>
  )
}

function Countdown({ until }: { until: string }): JSX.Element {
  const { t } = useLocale()
  const [now, setNow] = useState(Date.now)
  useEffect(() => {
    const timer = setInterval(() => setNow(Date.now()), 1000)
    return () => clearInterval(timer)
  }, [])
  return <span aria-live="off">{t('Läuft ab in {time}', { time: loginCountdown(until, now) })}</span>
}

/** Minutes and seconds. */
function loginCountdown(until: string, now: number): string {
  const seconds = Math.max(0, Math.floor((Date.parse(until) - now) / 1000))
  return `${Math.floor(seconds / 60)}:${String(seconds % 60).padStart(2, '0')}`
}
