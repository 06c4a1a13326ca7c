import './Modal.css'
import { X } from 'lucide'
import {
  type JSX,
  type MouseEvent,
  type ReactNode,
  type RefObject,
  useEffectEvent,
  useId,
  useLayoutEffect,
  useRef,
  useState,
} from 'react'
import { createPortal, flushSync } from 'react-dom'
import { useLocale } from '../clients/LocaleProvider.tsx'
import { Button } from './Button.tsx'
import { canTakeFocus, type FocusTarget, focusInitial, focusQuietly, trapTab } from './floating/focus.ts'
import { IconButton } from './IconButton.tsx'
import { captureGhost } from './modal-ghost.ts'
import { enterModalStack, isTopModal, noteDirtyDialog } from './modal-stack.ts'
import { isUnseen } from './second-press.ts'
import { pressCount } from './stray-presses.ts'
import { noticeButtons, ToastAnnouncer } from './toasts.tsx'
import { useUnseen } from './use-unseen.ts'

/** These use Escape themselves. */
const usesEscape =
  'option, [data-modal-escape="stop"], [role="listbox"], [role="menu"], [aria-expanded="true"]'

export interface ModalProps {
  /** Texts come translated, except `dirtyMessage`. */
  title: ReactNode
  /** For assistive technology only, in place of a subtitle. */
  summary?: ReactNode
  subtitle?: ReactNode
  /** Stands between the title and the cross. */
  head?: ReactNode
  /** Asks to be closed: the caller stops rendering the dialog. */
  onClose: () => void
  children: ReactNode
  /** Buttons at the lower right, the main one last. A `modal-note` among them stands at the left. */
  actions?: ReactNode
  /** Parts the actions from content that scrolls under them. */
  parted?: boolean
  /** 880 wide. w420 and w720 as `className` give the other widths; 560 is usual. */
  wide?: boolean
  className?: string
  initialFocus?: FocusTarget
  /** Something typed would be lost: closing asks first. */
  dirty?: boolean
  /** What would be lost, as a German source text. */
  dirtyMessage?: string
  /**
   * What staying means, as a German source text, where something goes on then. Only a press on it says so: whoever wants
   * to get out presses Escape twice.
   */
  keepLabel?: string
  /** All that was typed is saved: the window may be closed without a question. */
  saved?: boolean
  /** Hears when that question opens, and when it is answered. */
  onQuestion?: (isOpen: boolean) => void
}

/** A dialog. It is open exactly while it is rendered. */
export function Modal(props: ModalProps): JSX.Element | null {
  const [host, setHost] = useState<HTMLElement | null>(null)
  const rendered = useRef(false)
  const leave = useRef(async () => true)

  useLayoutEffect(() => {
    const focusedBefore = document.activeElement
    const element = document.createElement('div')
    element.className = 'dividaro-modal-host'
    if (document.querySelector('.redesigned')) element.classList.add('redesigned')
    document.body.append(element)
    const leaveStack = enterModalStack(element, () => leave.current())
    rendered.current = true
    setHost(element)
    return () => {
      const showGhost = captureGhost(element)
      rendered.current = false
      element.remove()
      leaveStack()
      if (focusedBefore?.isConnected) focusQuietly(focusedBefore)
      queueMicrotask(() => {
        // What hides behind dialogs, as the assistant does, can take it only now.
        if (document.activeElement === document.body) focusQuietly(focusedBefore)
        if (!rendered.current) showGhost?.()
      })
    }
  }, [])

  return host && createPortal(<Dialog {...props} host={host} leave={leave} />, host)
}

