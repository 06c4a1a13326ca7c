/*
 * Shows a brand's YouTube channels in one row and runs the Google sign-in that adds them. The
 * desktop bridge starts a sign-in, whose state then lives in one flow value: while it is
 * authorizing, an effect polls the service, and the answer leads to a choice of channels, a direct
 * confirmation, the end or a failure. Once connected, the accounts are read anew and the host is
 * told. Selecting, checking and connecting share one busy mark, so they don't overlap. A host can
 * begin and end a sign-in itself and hears how it went.
 */
import './YouTubeChannelConnection.css'
import { CircleAlert, Play } from 'lucide'
import { type JSX, useEffect, useEffectEvent, useRef, useState } from 'react'
import { requestAutopilotCheck } from '../../clients/autopilot-client.ts'
import { desktopBridge } from '../../clients/desktop-bridge.ts'
import { endOfWork } from '../../clients/follow-work.ts'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { mayAsk } from '../../clients/may-ask.ts'
import { useYouTubeNews } from '../../clients/use-youtube-accounts.ts'
import { activeWorkspaceId } from '../../clients/workspace-scope.ts'
import {
  cancelYouTubeOAuth,
  confirmYouTubeChannel,
  peekYouTubeAccounts,
  readYouTubeAccounts,
  readYouTubeOAuth,
  updateYouTubeAccounts,
  type YouTubeAccount,
  type YouTubeAccounts,
  type YouTubeSignIn,
  youtubeAccountReady,
  youtubeSignedOut,
} from '../../clients/youtube-accounts-client.ts'
import { Button } from '../../kit/Button.tsx'
import { ConfirmDialog } from '../../kit/ConfirmDialog.tsx'
import { Icon } from '../../kit/Icon.tsx'
import type { MenuItem } from '../../kit/menu-items.ts'
import { Spinner } from '../../kit/Spinner.tsx'
import { OutsideLink } from '../../kit/TextLink.tsx'
import { recordOf } from '../../models/core/json.ts'
import { PRODUCT_LINKS } from '../../models/product/product-info.ts'
import { YOUTUBE_SIGN_IN_FAILED } from '../../models/publishing/youtube-scopes.ts'
import { makeStatus } from '../../models/status/status.ts'
import { AccountConnectButton, AccountMenu, AccountPicker, AccountRow } from './AccountRow.tsx'
import { setupErrorMessage } from './account-setup.ts'
import { KeptAutomations } from './KeptAutomations.tsx'
import type { RowExtras } from './SocialAccountsList.tsx'
import { useConfirmedWork } from './use-confirmed-work.ts'
import { WaitingPosts } from './WaitingPosts.tsx'

const ELSEWHERE = 'Anmeldung in Radarez auf deinem Mac'
const POLL_MS = 1000
/**
 * Ten minutes; with a pause of one second between reads that is at most about 600 of them.
 */
const LONGEST_SIGN_IN_MS = 600_000
/**
 * Also compared with the current error, so that the same sentence isn't shown twice in the row.
 */
const UNAVAILABLE = 'Die Google-Verbindung ist gerade nicht verfügbar. Versuch es später noch mal.'

/**
 * How a guided sign-in ended. Only a failure carries a text.
 */
export type GuidedOutcome = { status: 'connected' | 'cancelled' } | { status: 'failed'; error: string }

interface YouTubeChannelConnectionProps {
  open: boolean
  busy?: boolean
  workspaceId?: string
  extras?: RowExtras
  /** What the host says already; German. */
  knownProblem?: string
  /** The host's own choice. */
  selectedChannelId?: string | null
  /** Told of each change made here, once the service has it. */
  onChange?: () => void
  /** True begins a sign-in, once; false ends it. */
  guidedStart?: boolean
  onGuidedOutcome?: (outcome: GuidedOutcome) => void
}

/** The brand's YouTube channels. Google's sign-in runs in the user's own browser. */
export function YouTubeChannelConnection(props: YouTubeChannelConnectionProps): JSX.Element {
  const { workspaceId = activeWorkspaceId() } = props
  // The key gives each brand its own instance. Changing the brand drops the old accounts, errors
  // and sign-in state, and unmounting cancels a sign-in that is still running.
  return <Connection key={workspaceId} {...props} workspaceId={workspaceId} />
}

/**
 * A sign-in runs only with an id and in one of these two states. A failed one keeps its id but
 * doesn't count, so it can't be cancelled again and doesn't block a new start.
 */
