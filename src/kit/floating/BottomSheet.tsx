import './BottomSheet.css'
import { X } from 'lucide'
import {
  type JSX,
  type MouseEvent,
  type PointerEvent,
  type ReactNode,
  useEffectEvent,
  useLayoutEffect,
  useRef,
  useState,
} from 'react'
import { createPortal } from 'react-dom'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { IconButton } from '../IconButton.tsx'
import { type Anchor, anchorElement, layerRoot } from './anchor.ts'
import { DismissScopeContext } from './dismiss-scope.ts'
import { type FocusTarget, trapTab } from './focus.ts'
import { useFloatingLayer } from './use-floating-layer.ts'
import { type Presence, usePresence } from './use-presence.ts'

export type SheetCloseReason = 'escape' | 'scrim' | 'close' | 'drag'

/** Letting go of the grip further down than this closes the sheet. */
const dragToClosePx = 80

export interface BottomSheetProps {
  /** The caller owns this: the sheet only asks to be closed. */
  open: boolean
  onClose: (reason: SheetCloseReason) => void
  title?: string
  children: ReactNode
  className?: string
  role?: 'dialog' | 'listbox' | 'tooltip' | 'none'
  /** Keeps Tab inside. */
  modal?: boolean
  initialFocus?: FocusTarget
  autoFocus?: boolean
  anchor?: Anchor
  showHeader?: boolean
  closeLabel?: string
  testId?: string
  height?: number | string
  /** Stays in the page while closed, so that its content keeps its state. */
  keepMounted?: boolean
}

/** Slides up from the lower edge on phones. */
export function BottomSheet(props: BottomSheetProps): JSX.Element | null {
  const presence = usePresence(props.open, 280)
  return presence.mounted || props.keepMounted ? <SheetLayer {...props} presence={presence} /> : null
}

function SheetLayer(props: BottomSheetProps & { presence: Presence }): JSX.Element | null {
  const { anchor, keepMounted } = props
  const [root, setRoot] = useState<Element | null>(null)
  const findRoot = useEffectEvent(() => {
    const opener = anchorElement(anchor) ?? (keepMounted ? null : document.activeElement)
    return layerRoot(opener)
  })
  useLayoutEffect(() => setRoot(findRoot()), [])
  return root && createPortal(<SheetSurface {...props} />, root)
}

function SheetSurface({
  open,
  presence,
  onClose,
  title,
  children,
  className,
  role = 'dialog',
  modal = true,
  initialFocus,
  autoFocus = true,
  anchor,
  showHeader = Boolean(title),
  closeLabel,
  testId,
  height,
}: BottomSheetProps & { presence: Presence }): JSX.Element {
  const { t } = useLocale()
  const sheet = useRef<HTMLDivElement>(null)
  const scope = useFloatingLayer({
    open,
    surface: sheet,
    anchor,
    autoFocus,
    initialFocus,
    onEscape: () => onClose('escape'),
    onKey(event) {
      if (modal && sheet.current) trapTab(event, sheet.current)
    },
  })

  const scrimClicked = (event: MouseEvent) => {
    event.preventDefault()
    event.stopPropagation()
    if (presence.state === 'open') onClose('scrim')
  }

  const naming = {
    role: role === 'none' ? undefined : role,
    'aria-modal': modal || undefined,
    'aria-label': title,
  }
  return (
    <div
      className="ds3-sheet-layer"
      data-ds3-layer=""
      data-state={presence.state}
      data-testid={testId}
      hidden={!presence.mounted}
    >
      <div
        className="sheet-scrim"
        aria-hidden="true"
        onPointerDown={(event) => event.preventDefault()}
        onClick={scrimClicked}
      />
      <div
        ref={sheet}
        className={className ? `sheet ${className}` : 'sheet'}
        {...naming}
        tabIndex={-1}
        inert={presence.state === 'closed'}
        style={{ height }}
      >
        <Grip onDismiss={() => onClose('drag')} />
        {showHeader && (
          <div className="sheet-head">
            <h2 className="sheet-title">{title}</h2>
            <IconButton icon={X} label={closeLabel ?? t('Schließen')} onClick={() => onClose('close')} />
          </div>
        )}
        <div className="sheet-body">
          <DismissScopeContext value={scope}>{children}</DismissScopeContext>
        </div>
      </div>
    </div>
  )
}

/** Pulls the sheet down with the finger; far enough, and letting go closes it. */
function Grip({ onDismiss }: { onDismiss: () => void }): JSX.Element {
  const startY = useRef<number | null>(null)
  const sheetOf = (event: PointerEvent) => event.currentTarget.parentElement as HTMLElement

  const grab = (event: PointerEvent) => {
    startY.current = event.clientY
    event.currentTarget.setPointerCapture(event.pointerId)
    sheetOf(event).style.transition = 'none'
  }
  const move = (event: PointerEvent) => {
    if (startY.current === null) return
    sheetOf(event).style.translate = `0 ${Math.max(0, event.clientY - startY.current)}px`
  }
  const letGo = (event: PointerEvent) => {
    if (startY.current === null) return
    const distance = event.clientY - startY.current
    startY.current = null
    sheetOf(event).style.transition = ''
    sheetOf(event).style.translate = ''
    if (distance > dragToClosePx) onDismiss()
  }

  return (
    <div
      className="sheet-grip"
      onPointerDown={grab}
      onPointerMove={move}
      onPointerUp={letGo}
      onPointerCancel={letGo}
    />
  )
}
