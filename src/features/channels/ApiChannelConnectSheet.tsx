/*
 * Connects a channel in one of two ways: with the user's own app through a sign-in in the browser,
 * or with a Bluesky handle and app password in a single request. `phase` moves from form through
 * waiting to done, or straight to done for Bluesky, and falls back to the form on failure.
 * `flowId` holds the sign-in being waited for; changing it is how cancelling and unmounting end
 * the wait. Once connected, the owner is told through `onConnected` and supplies the new `info`,
 * from which account, scopes and Pinterest board are shown.
 */
import './ApiChannelConnectSheet.css'
import { Check, Copy, X } from 'lucide'
import { type FormEvent, type JSX, useCallback, useEffect, useId, useRef, useState } from 'react'
import {
  type ApiChannel,
  type ApiChannelConnection,
  apiChannelFlow,
  beginApiChannelOAuth,
  cancelApiChannelFlow,
  choosePinterestBoard,
  connectBluesky,
  type PinterestBoard,
  readPinterestBoards,
} from '../../clients/api-channels-client.ts'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { Button } from '../../kit/Button.tsx'
import { copyText } from '../../kit/copy-text.ts'
import { FieldError } from '../../kit/FieldError.tsx'
import { Icon } from '../../kit/Icon.tsx'
import { Modal } from '../../kit/Modal.tsx'
import { Select } from '../../kit/Select.tsx'
import { Spinner } from '../../kit/Spinner.tsx'
import { TextField } from '../../kit/TextField.tsx'
import { LinkButton, OutsideLink } from '../../kit/TextLink.tsx'
import { messageOf } from '../../models/core/app-error.ts'
import { API_CHANNELS, SCOPE_LABELS } from './api-channel-texts.ts'
import { waitForSignIn } from './wait-for-sign-in.ts'

const FAILED =
  'Die Anmeldung hat nicht geklappt. Prüfe Client-ID, Secret und Redirect-URL und versuche es erneut.'
const SCOPES_MISSING = 'Es fehlen Berechtigungen. Erlaube beim Anmelden alle angefragten Rechte.'
/**
 * Signing in again doesn't help here: the app itself has to be given the permission first.
 */
const APP_LACKS_SCOPE =
  'Deiner App fehlt eine Berechtigung. Gib sie ihr wie in den Schritten oben und versuche es erneut.'

interface ApiChannelConnectSheetProps {
  channel: ApiChannel
  info: ApiChannelConnection
  open: boolean
  onClose: () => void
  /** Something about the connection has changed. */
  onConnected: () => void
}