const isRunning = (flow: YouTubeSignIn | null): flow is YouTubeSignIn & { id: string } =>
  Boolean(flow?.id) && (flow?.status === 'authorizing' || flow?.status === 'choosing-channel')

/**
 * The explicit id wins, then the account flagged as selected; an empty text means that none is.
 */
const selectedOf = ({ selectedChannelId, accounts }: YouTubeAccounts) =>
  selectedChannelId || accounts.find(({ selected }) => selected)?.channelId || ''

/**
 * Goes from best to worst: ready, signed in but not ready yet, and stored without a credential.
 */
function youtubeAccountHint(account: YouTubeAccount): string {
  if (youtubeAccountReady(account)) return 'Verbunden · bereit'
  return account.credentialConfigured ? 'Angemeldet · wird noch geprüft' : 'Gespeichert · neu anmelden'
}

/**
 * Holds all state for one brand: the known accounts, the running sign-in and the one action at
 * work. The sign-in steps come first, then the guided start, the automatic choice and the row
 * itself.
 */
function Connection({
  open,
  busy = false,
  workspaceId = '',
  extras = {},
  knownProblem,
  selectedChannelId,
  onChange,
  guidedStart = false,
  onGuidedOutcome,
}: YouTubeChannelConnectionProps): JSX.Element {
  const { t } = useLocale()
  // Starts with what the client already holds, so the row needn't begin empty. Undefined means not
  // loaded yet, which differs from a loaded list without accounts.
  const [known, setKnown] = useState<YouTubeAccounts | undefined>(() => peekYouTubeAccounts(workspaceId))
  const [loading, setLoading] = useState(false)
  const [working, setWorking] = useState('')
  const [error, setError] = useState('')
  const [isAvailable, setAvailable] = useState(true)
  const [flow, setFlow] = useState<YouTubeSignIn | null>(null)
  const [removal, setRemoval] = useState<YouTubeAccount | null>(null)
  const accounts = known?.accounts ?? []
  // Null or undefined from the host falls back to the brand's own selection; any other value is
  // used even if no account has that id.
  const selected = selectedChannelId ?? (known ? selectedOf(known) : '')
  // The account whose status the row shows. If the selected one isn't listed, the first stands in,
  // and without accounts it is undefined.
  const account = accounts.find(({ channelId }) => channelId === selected) ?? accounts[0]
  const running = isRunning(flow)
  const disabled = busy || working !== ''

  // For changes made here, which the host must hear about. Plain reads and news from elsewhere use
  // setKnown and don't tell it.
  const take = (next: YouTubeAccounts) => {
    setKnown(next)
    onChange?.()
  }
  // Returns the accounts, or undefined after a failure, which it shows itself. Callers can test
  // the result and need no catch.
  const load = async (force = false) => {
    setLoading(true)
    setError('')
    try {
      const next = await readYouTubeAccounts({ workspaceId, force })
      setKnown(next)
      return next
    } catch (reason) {
      setError(setupErrorMessage(reason, 'YouTube-Konten konnten nicht geladen werden.'))
    } finally {
      setLoading(false)
    }
  }
  // One action at a time; a call during another is dropped without a message. Failures are shown
  // and not thrown on, so the mark is always cleared at the end.
  const act = async (what: string, failure: string, action: () => Promise<void>) => {
    if (working) return
    setWorking(what)
    setError('')
    try {
      await action()
    } catch (reason) {
      setError(setupErrorMessage(reason, failure))
    }
    setWorking('')
  }

  const opened = useEffectEvent(() => {
    void load()
    // The service tells nobody but the desktop program.
    if (!desktopBridge()?.getYouTubeOAuthStatus) return
    // Only an explicit false makes the sign-in unavailable. A missing value or a failed read
    // leaves the button usable, and the start itself reports what is wrong.
    readYouTubeOAuth(workspaceId).then(
      ({ configured }) => setAvailable(configured !== false),
      () => {},
    )
  })
  useEffect(() => {
    if (open) opened()
  }, [open])

  // Another window may have changed them, or a post have found the sign-in gone.
  useYouTubeNews(workspaceId, open, (next) => next && setKnown(next))

  // Whoever leaves the screen leaves no sign-in behind.
  const runningId = useRef('')
  useEffect(() => {
    runningId.current = running ? flow.id : ''
  }, [running, flow])
  const isGone = useRef(false)
  useEffect(() => {
    // Set back on each run, because React's strict mode runs the cleanup once and then the effect
    // again on the same instance.
    isGone.current = false
    return () => {
      isGone.current = true
      if (runningId.current) cancelYouTubeOAuth(workspaceId, runningId.current).catch(() => {})
    }
  }, [workspaceId])

  // Starts a sign-in and returns as soon as the bridge has answered; polling takes over once the
  // flow is set. The preconditions throw inside the try, so a refusal reaches the user and the
  // guiding host the same way as a failed start.
  const signIn = async () => {
    if (busy || working) return
    const desktop = desktopBridge()
    setWorking('login')
    setError('')
    try {
      if (!isAvailable) throw new Error(UNAVAILABLE)
      if (!desktop?.startYouTubeLogin) {
        throw new Error('Google-Verbindung ist nur in der Radarez-Mac-App verfügbar.')
      }
      const started: YouTubeSignIn = await desktop.startYouTubeLogin({ workspaceId })
      if (!started.id) throw new Error()
      // If the row was left while the start was under way, its cleanup had no id to cancel yet.
      // This cancels the sign-in late instead.
      if (isGone.current) await cancelYouTubeOAuth(workspaceId, started.id).catch(() => {})
      // The status from the reply wins; authorizing only fills in when the reply has none. Setting
      // the flow is what starts the polling.
      setFlow({ status: 'authorizing', ...started })
    } catch (reason) {
      const message = setupErrorMessage(reason, 'Google-Anmeldung konnte nicht gestartet werden.')
      setError(message)
      onGuidedOutcome?.({ status: 'failed', error: message })
    }
    setWorking('')
  }
  // Ends a sign-in that can't go on. Cancelling is only attempted, and its own failure is ignored.
  // The error status stops the polling, hides the choice of channels and brings up the retry
  // button.
  const fail = (id: string, message: string) => {
    cancelYouTubeOAuth(workspaceId, id).catch(() => {})
    setFlow({ id, status: 'error' })
    setError(message)
    onGuidedOutcome?.({ status: 'failed', error: message })
  }
  // Clears the flow first, so the sign-in view goes away before the accounts are read. The outcome
  // is reported even if that read fails, while onChange waits for a successful one.
  const finish = async () => {
    setFlow(null)
    onGuidedOutcome?.({ status: 'connected' })
    // Posts may have waited for this account.
    requestAutopilotCheck()
    if (await load(true)) onChange?.()
  }
  // Connects one channel of the sign-in. The channel id is the busy mark, which lets the choice
  // show its spinner at that channel.
  const confirm = (flowId: string, channelId: string) => {
    const failure = 'YouTube-Kanal konnte nicht verbunden werden.'
    // A refused confirmation is handled inside the action, because it must end the whole sign-in
    // and not just show an error. Returning there skips finish.
    return act(channelId, failure, async () => {
      try {
        await confirmYouTubeChannel(workspaceId, flowId, channelId)
      } catch (reason) {
        // Whatever it was, none of its channels can be chosen any more.
        return fail(flowId, setupErrorMessage(reason, failure))
      }
      await finish()
    })
  }
  // The flow is cleared only after the service has cancelled. If that fails, the sign-in stays
  // visible and can be cancelled again.
  const cancel = () => {
    if (!running) return
    void act('cancel', 'Anmeldung konnte nicht abgebrochen werden.', async () => {
      await cancelYouTubeOAuth(workspaceId, flow.id)
      setFlow(null)
      onGuidedOutcome?.({ status: 'cancelled' })
    })
  }

  const read = useEffectEvent((id: string) => readYouTubeOAuth(workspaceId, id))
  // Takes the first answer that is no longer authorizing. Any status other than the three named
  // ones counts as a failure.
  const goOn = useEffectEvent(async (id: string, next: YouTubeSignIn) => {
    if (next.status === 'choosing-channel') {
      setFlow(next)
      // A single channel is confirmed without asking if the row has no account, a ready one or
      // this very channel. If the row's channel B needs a new sign-in and only A comes back, the
      // choice stays open. With two or more channels the user always picks.
      const [only, ...others] = next.channels ?? []
      // The channel that was to be signed in again isn't exchanged for another one unasked.
      const isExpected = !account || youtubeAccountReady(account) || account.channelId === only?.id
      if (only && others.length === 0 && isExpected) await confirm(id, only.id)
    } else if (next.status === 'connected') await finish()
    else if (next.status === 'cancelled') {
      setFlow(null)
      onGuidedOutcome?.({ status: 'cancelled' })
    } else fail(id, next.error || 'Google-Verbindung konnte nicht hergestellt werden.')
  })
  const lost = useEffectEvent((id: string, reason: unknown) =>
    fail(id, setupErrorMessage(reason, 'Google-Verbindung konnte nicht geprüft werden.')),
  )
  const late = useEffectEvent((id: string) =>
    fail(id, 'Die Anmeldung dauert zu lange. Versuch es noch einmal.'),
  )
  // Only the id of an authorizing sign-in, so a new flow object with the same id doesn't restart
  // the polling or its deadline. In any other state it is undefined and the polling ends.
  const waitingFor = flow?.status === 'authorizing' ? flow.id : undefined
  useEffect(() => {
    if (!waitingFor) return
    const deadline = Date.now() + LONGEST_SIGN_IN_MS
    // Turns false when the sign-in changes or the row goes. An answer that arrives afterwards is
    // ignored and can't revive a cancelled sign-in.
    let isCurrent = true
    endOfWork({
      read: () => read(waitingFor),
      take: ({ status }) => status !== 'authorizing',
      isWaiting: () => isCurrent && Date.now() < deadline,
      everyMs: POLL_MS,
    }).then(
      (next) => {
        if (!isCurrent) return
        // The current sign-in without a result has run past the deadline, as leaving was ruled out
        // just above.
        if (next) void goOn(waitingFor, next)
        else late(waitingFor)
      },
      (reason: unknown) => isCurrent && lost(waitingFor, reason),
    )
    return () => {
      isCurrent = false
    }
  }, [waitingFor])

  const hasReady = accounts.some(youtubeAccountReady)
  // The guidedStart value that was last acted on. A sign-in begins on the change to true and is
  // cancelled on the change to false, not on each run of the effect.
  const wasGuided = useRef(false)
  const guide = useEffectEvent(() => {
    if (guidedStart && !wasGuided.current && !running) void signIn()
    if (!guidedStart && wasGuided.current) cancel()
    wasGuided.current = guidedStart
  })
  useEffect(() => {
    // Ending is let through at once. Beginning waits until the row is open, idle and not loading,
    // and doesn't happen while a channel is ready.
    if (!guidedStart || (open && !busy && !hasReady && !loading)) guide()
  }, [guidedStart, open, busy, hasReady, loading])

  const select = (channelId: string) =>
    act(channelId, 'YouTube-Kanal konnte nicht ausgewählt werden.', async () => {
      // The reply may hold only part of the accounts data. The current list fills a gap, and the
      // channel just picked is written last, so it wins over whatever the reply says.
      const reply = await updateYouTubeAccounts({ action: 'select', channelId }, workspaceId)
      take({ accounts, ...reply, selectedChannelId: channelId })
    })
  // A phone shows the channels; they are kept on the computer.
  const mayChange = mayAsk('youtube-accounts')
  // A brand's only channel is the one it posts to; nobody has to choose it.
  const [first, ...others] = accounts
  // Empty unless there is exactly one channel and it is ready, so a channel that needs a new
  // sign-in isn't chosen automatically.
  const only = first && others.length === 0 && youtubeAccountReady(first) ? first.channelId : ''
  // True when the selected id belongs to no listed channel, for instance when nothing is selected
  // or that channel is gone. Being a boolean, it triggers the effect only when it turns true, so a
  // failed selection isn't repeated on each render.
  const isUnchosen =
    open && !busy && mayChange && only !== '' && !accounts.some(({ channelId }) => channelId === selected)
  const chooseOnly = useEffectEvent(() => void select(only))
  useEffect(() => {
    if (isUnchosen) chooseOnly()
  }, [isUnchosen])

  const isReady = account && youtubeAccountReady(account)
  const isSignedOut = account && youtubeSignedOut(account)
  // Gives false where channels can't be changed, and then no button is drawn. During its own start
  // the button isn't disabled by the busy mark but shows the work instead; a second click ends at
  // the check in signIn.
  const connect = (label: string) =>
    mayChange && (
      <AccountConnectButton
        disabled={(disabled && working !== 'login') || !isAvailable || running}
        working={working === 'login'}
        onClick={signIn}
      >
        {t(label)}
      </AccountConnectButton>
    )
  // Several channels are counted first. The loading text appears only before anything is known, so
  // a later reload doesn't replace what is already shown.
  const sub = () => {
    if (accounts.length > 1) return t('{count} Kanäle verbunden', { count: accounts.length })
    if (loading && !known) return t('Konten werden geladen …')
    return t(mayChange ? 'Noch nicht verbunden' : ELSEWHERE)
  }
  const items: MenuItem[] = account
    ? [
        mayChange &&
          isReady && {
            label: t('Kanal prüfen'),
            // A lost sign-in counts as a result of the check, not as its failure; other errors go
            // to the message of the row.
            onSelect: () =>
              void act('verify', 'YouTube-Konto konnte nicht geprüft werden.', async () => {
                await updateYouTubeAccounts(
                  { action: 'verify', channelId: account.channelId },
                  workspaceId,
                ).catch((reason) => {
                  // Its row asks for a new sign-in then.
                  if (recordOf(reason).code !== 'YOUTUBE_RECONNECT_REQUIRED') throw reason
                })
                // The check's reply isn't used. The accounts are read again after success and
                // after a lost sign-in alike, since the row takes its status from them.
                setKnown(await readYouTubeAccounts({ workspaceId, force: true }))
              }),
          },
        { label: t('Konten neu laden'), disabled: loading, onSelect: () => void load(true) },
        mayChange &&
          accounts.every(youtubeAccountReady) && {
            label: t('Weiteren Kanal hinzufügen'),
            disabled: !isAvailable || running,
            onSelect: signIn,
          },
      ]
    : []
  return (
    <AccountRow
      platform="youtube"
      name="YouTube"
      account={accounts.length === 1 ? account?.title || t('YouTube-Kanal') : undefined}
      sub={sub()}
      status={
        account &&
        (isReady
          ? makeStatus('succeeded', { label: 'Verbunden' })
          : isSignedOut
            ? makeStatus('needs-you', { label: 'Erneut anmelden' })
            : makeStatus('waiting', { label: 'Prüfung ausstehend' }))
      }
      stats={extras.stats}
      action={
        account
          ? !isReady && connect(isSignedOut ? 'Anmelden' : 'Mit Google verbinden')
          : connect('Verbinden')
      }
      menu={
        <AccountMenu
          label={t('Weitere Aktionen für {platform}', { platform: 'YouTube' })}
          items={[
            ...items,
            '-',
            ...(extras.menuItems ?? []),
            '-',
            mayChange &&
              account && { label: t('Kanal entfernen'), danger: true, onSelect: () => setRemoval(account) },
          ]}
          disabled={disabled}
          working={working === 'verify'}
        />
      }
      picker={
        <AccountPicker
          label={t('Konto für {platform}', { platform: 'YouTube' })}
          value={selected}
          disabled={disabled || !mayChange}
          options={accounts.map((option) => ({
            id: option.channelId,
            label: option.title || option.channelId,
            hint: t(youtubeAccountHint(option)),
            needsYou: youtubeSignedOut(option),
          }))}
          onChange={(channelId) => void select(channelId)}
        />
      }
    >
      {extras.children}
      {!mayChange && account && !isReady && <p>{t(ELSEWHERE)}</p>}
      {mayChange && !isReady && !running && isAvailable && (
        <p className="youtube-note">
          {t(
            'Google öffnet sich in deinem Browser. Radarez nutzt seinen Verbindungsdienst für die Anmeldung und speichert die Berechtigung im macOS-Schlüsselbund.',
          )}{' '}
          {t('Deine Kontodaten werden nicht an KI-Dienste gesendet.')}{' '}
          <OutsideLink href={PRODUCT_LINKS.privacy}>{t('Datenschutz')}</OutsideLink>
        </p>
      )}
      {!isAvailable && error !== UNAVAILABLE && <p>{t(UNAVAILABLE)}</p>}
      {running && flow.status === 'authorizing' && (
        <div className="youtube-sign-in" role="status">
          <Spinner />
          <div>
            <strong>{t('Google-Anmeldung geöffnet')}</strong>
            <p>
              {t('Schließe die Anmeldung im Browser ab. Danach kannst du deinen YouTube-Kanal auswählen.')}
            </p>
          </div>
          <Button size="compact" disabled={working !== ''} onClick={cancel}>
            {t('Abbrechen')}
          </Button>
        </div>
      )}
      {running && flow.status === 'choosing-channel' && (
        <ChannelChoice flow={flow} working={working} onPick={confirm} onCancel={cancel} />
      )}
      {error && error !== knownProblem && (
        <div className="youtube-error" role="alert">
          <span className="field-error">
            <Icon icon={CircleAlert} size={14} />
            {t(error)}
          </span>
          {flow?.status === 'error' && (
            <Button
              size="compact"
              onClick={() => {
                // Drops the failed flow together with its message. No sign-in begins here; that
                // takes the connect button.
                setFlow(null)
                setError('')
              }}
            >
              {t('Erneut versuchen')}
            </Button>
          )}
          {/* Many people have a Google account without a channel. YouTube may also have refused for today. */}
          {error === YOUTUBE_SIGN_IN_FAILED && (
            <p className="youtube-note">
              {t(
                'Melde dich mit dem Google-Konto an, zu dem dein YouTube-Kanal gehört. War es schon dieses, versuche es später noch einmal.',
              )}
            </p>
          )}
        </div>
      )}
      {removal && (
        <ChannelRemoval
          account={removal}
          workspaceId={workspaceId}
          onClose={() => setRemoval(null)}
          onRemoved={(next) => {
            setRemoval(null)
            // The reply becomes the whole known state. If it brings no list, the list is empty,
            // unlike after selecting, where the old one is kept: the removed channel must not
            // stay.
            take({ accounts: [], ...next })
          }}
        />
      )}
    </AccountRow>
  )
}

