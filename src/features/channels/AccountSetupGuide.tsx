/*
 * Walks the user through making a TikTok account and signing it in, then hands over to the warm-up
 * plan. One `step` value decides what is shown; entering a step opens the page it needs, and while
 * the mail and login steps are shown, polling asks the desktop program whether the user has
 * finished. The profile is made on first entering the login step, and its id is what the sign-in
 * page, the account check and the warm-up all depend on. Actions share one busy name and one error
 * text, so the panel shows a single state at a time.
 */
import './AccountSetupGuide.css'
import { SquareArrowOutUpRight, X } from 'lucide'
import { type JSX, type ReactNode, useEffect, useEffectEvent, useRef, useState } from 'react'
import { createPortal } from 'react-dom'
import { desktopBridge } from '../../clients/desktop-bridge.ts'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { Button } from '../../kit/Button.tsx'
import { FieldError } from '../../kit/FieldError.tsx'
import { focusQuietly } from '../../kit/floating/focus.ts'
import { useLayer } from '../../kit/floating/use-layer.ts'
import { IconButton } from '../../kit/IconButton.tsx'
import { Spinner } from '../../kit/Spinner.tsx'
import type { AccountCheck } from '../../models/bridge/account-types.ts'
import { connectedHandle, setupErrorMessage } from './account-setup.ts'
import { beginAccount } from './begin-account.ts'
import { useGuidePlace } from './guide-place.ts'
import { WarmupPlanPanel } from './WarmupPlanPanel.tsx'

type Step = 'email' | 'tiktok' | 'login' | 'done' | 'warmup'

/**
 * Registering and signing in both count as step 2, as they concern the same account. The warm-up
 * has no number, which hides the counter and the progress bar.
 */
const STEP_NUMBERS: Partial<Record<Step, number>> = { email: 1, tiktok: 2, login: 2, done: 3 }
const STEP_COUNT = 3
/**
 * The mail and account pauses run from one answer to the next question; the page pause is a fixed
 * interval.
 */
const MAIL_POLL_MS = 1500
const ACCOUNT_POLL_MS = 4000
const PAGE_POLL_MS = 2000

/** Whether a page of the desktop program stands beside the guide. */
function usePageVisible(): boolean {
  const [visible, setVisible] = useState(false)
  useEffect(() => {
    const desktop = desktopBridge()
    // Outside the desktop program the answer stays false.
    if (!desktop?.getState) return
    let current = true
    // A failed question is swallowed and leaves the last known value standing.
    const look = () =>
      void desktop.getState?.().then(
        (state) => current && setVisible(state.browserVisible),
        () => {},
      )
    look()
    // The change event, where the bridge offers one, brings news at once; the interval covers
    // bridges without it.
    const timer = setInterval(look, PAGE_POLL_MS)
    const stop = desktop.onBrowserStateChanged?.(look)
    return () => {
      current = false
      clearInterval(timer)
      stop?.()
    }
  }, [])
  return visible
}

/** Asks again and again, one question at a time, until the answer is used. */
function useWatch(active: boolean, pauseMs: number, ask: () => Promise<boolean>): void {
  // Lets the timer call the newest `ask` with current state, without restarting the wait on each
  // render.
  const question = useEffectEvent(ask)
  useEffect(() => {
    if (!active) return
    let timer: ReturnType<typeof setTimeout>
    let current = true
    // The next wait begins only after the answer, so slow answers never overlap. The first
    // question comes after one pause, not at once.
    const next = () => {
      timer = setTimeout(async () => {
        // A rejected question counts as "not yet", so one failure doesn't end the watch.
        const done = await question().catch(() => false)
        // Clearing the timer can't stop a question already under way; `current` keeps its late
        // answer from starting another round.
        if (current && !done) next()
      }, pauseMs)
    }
    next()
    return () => {
      current = false
      clearTimeout(timer)
    }
  }, [active, pauseMs])
}

interface AccountSetupGuideProps {
  mode: 'create' | 'warmup'
  /** The account to warm up. */
  profileId?: string
  workspaceId: string
  onClose: () => void
  /**
   * May be called after the guide has closed, since the profile exists all the same.
   */
  onProfileCreated: () => void
  onConnected: (profileId: string, check: AccountCheck) => void
  onWarmupChanged: () => void
}