function Dialog({
  host,
  leave,
  title,
  summary,
  subtitle,
  head,
  onClose,
  children,
  actions,
  parted = false,
  wide = false,
  className,
  initialFocus,
  dirty = false,
  dirtyMessage = 'Deine Eingaben in diesem Fenster gehen verloren.',
  keepLabel,
  saved = false,
  onQuestion,
}: ModalProps & { host: HTMLElement; leave: RefObject<() => Promise<boolean>> }): JSX.Element {
  const { t } = useLocale()
  const titleId = `modal-title-${useId().replaceAll(':', '')}`
  const summaryId = summary || subtitle ? `${titleId}-summary` : undefined
  const dialog = useRef<HTMLDivElement>(null)
  const guard = useRef<HTMLDivElement>(null)
  const focusedBeforeGuard = useRef<Element | null>(null)
  const [guarding, setGuarding] = useState(false)

  /** Those who lead elsewhere, and wait for the dialog to close. */
  const waiting = useRef<((isLeft: boolean) => void)[]>([])
  const answer = (isLeft: boolean) => {
    for (const tell of waiting.current.splice(0)) tell(isLeft)
  }
  const close = () => {
    // At once, so that they see whether it has.
    if (waiting.current.length > 0) flushSync(onClose)
    else onClose()
    answer(true)
  }
  const requestClose = () => {
    if (guarding) return
    if (!dirty) return close()
    focusedBeforeGuard.current = document.activeElement
    setGuarding(true)
  }
  const keepEditing = () => {
    setGuarding(false)
    answer(false)
    requestAnimationFrame(() => {
      if (focusedBeforeGuard.current?.isConnected) focusQuietly(focusedBeforeGuard.current)
    })
  }
  const discard = () => {
    setGuarding(false)
    close()
  }
  const tellQuestion = useEffectEvent((isOpen: boolean) => onQuestion?.(isOpen))
  useLayoutEffect(() => {
    if (!guarding) return
    tellQuestion(true)
    return () => tellQuestion(false)
  }, [guarding])
  const nothingLeft = useEffectEvent(keepEditing)
  useLayoutEffect(() => {
    // Saved or sent meanwhile: the dialog shows what has become of it.
    if (guarding && !dirty) nothingLeft()
  }, [guarding, dirty])

  const keyPressed = useEffectEvent((event: KeyboardEvent) => {
    const element = dialog.current
    if (!element || !isTopModal(host)) return
    const target = event.target instanceof Element ? event.target : null
    // What stands beside the dialog keeps its keys.
    if (target?.closest('aside[data-modal-exempt]')) return
    if (event.key === 'Tab') {
      if (!target?.closest('.ds3-popover, .ds3-sheet-layer'))
        trapTab(event, guard.current ?? element, noticeButtons())
    } else if (event.key === 'Escape') {
      if (!guarding && target && element.contains(target) && target.closest(usesEscape)) return
      event.preventDefault()
      event.stopPropagation()
      if (!guarding) requestClose()
      else if (!keepLabel) keepEditing()
    }
  })
  const opened = useEffectEvent(() => {
    const element = dialog.current
    if (!element) return
    // The next space of whoever is still writing would press its first button, which closes it.
    const isWriting = document.activeElement?.matches('input, textarea, [contenteditable="true"]')
    if (isWriting && !initialFocus && !element.querySelector('[data-autofocus]')) focusQuietly(element)
    else focusInitial(element, initialFocus, canTakeFocus)
  })

  useLayoutEffect(() => {
    leave.current = () =>
      new Promise((tell) => {
        waiting.current.push(tell)
        requestClose()
      })
  })
  useLayoutEffect(() => noteDirtyDialog(host, dirty && !saved), [host, dirty, saved])
  const ended = useEffectEvent(() => answer(true))
  useLayoutEffect(() => () => ended(), [])
  useLayoutEffect(() => {
    opened()
    document.addEventListener('keydown', keyPressed, true)
    return () => document.removeEventListener('keydown', keyPressed, true)
  }, [])
  useLayoutEffect(() => {
    if (guarding && guard.current) focusInitial(guard.current, keepLabel && guard)
  }, [guarding, keepLabel])

  const ignoresUnseen = useUnseen(guarding)
  const shadePressed = (event: MouseEvent) => {
    if (event.target !== event.currentTarget) return
    // The press must not move the focus out of the dialog.
    event.preventDefault()
    // The press before opened the dialog, or made it smaller.
    if (pressCount(event) < 2 && !isUnseen()) requestClose()
  }

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: Escape does the same
    <div className="modal-shade" data-state="open" onMouseDown={shadePressed}>
      <div
        ref={dialog}
        className={['modal', 'ds3-dark', wide && 'wide', className].filter(Boolean).join(' ')}
        role="dialog"
        aria-modal="true"
        aria-labelledby={titleId}
        aria-describedby={summaryId}
        tabIndex={-1}
        {...ignoresUnseen}
      >
        <header className="modal-head" inert={guarding}>
          <div className="modal-titles">
            <h2 className="modal-title" id={titleId}>
              {title}
            </h2>
            {summary ? (
              <p className="visually-hidden" id={summaryId}>
                {summary}
              </p>
            ) : (
              subtitle && (
                <p className="modal-subtitle" id={summaryId}>
                  {subtitle}
                </p>
              )
            )}
          </div>
          {head}
          <IconButton icon={X} label={t('Schließen')} onClick={requestClose} />
        </header>
        <div className="modal-content" inert={guarding}>
          {children}
        </div>
        {actions && (
          <footer
            className={parted ? 'modal-actions modal-actions-parted' : 'modal-actions'}
            inert={guarding}
          >
            {actions}
          </footer>
        )}
        {guarding && (
          <div
            ref={guard}
            tabIndex={-1}
            className="modal-guard"
            role="alertdialog"
            aria-modal="true"
            aria-labelledby={`${titleId}-guard`}
            aria-describedby={`${titleId}-guard-text`}
          >
            <div className="modal-guard-box">
              <h3 className="modal-guard-title" id={`${titleId}-guard`}>
                {t('Änderungen verwerfen?')}
              </h3>
              <p className="modal-guard-text" id={`${titleId}-guard-text`}>
                {t(dirtyMessage)}
              </p>
              <div className="modal-guard-actions">
                <Button data-autofocus="" onClick={keepEditing}>
                  {t(keepLabel ?? 'Weiter bearbeiten')}
                </Button>
                <Button look="danger-filled" onClick={discard}>
                  {t('Verwerfen')}
                </Button>
              </div>
            </div>
          </div>
        )}
        <ToastAnnouncer />
      </div>
    </div>
  )
}