/** One Google account can hold several channels. */
function ChannelChoice({
  flow,
  working,
  onPick,
  onCancel,
}: {
  flow: YouTubeSignIn & { id: string }
  /**
   * Holds the id of the channel being confirmed, or another action's mark. Any value disables all
   * buttons, and only the matching channel gets the spinner.
   */
  working: string
  onPick: (flowId: string, channelId: string) => void
  onCancel: () => void
}): JSX.Element {
  const { t } = useLocale()
  return (
    <div className="youtube-choice">
      <strong>{t('YouTube-Kanal auswählen')}</strong>
      <p>{t('Wähle den Kanal, den Radarez für deine Shorts verwenden soll.')}</p>
      {(flow.channels ?? []).map(({ id, title, thumbnailUrl }) => (
        <button key={id} type="button" disabled={working !== ''} onClick={() => onPick(flow.id, id)}>
          <span className="youtube-choice-picture">
            <Icon icon={Play} />
            {thumbnailUrl && (
              <img
                src={thumbnailUrl}
                alt=""
                onError={(event) => {
                  // A picture that doesn't load is hidden, which leaves the play icon in its
                  // place.
                  event.currentTarget.hidden = true
                }}
              />
            )}
          </span>
          <span>
            {title || t('YouTube-Kanal')}
            <small>{id}</small>
          </span>
          {working === id && <Spinner />}
        </button>
      ))}
      <Button look="plain" size="compact" disabled={working !== ''} onClick={onCancel}>
        {t('Abbrechen')}
      </Button>
    </div>
  )
}

