import './Tooltip.css'
import {
  Children,
  cloneElement,
  type FocusEvent,
  type HTMLAttributes,
  isValidElement,
  type JSX,
  type PointerEvent,
  type ReactElement,
  type ReactNode,
  useEffect,
  useId,
  useLayoutEffect,
  useRef,
  useState,
} from 'react'
import { createPortal } from 'react-dom'
import { layerRoot } from './floating/anchor.ts'
import type { Side } from './floating/place-anchored.ts'
import { KeyCap } from './KeyCap.tsx'
import { placeTooltip } from './place-tooltip.ts'

const openDelayMs = 450
/** Going from one control to the next shows the next name at once. */
const graceMs = 600
const mostKeys = 2

let lastClosedAt = Number.NEGATIVE_INFINITY

/** Names the one control inside it, on hover and on keyboard focus. */
export function Tooltip({
  label,
  keys = [],
  side = 'top',
  disabled = false,
  children,
}: {
  /** Translated. */
  label: ReactNode
  keys?: readonly string[]
  side?: Side
  disabled?: boolean
  children: ReactNode
}): ReactNode {
  const id = `ds3-tip-${useId().replaceAll(':', '')}`
  const [control, setControl] = useState<Element | null>(null)
  const pending = useRef(0)
  const showing = useRef(false)

  const show = (element: Element) => {
    clearTimeout(pending.current)
    if (disabled || !label) return
    const open = () => {
      showing.current = true
      setControl(element)
    }
    if (performance.now() - lastClosedAt < graceMs) open()
    else pending.current = window.setTimeout(open, openDelayMs)
  }
  const [hide] = useState(() => () => {
    clearTimeout(pending.current)
    if (showing.current) lastClosedAt = performance.now()
    showing.current = false
    setControl(null)
  })
  useEffect(() => hide, [hide])

  if (!isValidElement<HTMLAttributes<Element>>(children)) return children
  const own = children.props
  const unnamed = !own['aria-label'] && !own['aria-labelledby'] && !hasText(own.children)

  const described = cloneElement(children as ReactElement<HTMLAttributes<Element>>, {
    title: undefined,
    'aria-label': unnamed && typeof label === 'string' ? label : own['aria-label'],
    'aria-describedby': [own['aria-describedby'], control && id].filter(Boolean).join(' ') || undefined,
    onPointerEnter(event: PointerEvent) {
      own.onPointerEnter?.(event)
      if (event.pointerType !== 'touch') show(event.currentTarget)
    },
    onPointerLeave(event: PointerEvent) {
      own.onPointerLeave?.(event)
      hide()
    },
    onFocus(event: FocusEvent) {
      own.onFocus?.(event)
      if (event.currentTarget.matches(':is(:focus-visible, :has(:focus-visible))')) show(event.currentTarget)
    },
    onBlur(event: FocusEvent) {
      own.onBlur?.(event)
      hide()
    },
  })

  return (
    <>
      {described}
      {control && <Tip id={id} control={control} label={label} keys={keys} side={side} onHide={hide} />}
    </>
  )
}

function hasText(content: ReactNode): boolean {
  return Children.toArray(content).some((part) => typeof part === 'string' && part.trim() !== '')
}

function Tip({
  id,
  control,
  label,
  keys,
  side,
  onHide,
}: {
  id: string
  control: Element
  label: ReactNode
  keys: readonly string[]
  side: Side
  onHide: () => void
}): JSX.Element {
  const tip = useRef<HTMLDivElement>(null)
  const [place, setPlace] = useState({ left: -9999, top: -9999 })
  const shownKeys = keys.filter(Boolean).slice(0, mostKeys)
  const keyText = shownKeys.join(' ')

  // biome-ignore lint/correctness/useExhaustiveDependencies: other words or keys make it wider
  useLayoutEffect(() => {
    const element = tip.current
    if (!element) return
    const size = { width: element.offsetWidth, height: element.offsetHeight }
    const viewport = { width: window.innerWidth, height: window.innerHeight }
    setPlace(placeTooltip(control.getBoundingClientRect(), size, side, viewport))
  }, [control, side, label, keyText])

  useEffect(() => {
    const keyPressed = (event: KeyboardEvent) => {
      if (event.key === 'Escape') onHide()
    }
    window.addEventListener('keydown', keyPressed, true)
    window.addEventListener('pointerdown', onHide, true)
    window.addEventListener('blur', onHide)
    document.addEventListener('scroll', onHide, true)
    return () => {
      window.removeEventListener('keydown', keyPressed, true)
      window.removeEventListener('pointerdown', onHide, true)
      window.removeEventListener('blur', onHide)
      document.removeEventListener('scroll', onHide, true)
    }
  }, [onHide])

  return createPortal(
    <div ref={tip} id={id} role="tooltip" className="ds3-tooltip" style={place}>
      {label}
      {shownKeys.length > 0 && (
        <span className="ds3-tooltip-keys">
          {shownKeys.map((key) => (
            <KeyCap key={key}>{key}</KeyCap>
          ))}
        </span>
      )}
    </div>,
    layerRoot(control),
  )
}