/** Leads through a new TikTok account. The user fills in every page; the guide only opens them and watches. */
export function AccountSetupGuide({
  mode,
  profileId: givenProfileId = '',
  workspaceId,
  onClose,
  onProfileCreated,
  onConnected,
  onWarmupChanged,
}: AccountSetupGuideProps): JSX.Element {
  const { t } = useLocale()
  const desktop = desktopBridge()
  const [step, setStep] = useState<Step>(mode === 'warmup' ? 'warmup' : 'email')
  // Empty in create mode until the login step has made a profile.
  const [profileId, setProfileId] = useState(givenProfileId)
  const [handle, setHandle] = useState('')
  const [error, setError] = useState('')
  // The name of the action under way, or empty. Each button compares it with its own name to
  // choose between showing progress and being disabled.
  const [busy, setBusy] = useState('')
  // A ref, so that it holds at once and across steps: going back and forward again while the
  // profile is being made must not make a second one.
  const creating = useRef(false)
  const isClosed = useRef(false)
  useEffect(() => {
    // Set again on mount because React's Strict Mode runs the cleanup once in development and then
    // mounts anew with the same ref.
    isClosed.current = false
    return () => {
      isClosed.current = true
    }
  }, [])
  const pageVisible = usePageVisible()
  useGuidePlace()
  useLayer(true, onClose)
  const panel = useRef<HTMLElement>(null)
  // Has to stand above the effect that focuses the panel. Effects run in order, and below it the
  // panel itself would be remembered instead of the element to return to.
  useEffect(() => {
    const focusedBefore = document.activeElement
    return () => focusQuietly(focusedBefore)
  }, [])
  // The button that led to a step goes with the step before.
  // biome-ignore lint/correctness/useExhaustiveDependencies: each step is read from its start
  useEffect(() => focusQuietly(panel.current), [step])

  // Never rejects. A failure becomes the error text and the result is undefined, as it also is
  // when the bridge lacks the method, so callers that need the answer must check for it.
  async function run<Answer>(
    what: string,
    action: () => Promise<Answer> | undefined,
  ): Promise<Answer | undefined> {
    setBusy(what)
    setError('')
    try {
      return await action()
    } catch (reason) {
      setError(setupErrorMessage(reason, 'Das hat nicht geklappt. Versuche es noch einmal.'))
    } finally {
      setBusy('')
    }
  }
  const showMail = (page: 'signup' | 'inbox') => run(page, () => desktop?.openProtonMail?.({ page }))
  // The id can be passed in because right after `setProfileId` this closure still holds the old,
  // empty one.
  const showTikTok = (id = profileId) =>
    run('tiktok', () => desktop?.openTikTokSignup?.({ profileId: id, workspaceId, resume: true }))

  const entered = useEffectEvent(async (current: Step) => {
    if (current === 'email') await showMail('signup')
    if (current !== 'login' || creating.current) return
    // Coming back to this step with a profile only shows its page again.
    if (profileId) return void showTikTok()
    creating.current = true
    const profile = await run('tiktok', () => beginAccount('tiktok', workspaceId))
    // Released after a failure as well, so entering the step again makes a new attempt.
    creating.current = false
    if (!profile) return
    // Told before the closed check: the owner has to learn of the profile even if nobody is
    // looking at the guide. Opening a page after closing, however, would come unasked.
    onProfileCreated()
    if (isClosed.current) return
    setProfileId(profile.id)
    await showTikTok(profile.id)
  })
  // Depends on the step alone. The effect event reads all other values fresh, so a new `profileId`
  // doesn't open the page a second time.
  useEffect(() => void entered(step), [step])

  useWatch(step === 'email', MAIL_POLL_MS, async () => {
    const state = await desktop?.getProtonMailState?.()
    if (state?.inbox) setStep('tiktok')
    return state?.inbox === true
  })
  // Waits for the profile id, since there is no account to ask about before that.
  useWatch(step === 'login' && profileId !== '', ACCOUNT_POLL_MS, async () => {
    const check = await desktop?.inspectAccountProfile?.({ profileId, workspaceId })
    const signedIn = connectedHandle(check)
    if (!check || !signedIn) return false
    setHandle(signedIn)
    setStep('done')
    // Returning true right after this ends the watch, so one sign-in is reported once.
    onConnected(profileId, check)
    return true
  })

  // Also fills the progress bar: at 2, the marks with index 0 and 1 count as done.
  const number = STEP_NUMBERS[step]
  const button = (label: string, onClick: () => void, what = '', disabled = false) => (
    <Button disabled={(busy !== '' && busy !== what) || disabled} busy={busy === what} onClick={onClick}>
      {t(label)}
    </Button>
  )
  // For buttons that change the step. They are locked during any action, so that its result
  // doesn't arrive under another step.
  const plain = (label: string, onClick: () => void) => (
    <Button look="plain" disabled={busy !== ''} onClick={onClick}>
      {t(label)}
    </Button>
  )

  // Functions, so only the current step's content is built. The `Record` type makes the compiler
  // ask for an entry when a step is added.
  const content: Record<Step, () => ReactNode> = {
    email: () => (
      <GuideStep
        title="E-Mail-Adresse erstellen"
        text="Nutze ein neues Konto, nicht dein privates. Du erstellst die Adresse selbst, links in diesem Fenster."
        steps={[
          'Wähle einen Benutzernamen für die neue Adresse.',
          'Lege ein Passwort fest und speichere es in deinem Passwort-Manager.',
          'Löse die Bestätigung selbst, wenn Proton danach fragt.',
        ]}
        waiting="Sobald dein Postfach offen ist, geht es automatisch weiter."
      >
        {!pageVisible && button('Proton-Seite zeigen', () => void showMail('signup'), 'signup')}
        {plain('Ich habe schon eine E-Mail', () => setStep('tiktok'))}
      </GuideStep>
    ),
    // Not watched: registration happens outside the program, so the user's own click leads on.
    tiktok: () => (
      <GuideStep
        title="Bei TikTok registrieren"
        text="TikTok erlaubt neue Konten nicht in eingebetteten Fenstern. Registriere dich deshalb in deinem Browser oder in der TikTok-App auf dem Handy, mit deiner neuen E-Mail-Adresse."
        steps={[
          'Öffne die Registrierung im Browser oder in der TikTok-App.',
          'Wähle „Mit E-Mail registrieren“ und trage die Adresse aus Schritt 1 ein.',
          'Lege ein Passwort fest und speichere es in deinem Passwort-Manager.',
          'Hol den 6-stelligen Code aus deinem Postfach und gib ihn bei TikTok ein.',
        ]}
        note="Sicherheitsprüfungen löst du selbst. Radarez liest keine Passwörter und füllt nichts für dich aus."
      >
        {desktop?.openTikTokSignupExternal && (
          <Button
            look="primary"
            icon={SquareArrowOutUpRight}
            disabled={busy !== '' && busy !== 'browser'}
            busy={busy === 'browser'}
            onClick={() => run('browser', () => desktop.openTikTokSignupExternal?.())}
          >
            {t('Im Browser registrieren')}
          </Button>
        )}
        {button('Proton-Postfach öffnen', () => void showMail('inbox'), 'inbox')}
        {plain('Ich habe mein Konto erstellt', () => setStep('login'))}
      </GuideStep>
    ),
    // The button for the TikTok page stays disabled until the profile exists, because the call
    // needs its id.
    login: () => (
      <GuideStep
        title="In Radarez anmelden"
        text="Dieses Konto bekommt eine eigene Anmeldung in Radarez. Melde dich links mit deinem neuen TikTok-Konto an."
        steps={[
          'Am einfachsten: „QR-Code verwenden“ wählen und den Code mit der TikTok-App scannen (Profil › Scannen).',
          'Oder mit E-Mail und Passwort anmelden.',
        ]}
        waiting="Sobald du angemeldet bist, wird das Konto automatisch verbunden."
      >
        {button('TikTok zeigen', () => void showTikTok(), 'tiktok', !profileId)}
        {button('Proton-Postfach öffnen', () => void showMail('inbox'), 'inbox')}
        {plain('Zurück', () => setStep('tiktok'))}
      </GuideStep>
    ),
    // The handle is put into the text here because `GuideStep` translates without values.
    done: () => (
      <GuideStep
        title="Konto verbunden"
        text={t('@{handle} ist jetzt in Radarez angemeldet.', { handle })}
        note="Ein neues Konto sollte sich ein paar Tage normal verhalten, bevor du postest. Der geführte Plan zeigt dir, was du jeden Tag selbst tun kannst."
      >
        <Button look="primary" onClick={() => setStep('warmup')}>
          {t('Aufwärmen starten')}
        </Button>
        <Button look="plain" onClick={onClose}>
          {t('Später')}
        </Button>
      </GuideStep>
    ),
    // Stays empty without the desktop program or without an account.
    warmup: () =>
      desktop &&
      profileId && (
        <WarmupPlanPanel
          desktop={desktop}
          profileId={profileId}
          workspaceId={workspaceId}
          onChanged={onWarmupChanged}
        />
      ),
  }

  const title = t(step === 'warmup' ? 'Konto aufwärmen' : 'Neues TikTok-Konto')
  return createPortal(
    <aside
      ref={panel}
      className="account-guide"
      tabIndex={-1}
      aria-label={title}
      data-modal-exempt=""
      data-page-visible={pageVisible || undefined}
    >
      <header className="account-guide-head">
        <div>
          <h2>{title}</h2>
          {number && <small>{t('Schritt {step} von {count}', { step: number, count: STEP_COUNT })}</small>}
        </div>
        <IconButton icon={X} label={t('Schließen')} onClick={onClose} />
      </header>
      {number && (
        <div className="account-guide-progress" aria-hidden="true">
          {Array.from({ length: STEP_COUNT }, (_, index) => (
            <i key={index} data-done={index < number || undefined} />
          ))}
        </div>
      )}
      {content[step]()}
      {error && <FieldError className="account-guide-error">{t(error)}</FieldError>}
    </aside>,
    document.body,
  )
}

/**
 * Takes untranslated texts and translates them itself. The lines of `steps` serve as React keys
 * and so must differ from one another.
 */
function GuideStep({
  title,
  text,
  steps = [],
  waiting,
  note,
  children,
}: {
  title: string
  text: string
  steps?: readonly string[]
  waiting?: string
  note?: string
  children: ReactNode
}): JSX.Element {
  const { t } = useLocale()
  return (
    <>
      <div className="account-guide-body">
        <h3>{t(title)}</h3>
        <p>{t(text)}</p>
        {steps.length > 0 && (
          <ol className="numbered-steps">
            {steps.map((line) => (
              <li key={line}>{t(line)}</li>
            ))}
          </ol>
        )}
        {waiting && (
          <p className="account-guide-wait" role="status">
            <Spinner />
            {t(waiting)}
          </p>
        )}
        <div className="account-guide-actions">{children}</div>
      </div>
      {note && <p className="account-guide-foot">{t(note)}</p>}
    </>
  )
}