/**
 * Asks before unlinking a channel from the brand. The waiting posts it shows are those with
 * YouTube switched on and exactly this channel id.
 */
function ChannelRemoval({
  account: { channelId, title },
  workspaceId,
  onRemoved,
  onClose,
}: {
  account: YouTubeAccount
  workspaceId: string
  onRemoved: (accounts: Partial<YouTubeAccounts>) => void
  onClose: () => void
}): JSX.Element {
  const { t } = useLocale()
  // The parent is told only after the service has answered, and gets that answer as the new
  // accounts. If the call fails, onRemoved isn't called and the channel stays listed.
  const work = useConfirmedWork(
    async () => onRemoved(await updateYouTubeAccounts({ action: 'unlink', channelId }, workspaceId)),
    'Der YouTube-Kanal konnte nicht entfernt werden.',
  )
  return (
    <ConfirmDialog
      title={t('Kanal entfernen?')}
      summary={t('Kanal aus dieser Marke entfernen')}
      confirmLabel={t('Entfernen')}
      busyLabel={t('Wird entfernt …')}
      onCancel={onClose}
      {...work}
    >
      <strong>{title || channelId}</strong>{' '}
      {t('wird aus dieser Marke entfernt. Deine Videos auf YouTube bleiben erhalten.')}
      <WaitingPosts
        workspaceId={workspaceId}
        channel="youtube"
        isFor={({ youtubeEnabled, youtubeChannelId }) =>
          youtubeEnabled === true && youtubeChannelId === channelId
        }
      />
      <KeptAutomations workspaceId={workspaceId} channel="youtube" />
    </ConfirmDialog>
  )
}
