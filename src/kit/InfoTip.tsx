import './InfoTip.css'
import { ArrowRight, Info } from 'lucide'
import {
  type FocusEvent,
  type JSX,
  type KeyboardEvent,
  type MouseEvent,
  useEffect,
  useId,
  useRef,
  useState,
} from 'react'
import { useLocale } from '../clients/LocaleProvider.tsx'
import { nextStop } from './floating/focus.ts'
import { Popover, type PopoverCloseReason } from './floating/Popover.tsx'
import type { Side } from './floating/place-anchored.ts'
import { helpHash, helpTipFor, openHelpGuide } from './help-tips.ts'
import { Icon } from './Icon.tsx'

const hoverDelayMs = 120
const leaveDelayMs = 160

/** A small "i" beside a setting or a heading. Texts are German source strings; given ones win over the tip's. */
export function InfoTip({
  id,
  title,
  text,
  more,
  placement = 'top',
  label,
  className,
}: {
  /** A tip of help-tips.ts. */
  id?: string
  title?: string
  text?: string
  more?: string
  placement?: Side
  /** Names the button, in place of the title. */
  label?: string
  className?: string
}): JSX.Element | null {
  const { t } = useLocale()
  const tip = id ? helpTipFor(id) : null
  const shown = { title: title ?? tip?.title ?? '', text: text ?? tip?.text ?? '', more: more ?? tip?.more }
  const tipId = `infotip-${useId().replace(/[^\w-]/g, '')}`
  const button = useRef<HTMLButtonElement>(null)
  const link = useRef<HTMLAnchorElement>(null)
  const [open, setOpen] = useState(false)
  const [pinned, setPinned] = useState(false)
  const timer = useRef(0)
  const ignoreNextFocus = useRef(false)

  useEffect(() => () => clearTimeout(timer.current), [])
  if (!shown.text) return null

  const after = (delayMs: number, action: () => void) => {
    clearTimeout(timer.current)
    timer.current = window.setTimeout(action, delayMs)
  }
  const closeNow = () => {
    clearTimeout(timer.current)
    setOpen(false)
    setPinned(false)
  }
  const closeSoon = () => after(leaveDelayMs, closeNow)
  const isInside = (target: EventTarget | null) =>
    target instanceof Element && target.closest(`#${CSS.escape(tipId)}`) !== null

  const closed = (reason: PopoverCloseReason) => {
    if (reason === 'escape' && isInside(document.activeElement)) {
      ignoreNextFocus.current = true
      button.current?.focus()
    }
    closeNow()
  }
  const clicked = (event: MouseEvent) => {
    event.preventDefault()
    event.stopPropagation()
    clearTimeout(timer.current)
    setOpen(!(open && pinned))
    setPinned(!(open && pinned))
  }
  const focused = () => {
    if (!ignoreNextFocus.current) after(0, () => setOpen(true))
    ignoreNextFocus.current = false
  }
  /** A pinned tip stays only until the keyboard goes on. */
  const left = ({ relatedTarget }: FocusEvent) => {
    if ((relatedTarget || !pinned) && !isInside(relatedTarget)) closeSoon()
  }
  const buttonKey = (event: KeyboardEvent) => {
    if (event.key !== 'Tab' || event.shiftKey || !open || !link.current) return
    event.preventDefault()
    link.current.focus()
  }
  const linkKey = (event: KeyboardEvent) => {
    if (event.key !== 'Tab' || !button.current) return
    // The tip stands at the end of the page: from there, Tab by itself would lead out of it.
    event.preventDefault()
    ignoreNextFocus.current = event.shiftKey
    const next = event.shiftKey ? button.current : nextStop(button.current)
    next?.focus()
    closeNow()
  }
  const followLink = (event: MouseEvent) => {
    closeNow()
    if (shown.more?.startsWith('https://')) return
    event.preventDefault()
    openHelpGuide(shown.more)
  }

  const name = label ?? shown.title
  return (
    <>
      <button
        ref={button}
        type="button"
        className={className ? `info-tip ${className}` : 'info-tip'}
        data-open={open || undefined}
        aria-label={name ? t('Info: {label}', { label: t(name) }) : t('Mehr Infos')}
        aria-describedby={`${tipId}-text`}
        aria-expanded={shown.more ? open : undefined}
        onClick={clicked}
        onPointerEnter={() => after(hoverDelayMs, () => setOpen(true))}
        onPointerLeave={() => !pinned && closeSoon()}
        onFocus={focused}
        onBlur={left}
        onKeyDown={buttonKey}
      >
        <Icon icon={Info} size={14} />
      </button>
      <span hidden id={`${tipId}-text`}>
        {shown.title && `${t(shown.title)}. `}
        {t(shown.text)}
      </span>
      <Popover
        id={tipId}
        testId={`${tipId}-pop`}
        open={open}
        anchor={button}
        role="tooltip"
        label={shown.title ? t(shown.title) : undefined}
        side={placement}
        align="center"
        offset={8}
        autoFocus={false}
        returnFocus={false}
        onClose={closed}
      >
        <div
          className="info-tip-body"
          onPointerEnter={() => clearTimeout(timer.current)}
          onPointerLeave={() => !pinned && closeSoon()}
        >
          {shown.title && <p className="info-tip-title">{t(shown.title)}</p>}
          <p>{t(shown.text)}</p>
          {shown.more && (
            <a
              ref={link}
              className="info-tip-more"
              href={shown.more.startsWith('https://') ? shown.more : `#${helpHash(shown.more)}`}
              target={shown.more.startsWith('https://') ? '_blank' : undefined}
              rel="noreferrer"
              onClick={followLink}
              // On the way here, a dialog may have led the focus past its other controls.
              onFocus={() => clearTimeout(timer.current)}
              onKeyDown={linkKey}
              onBlur={(event) => event.relatedTarget !== button.current && closeSoon()}
            >
              {t('Mehr erfahren')}
              <Icon icon={ArrowRight} size={12} />
            </a>
          )}
        </div>
      </Popover>
    </>
  )
}
