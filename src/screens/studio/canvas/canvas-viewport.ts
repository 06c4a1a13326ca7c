import {
  type PointerEvent as ReactPointerEvent,
  type RefObject,
  useEffect,
  useEffectEvent,
  useLayoutEffect,
  useRef,
  useState,
} from 'react'
import { isModalOpen } from '../../../kit/modal-stack.ts'
import { takesSpace } from '../../../kit/takes-space.ts'
import { clamp } from '../../../models/core/numbers.ts'
import { SLIDE_WIDTH } from '../../../models/slide/render-formats.ts'
import { followTwoFingers, type Point } from './two-fingers.ts'

/*
 * Zoom 1 fits the slide into the stage; percentages say how large its 1080 pixels are shown.
 */

export const ZOOM_STEPS = Object.freeze([10, 25, 33, 50, 67, 75, 100, 125, 150, 200, 300, 400])

export function percentForZoom(zoom: number, fitWidth: number): number {
  return fitWidth > 0 ? ((zoom * fitWidth) / SLIDE_WIDTH) * 100 : 100
}

export function zoomForPercent(percent: number, fitWidth: number): number {
  return fitWidth > 0 ? ((percent / 100) * SLIDE_WIDTH) / fitWidth : 1
}

export function clampZoom(zoom: number, fitWidth: number): number {
  const wanted = Number.isFinite(zoom) ? zoom : 1
  if (!(fitWidth > 0)) return clamp(wanted, 0.5, 4)
  const least = Math.max(0.5, zoomForPercent(10, fitWidth))
  return clamp(wanted, least, Math.max(1, zoomForPercent(400, fitWidth)))
}

/** The next stop; fitting the stage is one on the way. */
export function stepZoom(zoom: number, direction: 1 | -1, fitWidth: number): number {
  const shown = percentForZoom(zoom, fitWidth)
  const stops = [...ZOOM_STEPS, percentForZoom(1, fitWidth)].filter(
    (stop) => (stop - shown) * direction > 0.5,
  )
  if (stops.length === 0) return clampZoom(zoom, fitWidth)
  const next = direction > 0 ? Math.min(...stops) : Math.max(...stops)
  return clampZoom(zoomForPercent(next, fitWidth), fitWidth)
}

export interface ViewportCommands {
  zoomTo(zoom: number, point?: Point): void
  fit(): void
  actual(): void
  zoomIn(): void
  zoomOut(): void
  setPercent(percent: number): void
}

export interface CanvasViewport extends ViewportCommands {
  /** Of the slide at zoom 1, in pixels of the page. */
  fitWidth: number
  percent: number
  isFit: boolean
  /** Space is held: the next drag moves the view. */
  panning: boolean
  panHandlers: Record<
    'onPointerDownCapture' | 'onPointerMoveCapture' | 'onPointerUpCapture' | 'onPointerCancelCapture',
    (event: ReactPointerEvent) => void
  >
}

interface Anchor {
  /** On the slide, as fractions. */
  fx: number
  fy: number
  /** In the viewport, in pixels. */
  px: number
  py: number
}

interface ViewportInput {
  viewport: RefObject<HTMLElement | null>
  canvas: RefObject<HTMLElement | null>
  zoom: number
  setZoom: (zoom: number) => void
  enabled: boolean
}

