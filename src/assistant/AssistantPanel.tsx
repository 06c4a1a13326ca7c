import './AssistantPanel.css'
import { ArrowUp, CircleAlert, RefreshCw, Square, X } from 'lucide'
import {
  type JSX,
  useCallback,
  useEffect,
  useEffectEvent,
  useRef,
  useState,
  useSyncExternalStore,
} from 'react'
import { createPortal } from 'react-dom'
import { agentSurface, subscribeAgentSurfaces } from '../clients/agent-surfaces.ts'
import { useLocale } from '../clients/LocaleProvider.tsx'
import { RecoveryButton } from '../features/ai/RecoveryButton.tsx'
import { useAssistantSlot } from '../features/frame/AssistantSlot.tsx'
import { Button } from '../kit/Button.tsx'
import { focusableIn, nextStop, trapTab } from '../kit/floating/focus.ts'
import { prefersReducedMotion, usePhoneLayout } from '../kit/floating/media-queries.ts'
import { useLayer } from '../kit/floating/use-layer.ts'
import { type Presence, usePresence } from '../kit/floating/use-presence.ts'
import { Icon } from '../kit/Icon.tsx'
import { IconButton } from '../kit/IconButton.tsx'
import { useModalOpen } from '../kit/modal-stack.ts'
import { isUnseen } from '../kit/second-press.ts'
import { unlessDoubled } from '../kit/unless-doubled.ts'
import { getFormattingLocale } from '../locales/translate.ts'
import { TURN_MESSAGE_LENGTH } from '../models/assistant/assistant-actions.ts'
import { AskForm } from './AskForm.tsx'
import { type AssistantBrands, assistantChat, offerBrands } from './assistant-chat.ts'
import { ConsentCard } from './ConsentCard.tsx'
import { type ChatMessage, isUnanswered } from './chat-messages.ts'
import type { ChatSession, ChatState } from './chat-session.ts'
import { Mascot } from './Mascot.tsx'
import { promptSuggestions } from './prompt-suggestions.ts'
import { RunSteps } from './RunSteps.tsx'

/** The assistant on every page: a button, and the chat that it opens. Each brand has its own chat. */
export default function AssistantPanel({ workspaces, onSelectWorkspace }: AssistantBrands) {
  const [session] = useState(assistantChat)
  useEffect(() => offerBrands({ workspaces, onSelectWorkspace }), [workspaces, onSelectWorkspace])
  const chat = useSyncExternalStore(session.subscribe, session.getState)
  const [open, setOpen] = useState(false)
  const presence = usePresence(open, 120)
  const toggle = useRef<HTMLButtonElement>(null)
  const slot = useAssistantSlot()
  const hidden = useModalOpen()
  const close = useCallback(() => {
    setOpen(false)
    const { activeElement } = document
    if (activeElement === document.body || activeElement?.closest('.assistant')) toggle.current?.focus()
  }, [])

  return (
    <div className="assistant-dock" hidden={hidden}>
      <Toggle
        chat={chat}
        open={open}
        slot={slot}
        toggle={toggle}
        onClick={() => (open ? close() : setOpen(true))}
      />
      {presence.mounted && (
        <ChatPanel
          session={session}
          chat={chat}
          slot={slot}
          toggle={toggle}
          state={presence.state}
          onClose={close}
        />
      )}
    </div>
  )
}

interface ToggleProps {
  chat: ChatState
  open: boolean
  slot: HTMLElement | undefined
  toggle: React.RefObject<HTMLButtonElement | null>
  onClick: () => void
}

function Toggle({ chat, open, slot, toggle, onClick }: ToggleProps): JSX.Element {
  const { t } = useLocale()
  const isQuietlyBusy = !open && chat.busy !== null
  const isAsking =
    isQuietlyBusy && chat.messages.some((message) => message.role === 'consent' && message.answer === null)
  const button = (
    <button
      ref={toggle}
      type="button"
      className={slot ? 'assistant-toggle' : 'assistant-toggle is-floating'}
      aria-expanded={open}
      aria-label={t(open ? 'Assistent schließen' : 'Assistent öffnen')}
      aria-busy={chat.busy !== null || undefined}
      aria-description={isAsking ? chat.status : undefined}
      title={isQuietlyBusy ? chat.status : undefined}
      data-no-auto-busy=""
      onClick={onClick}
    >
      <Mascot mood={chat.mood} size={slot ? 20 : 52} />
      {slot && isAsking && <span className="assistant-asks">1</span>}
      {slot && <span className="assistant-toggle-name">{t('Assistent')}</span>}
    </button>
  )
  if (slot) return createPortal(button, slot)
  return (
    <div className="assistant-floating">
      {isQuietlyBusy && <span className="assistant-bubble">{chat.status}</span>}
      {button}
    </div>
  )
}