/** Connects a channel with the user's own login or app. While closed it still waits for a sign-in it began. */
export function ApiChannelConnectSheet({
  channel,
  info,
  open,
  onClose,
  onConnected,
}: ApiChannelConnectSheetProps): JSX.Element | null {
  const { t } = useLocale()
  // Ties the submit button in the modal's actions to the form, which it stands outside of.
  const form = useId()
  const texts = API_CHANNELS[channel]
  // `keys` names the two fields of an app's credentials. A channel without them takes a handle and
  // an app password, and the rest of the sheet tells the two ways apart by the same test.
  const [idField, secretField] = texts.keys ?? ['Handle', 'App-Passwort']
  const [account, setAccount] = useState('')
  const [secret, setSecret] = useState('')
  const [phase, setPhase] = useState<'form' | 'waiting' | 'done'>('form')
  const [busy, setBusy] = useState(false)
  const [error, setError] = useState('')
  const [missing, setMissing] = useState<readonly string[]>([])
  // Empty while no sign-in is awaited. A ref, because running async code must see a change at once
  // and not the value from its own render.
  const flowId = useRef('')

  const [wasOpen, setWasOpen] = useState(false)
  // Adjusts state while rendering, so the sheet never shows a frame with the old contents. Setting
  // `wasOpen` first is what keeps this from looping.
  if (open !== wasOpen) {
    setWasOpen(open)
    // On opening and on closing alike, so no secret outlasts the sheet's visit.
    setSecret('')
    // Whoever signs in again does so with the same account.
    if (open && !texts.keys && !account) setAccount(info.handle ?? '')
    // A sign-in still under way keeps its phase, so reopening the sheet shows it waiting.
    if (open && phase !== 'waiting') {
      setError('')
      setMissing([])
      setPhase(info.status === 'connected' ? 'done' : 'form')
    }
  }
  const endFlow = useCallback(() => {
    const id = flowId.current
    // Emptied before the request, so the waiting code stops at once and a second call finds
    // nothing to cancel.
    flowId.current = ''
    if (id) cancelApiChannelFlow(id).catch(() => {})
  }, [])
  // `endFlow` keeps its identity between renders, so this cleanup belongs to unmounting; a mere
  // closing of the sheet doesn't cancel the sign-in.
  useEffect(() => endFlow, [endFlow])

  const showConnected = () => {
    // From now on the app is stored, and empty fields mean that one.
    setAccount('')
    setPhase('done')
    onConnected()
  }
  const cancel = async () => {
    const id = flowId.current
    // Emptied before the await: `signIn` then returns silently and doesn't report the user's own
    // cancelling as an error.
    flowId.current = ''
    setPhase('form')
    // A failed request counts as no answer. If another sign-in has begun in the meantime, `flowId`
    // is filled again and the late answer is dropped.
    const ended = await cancelApiChannelFlow(id).catch(() => null)
    // A moment too late: its person has to see whom it connected.
    if (ended?.status === 'connected' && !flowId.current) showConnected()
  }
  const signIn = async () => {
    // A refusal rejects and is shown by `submit`; the secret is still in its field then, ready for
    // another try.
    const begun = await beginApiChannelOAuth({
      channel,
      clientId: account.trim(),
      clientSecret: secret.trim(),
    })
    setSecret('')
    setPhase('waiting')
    // `submit` would clear this only after the whole wait. From here the waiting phase locks the
    // form, and after cancelling it must be usable straight away.
    setBusy(false)
    flowId.current = begun.id
    window.open(begun.authorizationUrl, '_blank', 'noopener,noreferrer')
    // Compares with this sign-in's own id, not just with empty: after cancelling and starting
    // anew, the older wait must end although `flowId` is filled.
    const isWaiting = () => flowId.current === begun.id
    const flow = await waitForSignIn(() => apiChannelFlow(begun.id), isWaiting)
    // Whoever ended the wait has already put the sheet in order, or it is gone.
    if (!isWaiting()) return
    // The flow is over, so a later unmount must not cancel it.
    flowId.current = ''
    if (flow?.status === 'connected') return showConnected()
    setPhase('form')
    if (flow?.missingScopes) {
      setMissing(flow.missingScopes)
      // Of an app that was never given them, nobody is asked for them.
      setError(flow.error === 'app-scopes' ? APP_LACKS_SCOPE : SCOPES_MISSING)
    } else setError(flow?.status === 'cancelled' ? 'Anmeldung abgebrochen.' : FAILED)
  }
  const submit = async (event: FormEvent) => {
    event.preventDefault()
    // `isComplete` is declared further down, but it has its value by the time the rendered form
    // can call this.
    if (busy || phase === 'waiting' || !isComplete) return
    setBusy(true)
    setError('')
    setMissing([])
    try {
      if (texts.keys) await signIn()
      else {
        // No waiting phase: when this resolves, the account is connected.
        await connectBluesky({ identifier: account, appPassword: secret })
        setSecret('')
        setPhase('done')
        onConnected()
      }
    } catch (reason) {
      setError(messageOf(reason))
      // Failures of both ways end here, with the form open again under the message.
      setPhase('form')
    }
    setBusy(false)
  }

  // Below all hooks, so a closed sheet keeps its state and a running sign-in goes on.
  if (!open) return null
  const name = info.label || texts.name
  // The hint to the client id shows that an app is stored.
  const hasStoredApp = Boolean(texts.keys && info.clientIdHint)
  // With a stored app, two empty fields are enough and mean that one. Without it, both need more
  // than spaces.
  const isComplete = hasStoredApp || (account.trim() !== '' && secret.trim() !== '')
  const needed = info.scopesNeeded ?? []
  const isDone = phase === 'done'
  return (
    <Modal
      title={t('{v0} verbinden', { v0: name })}
      subtitle={t(
        texts.keys
          ? 'Du nutzt deine eigene App. Radarez bekommt keine Schlüssel von uns mit.'
          : 'Du verbindest dein eigenes Konto mit einem App-Passwort.',
      )}
      onClose={onClose}
      initialFocus="input"
      actions={
        isDone ? (
          <Button look="primary" onClick={onClose}>
            {t('Fertig')}
          </Button>
        ) : (
          <Button
            look="primary"
            type="submit"
            form={form}
            busy={busy || phase === 'waiting'}
            disabled={!isComplete}
          >
            {t(phase === 'waiting' ? 'Warte auf die Anmeldung …' : 'Verbinden')}
          </Button>
        )
      }
    >
      <div className="channel-sheet">
        {isDone ? (
          <>
            <p className="channel-sheet-done">
              <Icon icon={Check} />
              {t('Verbunden als {v0}', { v0: accountName(channel, info) || name })}
              <LinkButton onClick={() => setPhase('form')}>{t('Neu verbinden')}</LinkButton>
            </p>
            {/* These platforms take whoever is signed in there, and let nobody choose. */}
            {texts.keys && (
              <p className="field-hint">
                {t('Das falsche Konto? Melde dich im Browser bei {v0} ab, bevor du neu verbindest.', {
                  v0: name,
                })}
              </p>
            )}
          </>
        ) : (
          <>
            <ol className="numbered-steps">
              {texts.steps.map((step, index) => (
                <li key={step}>
                  {t(step)}{' '}
                  {index === 0 && info.developerPortal && (
                    <OutsideLink href={info.developerPortal}>{t(texts.portal)}</OutsideLink>
                  )}
                  {texts.keys && step.includes('Redirect') && info.redirectUri && (
                    <CopiedAddress address={info.redirectUri} />
                  )}
                </li>
              ))}
            </ol>
            <form id={form} className="channel-sheet-fields" onSubmit={submit}>
              <TextField
                label={t(idField)}
                value={account}
                autoComplete={texts.keys ? 'off' : 'username'}
                spellCheck={false}
                placeholder={
                  hasStoredApp
                    ? t('Gespeichert ({v0})', { v0: info.clientIdHint ?? '' })
                    : texts.keys
                      ? undefined
                      : 'name.bsky.social'
                }
                onChange={setAccount}
              />
              <TextField
                label={t(secretField)}
                type="password"
                autoComplete="off"
                value={secret}
                placeholder={texts.keys ? undefined : 'xxxx-xxxx-xxxx-xxxx'}
                onChange={setSecret}
              />
              {hasStoredApp && (
                <p className="field-hint">{t('Leer lassen, um die gespeicherte App erneut zu nutzen.')}</p>
              )}
            </form>
          </>
        )}
        {phase === 'waiting' && (
          <p className="channel-sheet-wait" role="status">
            <Spinner />
            {t('Melde dich im Browser an und erlaube den Zugriff. Danach geht es hier automatisch weiter.')}
            <Button size="compact" onClick={() => void cancel()}>
              {t('Abbrechen')}
            </Button>
          </p>
        )}
        {(missing.length > 0 || (isDone && needed.length > 0)) && (
          <section>
            <h3>{t('Berechtigungen geprüft')}</h3>
            <ApiChannelScopes needed={needed} granted={info.scopes ?? []} missing={missing} />
          </section>
        )}
        {isDone && channel === 'pinterest' && <BoardChoice info={info} onChosen={onConnected} />}
        {error && <FieldError>{t(error)}</FieldError>}
        <p className="field-hint">{t(texts.note)}</p>
      </div>
    </Modal>
  )
}

