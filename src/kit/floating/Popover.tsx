import './Popover.css'
import {
  type CSSProperties,
  type FocusEvent,
  type JSX,
  type KeyboardEventHandler,
  type ReactNode,
  useEffectEvent,
  useLayoutEffect,
  useRef,
  useState,
} from 'react'
import { createPortal } from 'react-dom'
import { type Anchor, anchorElement, layerRoot } from './anchor.ts'
import { BottomSheet } from './BottomSheet.tsx'
import { DismissScopeContext } from './dismiss-scope.ts'
import { type FocusTarget, trapTab } from './focus.ts'
import { claimExclusive } from './layer-stack.ts'
import { usePhoneLayout } from './media-queries.ts'
import type { PlacementWish } from './place-anchored.ts'
import { useAnchoredPosition } from './use-anchored-position.ts'
import { useFloatingLayer } from './use-floating-layer.ts'
import { usePresence } from './use-presence.ts'

export type PopoverCloseReason = 'outside' | 'escape' | 'exclusive' | 'blur' | 'scrim'

export interface PopoverProps extends Omit<PlacementWish, 'margin'> {
  /** The caller owns this: the popover only asks to be closed. */
  open: boolean
  anchor: Anchor
  onClose: (reason: PopoverCloseReason) => void
  children: ReactNode
  width?: number | string
  matchAnchorWidth?: boolean
  className?: string
  /** none where the content brings a role of its own. */
  role?: 'dialog' | 'tooltip' | 'listbox' | 'none'
  label?: string
  labelledBy?: string
  autoFocus?: boolean
  initialFocus?: FocusTarget
  returnFocus?: boolean
  closeOnOutside?: boolean
  closeOnFocusOut?: boolean
  /** Closes the exclusive popover that was open before. */
  exclusive?: boolean
  /** For large content: a sheet from the lower edge on phones. */
  sheetOnPhone?: boolean
  sheetTitle?: string
  id?: string
  style?: CSSProperties
  onKeyDown?: KeyboardEventHandler
  testId?: string
}

/** A small window beside the control that opened it. */
export function Popover(props: PopoverProps): JSX.Element | null {
  const phone = usePhoneLayout()
  const { mounted } = usePresence(props.open, 120)
  /** A phone that is turned meanwhile keeps the one that is open, with what was typed there. */
  const [isSheet, setIsSheet] = useState(phone)
  if (!mounted && isSheet !== phone) setIsSheet(phone)
  if (isSheet && props.sheetOnPhone) return <PopoverSheet {...props} />
  return mounted ? <PopoverLayer {...props} /> : null
}

function PopoverSheet(props: PopoverProps): JSX.Element {
  const { open, anchor, onClose, children, sheetTitle, label, className, role, testId } = props
  return (
    <BottomSheet
      open={open}
      anchor={anchor}
      title={sheetTitle ?? label}
      className={className}
      role={role}
      initialFocus={props.initialFocus}
      autoFocus={props.autoFocus}
      testId={testId}
      onClose={() => onClose('scrim')}
    >
      {children}
    </BottomSheet>
  )
}

function PopoverLayer(props: PopoverProps): JSX.Element | null {
  const { anchor } = props
  const [root, setRoot] = useState<Element | null>(null)
  const findRoot = useEffectEvent(() => layerRoot(anchorElement(anchor)))
  useLayoutEffect(() => setRoot(findRoot()), [])
  return root && createPortal(<PopoverSurface {...props} />, root)
}

function PopoverSurface({
  open,
  anchor,
  onClose,
  children,
  side,
  align,
  offset,
  width,
  matchAnchorWidth = false,
  className,
  role = 'dialog',
  label,
  labelledBy,
  autoFocus = true,
  initialFocus,
  returnFocus = true,
  closeOnOutside = true,
  closeOnFocusOut = false,
  exclusive = false,
  id,
  style,
  onKeyDown,
  testId,
}: PopoverProps): JSX.Element {
  const surface = useRef<HTMLDivElement>(null)
  const placement = useAnchoredPosition({
    open: true,
    anchor,
    floating: surface,
    matchWidth: matchAnchorWidth,
    side,
    align,
    offset,
  })

  const close = useEffectEvent((reason: PopoverCloseReason) => onClose(reason))
  const pressed = useEffectEvent((event: PointerEvent) => {
    if (closeOnOutside && isOutside(event.target)) onClose('outside')
  })
  const scope = useFloatingLayer({
    open,
    surface,
    anchor,
    autoFocus,
    initialFocus,
    returnsFocus: returnFocus,
    onEscape: () => onClose('escape'),
    // It stands at the end of the page, where Tab would lead out of everything.
    onKey(event) {
      const element = surface.current
      const holdsFocus = element?.contains(document.activeElement)
      if (role === 'dialog' && !closeOnFocusOut && holdsFocus) trapTab(event, element as HTMLElement)
    },
    whileOpen() {
      const leaveSlot = exclusive ? claimExclusive(() => close('exclusive')) : undefined
      window.addEventListener('pointerdown', pressed, true)
      return () => {
        leaveSlot?.()
        window.removeEventListener('pointerdown', pressed, true)
      }
    },
  })
  const isOutside = (target: EventTarget | null) =>
    target instanceof Node && !scope.contains(target) && !anchorElement(anchor)?.contains(target)

  const focusLeft = (event: FocusEvent) => {
    if (closeOnFocusOut && open && isOutside(event.relatedTarget)) onClose('blur')
  }

  const naming = {
    role: role === 'none' ? undefined : role,
    'aria-label': labelledBy ? undefined : label,
    'aria-labelledby': labelledBy,
  }
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the role comes with `naming`
    <div
      ref={surface}
      id={id}
      className={className ? `ds3-popover ${className}` : 'ds3-popover'}
      data-state={open ? 'open' : 'closed'}
      data-side={placement?.side}
      data-testid={testId}
      {...naming}
      tabIndex={-1}
      style={{
        left: placement?.left ?? -9999,
        top: placement?.top ?? -9999,
        maxHeight: placement?.maxHeight,
        width,
        // Not hidden before it has its place: the focus must be able to enter.
        ...(placement ? undefined : { opacity: 0, pointerEvents: 'none' }),
        ...style,
      }}
      onKeyDown={onKeyDown}
      onBlur={focusLeft}
    >
      <DismissScopeContext value={scope}>{children}</DismissScopeContext>
    </div>
  )
}