/** The panel stands at the end of the page. Tab reaches it after the button that it lies under. */
function passTab(event: KeyboardEvent, panel: HTMLElement, toggle: HTMLElement): void {
  if (event.key !== 'Tab') return
  const stops = focusableIn(panel)
  const { activeElement } = document
  let next: HTMLElement | undefined
  if (activeElement === toggle && !event.shiftKey) next = stops[0]
  else if (activeElement === stops[0] && event.shiftKey) next = toggle
  else if (activeElement === stops.at(-1) && !event.shiftKey) next = nextStop(toggle)
  if (!next) return
  event.preventDefault()
  next.focus()
}

interface ChatPanelProps {
  session: ChatSession
  chat: ChatState
  slot: HTMLElement | undefined
  toggle: React.RefObject<HTMLButtonElement | null>
  state: Presence['state']
  onClose: () => void
}

function ChatPanel({ session, chat, slot, toggle, state, onClose }: ChatPanelProps): JSX.Element {
  const { t } = useLocale()
  const top = useTopEdge(slot)
  const field = useRef<HTMLTextAreaElement>(null)
  // On phones it lies over a shade: what is behind can't be reached.
  const isModal = usePhoneLayout()
  useLayer(state === 'open', onClose, (event) => {
    if (chat.busy !== null) return
    event.stopPropagation()
    onClose()
  })
  const panel = useRef<HTMLElement>(null)
  const tabbed = useEffectEvent((event: KeyboardEvent) => {
    if (!isModal && panel.current && toggle.current) passTab(event, panel.current, toggle.current)
  })
  useEffect(() => {
    if (state !== 'open') return
    const listener = (event: KeyboardEvent) => tabbed(event)
    window.addEventListener('keydown', listener)
    return () => window.removeEventListener('keydown', listener)
  }, [state])
  const subtitle = chat.status || t('Dein Assistent · stellt alles für dich ein')
  return (
    <>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: a shade closes what lies over it; Escape does the same */}
      {/* biome-ignore lint/a11y/useKeyWithClickEvents: Escape does the same */}
      <div
        className="assistant-scrim"
        onMouseDown={(event) => event.preventDefault()}
        onClick={() => chat.busy === null && onClose()}
      />
      <section
        ref={panel}
        className={slot ? 'assistant' : 'assistant is-floating'}
        data-state={state}
        inert={state === 'closed'}
        style={{ '--assistant-top': `${top}px` } as React.CSSProperties}
        role="dialog"
        aria-modal={isModal || undefined}
        aria-label={t('Assistent')}
        onKeyDown={(event) => isModal && trapTab(event.nativeEvent, event.currentTarget)}
      >
        <header className="assistant-head">
          <Mascot mood={chat.busy ?? chat.mood} size={34} />
          <div>
            <strong>Zavudad</strong>
            <small>{subtitle}</small>
          </div>
          {chat.messages.length > 0 && chat.busy === null && (
            <button type="button" className="assistant-new" onClick={session.clear}>
              {t('Neu')}
            </button>
          )}
          <IconButton icon={X} label={t('Schließen')} onClick={onClose} />
        </header>
        <Messages session={session} chat={chat} onAnswered={() => field.current?.focus()} onLeave={onClose} />
        <Composer session={session} typed={chat.typed} busy={chat.busy !== null} field={field} />
      </section>
    </>
  )
}

interface MessagesProps {
  session: ChatSession
  chat: ChatState
  /** The buttons that were used are gone: whoever goes by keyboard needs a place to go on. */
  onAnswered: () => void
  /** The page that a message leads to would lie behind the chat. */
  onLeave: () => void
}

function Messages({ session, chat, onAnswered, onLeave }: MessagesProps): JSX.Element {
  const { t } = useLocale()
  const list = useRef<HTMLDivElement>(null)
  const { messages, busy } = chat
  // biome-ignore lint/correctness/useExhaustiveDependencies: every change of the chat scrolls to its end
  useEffect(() => {
    const behavior = prefersReducedMotion() ? 'instant' : 'smooth'
    list.current?.scrollTo({ top: list.current.scrollHeight, behavior })
  }, [messages, busy])
  const latest = messages.findLast(({ role }) => role === 'ask' || role === 'user')
  return (
    <div ref={list} className="assistant-messages" aria-live="polite">
      {messages.length === 0 && <Suggestions session={session} onAnswered={onAnswered} />}
      {messages.map((message) => (
        <Message
          key={message.id}
          message={message}
          isLatest={message === latest}
          isBusy={busy !== null}
          session={session}
          onAnswered={onAnswered}
          onLeave={onLeave}
        />
      ))}
      {busy === null && isUnanswered(messages) && (
        <div>
          <Button
            size="compact"
            icon={RefreshCw}
            onClick={() => {
              session.again()
              onAnswered()
            }}
          >
            {t('Erneut versuchen')}
          </Button>
        </div>
      )}
      {busy === 'thinking' && (
        <p className="chat-typing" role="status">
          <span aria-hidden="true">
            <i />
            <i />
            <i />
          </span>
          {chat.status || t('Denke nach …')}
        </p>
      )}
    </div>
  )
}