/** As the platform shows it. */
export function accountName(channel: ApiChannel, { handle, displayName }: ApiChannelConnection): string {
  // Can be empty; the sheet then shows the channel's name instead.
  if (!handle) return displayName ?? ''
  return channel === 'bluesky' ? `@${handle}` : handle
}

function CopiedAddress({ address }: { address: string }): JSX.Element {
  const { t } = useLocale()
  const [copied, setCopied] = useState(false)
  useEffect(() => {
    if (!copied) return
    // Shows the confirmation for 1.6 seconds. The cleanup keeps the timer from outliving the
    // component.
    const timer = setTimeout(() => setCopied(false), 1600)
    return () => clearTimeout(timer)
  }, [copied])
  // Confirms only what `copyText` reports as done; a false result leaves the button as it was.
  const copy = async () => setCopied(await copyText(address))
  return (
    <span className="copied-address">
      <code>{address}</code>
      <Button icon={copied ? Check : Copy} onClick={() => void copy()}>
        {t(copied ? 'Kopiert' : 'Kopieren')}
      </Button>
    </span>
  )
}

function ApiChannelScopes({
  needed,
  granted,
  missing,
}: Record<'needed' | 'granted' | 'missing', readonly string[]>): JSX.Element {
  const { t } = useLocale()
  // After a sign-in that lacked scopes, its own list decides, since `granted` comes from the
  // connection's info. With needed [a, b] and missing [b], a gets the check and b the cross,
  // whatever `granted` holds.
  const isGranted = (scope: string) =>
    missing.length > 0 ? !missing.includes(scope) : granted.includes(scope)
  return (
    <ul className="scope-list" aria-label={t('Berechtigungen')}>
      {needed.map((scope) => (
        <li key={scope} data-granted={isGranted(scope)}>
          <Icon icon={isGranted(scope) ? Check : X} size={14} />
          <span className="visually-hidden">{t(isGranted(scope) ? 'Erlaubt' : 'Fehlt')}</span>
          <code>{scope}</code>
          {t(SCOPE_LABELS[scope] ?? scope)}
        </li>
      ))}
    </ul>
  )
}