export function useCanvasViewport({
  viewport,
  canvas,
  zoom,
  setZoom,
  enabled,
}: ViewportInput): CanvasViewport {
  const [fitWidth, setFitWidth] = useState(0)
  const [panning, setPanning] = useState(false)
  const anchor = useRef<Anchor | null>(null)
  const drag = useRef<{ pointerId: number; x: number; y: number; left: number; top: number } | null>(null)

  const measure = useEffectEvent(() => {
    const width = (canvas.current?.getBoundingClientRect().width ?? 0) / zoom
    if (width > 0) setFitWidth((known) => (Math.abs(known - width) > 0.5 ? width : known))
  })
  useLayoutEffect(() => {
    if (!enabled || !viewport.current) return
    const observer = new ResizeObserver(() => measure())
    observer.observe(viewport.current)
    measure()
    return () => observer.disconnect()
  }, [enabled, viewport])

  // What lay under the pointer lies there again.
  // biome-ignore lint/correctness/useExhaustiveDependencies: the slide has just got its new size
  useLayoutEffect(() => {
    const [view, slide, kept] = [viewport.current, canvas.current, anchor.current]
    anchor.current = null
    if (!view || !slide || !kept) return
    const [outer, inner] = [view.getBoundingClientRect(), slide.getBoundingClientRect()]
    const left = inner.left - outer.left - view.clientLeft + view.scrollLeft
    const top = inner.top - outer.top - view.clientTop + view.scrollTop
    view.scrollLeft = Math.max(0, left + kept.fx * inner.width - kept.px)
    view.scrollTop = Math.max(0, top + kept.fy * inner.height - kept.py)
  }, [zoom])

  const commands: ViewportCommands = {
    zoomTo(wanted, point) {
      const [view, slide] = [viewport.current, canvas.current]
      if (view && slide) {
        const [outer, inner] = [view.getBoundingClientRect(), slide.getBoundingClientRect()]
        const x = point?.clientX ?? outer.left + outer.width / 2
        const y = point?.clientY ?? outer.top + outer.height / 2
        anchor.current = {
          fx: inner.width > 0 ? (x - inner.left) / inner.width : 0.5,
          fy: inner.height > 0 ? (y - inner.top) / inner.height : 0.5,
          px: x - outer.left - view.clientLeft,
          py: y - outer.top - view.clientTop,
        }
      }
      setZoom(clampZoom(wanted, fitWidth))
    },
    fit() {
      anchor.current = null
      setZoom(1)
      requestAnimationFrame(() => viewport.current?.scrollTo(0, 0))
    },
    actual: () => commands.setPercent(100),
    zoomIn: () => commands.zoomTo(stepZoom(zoom, 1, fitWidth)),
    zoomOut: () => commands.zoomTo(stepZoom(zoom, -1, fitWidth)),
    setPercent: (percent) => commands.zoomTo(zoomForPercent(percent, fitWidth)),
  }

  const wheelTurned = useEffectEvent((event: WheelEvent) => {
    if (!event.metaKey && !event.ctrlKey) return
    event.preventDefault()
    // Pinching on a trackpad arrives as turning with Ctrl held, in smaller steps.
    const rate = event.ctrlKey && !event.metaKey ? 0.01 : 0.0025
    commands.zoomTo(zoom * Math.exp(-event.deltaY * rate), event)
  })
  const pinched = useEffectEvent(() => {
    const start = zoom
    return (factor: number, between: Point) => commands.zoomTo(start * factor, between)
  })
  const spacePressed = useEffectEvent((event: KeyboardEvent) => {
    if (event.code !== 'Space' || event.metaKey || event.ctrlKey || event.altKey) return
    if (takesSpace(event.target) || isModalOpen()) return
    event.preventDefault()
    if (!event.repeat) setPanning(true)
  })
  useEffect(() => {
    const view = viewport.current
    if (!enabled || !view) return
    const letGo = (event: Event) => {
      if (!(event instanceof KeyboardEvent) || event.code === 'Space') setPanning(false)
    }
    const leaveFingers = followTwoFingers(view, () => pinched())
    view.addEventListener('wheel', wheelTurned, { passive: false })
    window.addEventListener('keydown', spacePressed)
    window.addEventListener('keyup', letGo)
    window.addEventListener('blur', letGo)
    return () => {
      view.removeEventListener('wheel', wheelTurned)
      leaveFingers()
      window.removeEventListener('keydown', spacePressed)
      window.removeEventListener('keyup', letGo)
      window.removeEventListener('blur', letGo)
    }
  }, [enabled, viewport])

  const swallow = (event: ReactPointerEvent) => {
    event.preventDefault()
    event.stopPropagation()
  }
  const letGo = (event: ReactPointerEvent) => {
    const view = viewport.current
    if (!view || drag.current?.pointerId !== event.pointerId) return
    swallow(event)
    drag.current = null
    if (view.hasPointerCapture(event.pointerId)) view.releasePointerCapture(event.pointerId)
    view.dataset.panning = panning ? 'ready' : ''
  }
  return {
    ...commands,
    fitWidth,
    percent: Math.round(percentForZoom(zoom, fitWidth)),
    isFit: Math.abs(zoom - 1) < 0.001,
    panning,
    panHandlers: {
      onPointerDownCapture(event) {
        const view = viewport.current
        if (!view || (!panning && event.button !== 1)) return
        swallow(event)
        view.setPointerCapture(event.pointerId)
        const { pointerId, clientX: x, clientY: y } = event
        drag.current = { pointerId, x, y, left: view.scrollLeft, top: view.scrollTop }
        view.dataset.panning = 'active'
      },
      onPointerMoveCapture(event) {
        const [view, start] = [viewport.current, drag.current]
        if (!view || start?.pointerId !== event.pointerId) return
        swallow(event)
        view.scrollTo(start.left - (event.clientX - start.x), start.top - (event.clientY - start.y))
      },
      onPointerUpCapture: letGo,
      onPointerCancelCapture: letGo,
    },
  }
}