interface MessageProps extends Omit<MessagesProps, 'chat'> {
  message: ChatMessage
  isLatest: boolean
  /** Nothing else begins until then. */
  isBusy: boolean
}

function Message({ message, isLatest, isBusy, session, onAnswered, onLeave }: MessageProps): JSX.Element {
  switch (message.role) {
    case 'run':
      return <RunSteps message={message} isBusy={isBusy} onRepeat={session.repeatStep} onLeave={onLeave} />
    case 'ask':
      return (
        <AskForm
          message={message}
          isLatest={isLatest}
          isBusy={isBusy}
          onSubmit={(form, values) => {
            session.submitForm(form, values)
            onAnswered()
          }}
        />
      )
    case 'consent':
      return (
        <ConsentCard
          message={message}
          onAnswer={(question, answer) => {
            session.answer(question, answer)
            onAnswered()
          }}
        />
      )
    case 'error':
      return (
        <p className="chat-error">
          <Icon icon={CircleAlert} size={14} />
          <span>
            {message.text} <RecoveryButton recovery={message.recovery} size="compact" onLeave={onLeave} />
          </span>
        </p>
      )
    default:
      return <p className={`chat-${message.role}`}>{message.text}</p>
  }
}

function Suggestions({ session, onAnswered }: Pick<MessagesProps, 'session' | 'onAnswered'>): JSX.Element {
  const { t } = useLocale()
  // Read at any other place, they would stay as they were at first.
  const suggestions = useSyncExternalStore(subscribeAgentSurfaces, () => promptSuggestions().join('\n'))
  return (
    <div className="assistant-start">
      <p>{t('Sag mir, was du brauchst – ich erstelle, plane und stelle es direkt in der App ein.')}</p>
      {suggestions.split('\n').map((text) => (
        <button
          key={text}
          type="button"
          onClick={() => {
            session.say(t(text))
            onAnswered()
          }}
        >
          {t(text)}
        </button>
      ))}
    </div>
  )
}

interface ComposerProps {
  session: ChatSession
  typed: string
  busy: boolean
  field: React.RefObject<HTMLTextAreaElement | null>
}

function Composer({ session, typed, busy, field }: ComposerProps): JSX.Element {
  const { t } = useLocale()
  useEffect(() => {
    const timer = setTimeout(() => field.current?.focus(), 60)
    return () => clearTimeout(timer)
  }, [field])
  const editsSlides = useSyncExternalStore(subscribeAgentSurfaces, hasOpenSlides)
  const send = () => {
    if (session.say(typed)) session.type('')
  }
  const sendOnEnter = (event: React.KeyboardEvent) => {
    if (event.key !== 'Enter' || event.shiftKey) return
    event.preventDefault()
    send()
  }
  const placeholder = editsSlides
    ? 'z. B. „Slide 3 braucht ein anderes Bild“'
    : 'Was soll ich für dich erledigen?'
  return (
    <div className="assistant-composer">
      {typed.trim().length > TURN_MESSAGE_LENGTH && (
        <small role="status">
          {t('Der Assistent liest nur die ersten {n} Zeichen.', {
            n: TURN_MESSAGE_LENGTH.toLocaleString(getFormattingLocale()),
          })}
        </small>
      )}
      <textarea
        ref={field}
        rows={1}
        value={typed}
        placeholder={t(placeholder)}
        aria-label={t(placeholder)}
        onChange={({ target }) => session.type(target.value)}
        onKeyDown={sendOnEnter}
      />
      {busy ? (
        <IconButton
          key="stop"
          className="assistant-stop"
          icon={Square}
          iconSize={12}
          label={t('Stoppen')}
          edge
          onClick={unlessDoubled(() => {
            session.stop()
            field.current?.focus()
          })}
        />
      ) : (
        <IconButton
          key="send"
          icon={ArrowUp}
          label={t('Senden')}
          data-no-auto-busy=""
          disabled={!typed.trim()}
          onClick={() => isUnseen() || send()}
        />
      )}
    </div>
  )
}

function hasOpenSlides(): boolean {
  return Boolean(agentSurface('editor') && agentSurface('app')?.snapshot().draft)
}

/** Below its button, wherever that moves. */
function useTopEdge(slot: HTMLElement | undefined): number {
  const [top, setTop] = useState(() => topEdge(slot))
  useEffect(() => {
    let frame = 0
    const measure = () => {
      frame ||= requestAnimationFrame(() => {
        frame = 0
        setTop(topEdge(slot))
      })
    }
    measure()
    window.addEventListener('resize', measure)
    window.addEventListener('scroll', measure, { capture: true, passive: true })
    return () => {
      cancelAnimationFrame(frame)
      window.removeEventListener('resize', measure)
      window.removeEventListener('scroll', measure, { capture: true })
    }
  }, [slot])
  return top
}

const topEdge = (slot: HTMLElement | undefined) =>
  slot ? Math.max(8, slot.getBoundingClientRect().bottom + 8) : 56