function BoardChoice({ info, onChosen }: { info: ApiChannelConnection; onChosen: () => void }): JSX.Element {
  const { t } = useLocale()
  // Undefined means still loading and disables the field. An empty list means none were found or
  // reading failed, and offers another try.
  const [boards, setBoards] = useState<readonly PinterestBoard[]>()
  /** Until somebody picks one here, the stored one, which may arrive a moment after the connection. */
  const [picked, setPicked] = useState<string | null>(null)
  const chosen = picked ?? info.boardId ?? ''
  const [error, setError] = useState('')
  // Counting up runs the loading effect again.
  const [tries, setTries] = useState(0)
  // biome-ignore lint/correctness/useExhaustiveDependencies: each try reads them anew
  useEffect(() => {
    // Turns false on a new try or on unmount, so an older answer can't overwrite a newer one.
    let current = true
    setBoards(undefined)
    setError('')
    readPinterestBoards()
      .then(({ boards: known = [] }) => {
        if (!current) return
        setBoards(known)
        if (known.length === 0) setError('Auf Pinterest gibt es noch kein Board. Lege dort eines an.')
      })
      .catch((reason: unknown) => {
        if (!current) return
        setBoards([])
        setError(messageOf(reason))
      })
    return () => {
      current = false
    }
  }, [tries])
  const choose = async (id: string) => {
    const board = boards?.find((known) => known.id === id)
    // The placeholder's empty value matches no board, so choosing it sends nothing.
    if (!board) return
    // Shown before the server has agreed. If it refuses, going back to null brings the stored
    // board into view again.
    setPicked(id)
    setError('')
    try {
      await choosePinterestBoard(board)
      // Only after the choice is stored, so that an owner who reads the connection again finds the
      // new board.
      onChosen()
    } catch (reason) {
      setPicked(null)
      setError(messageOf(reason))
    }
  }
  // The link for another try appears only with an empty list. When storing a choice fails, the
  // boards are still there and picking again is enough.
  return (
    <Select
      label={t('Board für neue Pins')}
      value={chosen}
      disabled={!boards}
      error={
        error && (
          <>
            {t(error)}{' '}
            {boards?.length === 0 && (
              <LinkButton onClick={() => setTries(tries + 1)}>{t('Erneut versuchen')}</LinkButton>
            )}
          </>
        )
      }
      options={[
        { value: '', label: t(boards ? 'Board auswählen' : 'Boards werden geladen …') },
        ...(boards ?? []).map(({ id, name }) => ({ value: id, label: name })),
      ]}
      onChange={(id) => void choose(id)}
    />
  )
}
