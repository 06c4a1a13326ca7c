import './CropOverlay.css'
import {
  type CSSProperties,
  type JSX,
  type PointerEvent,
  useEffect,
  useEffectEvent,
  useRef,
  useState,
} from 'react'
import { useLocale } from '../../../clients/LocaleProvider.tsx'
import { useLayer } from '../../../kit/floating/use-layer.ts'
import { isModalOpen } from '../../../kit/modal-stack.ts'
import { isTextEntry } from '../../../kit/text-entry.ts'
import { imageFrame, imagePlacementInFrame, panCrop, zoomCrop } from '../../../models/slide/photo-crop.ts'
import type { PhotoCrop } from '../../../models/slide/slide-types.ts'
import { followTwoFingers, type Point } from './two-fingers.ts'

/** Moves and zooms the photo inside its frame on the slide. */
export function CropOverlay({
  image,
  placement,
  crop,
  onChange,
  onDone,
  onCancel,
}: {
  image: string
  placement: string
  crop: PhotoCrop
  onChange: (crop: PhotoCrop) => void
  onDone: () => void
  onCancel: () => void
}): JSX.Element | null {
  const { t } = useLocale()
  const overlay = useRef<HTMLDivElement>(null)
  const frameElement = useRef<HTMLDivElement>(null)
  const [photo, setPhoto] = useState<{ src: string; width: number; height: number } | null>(null)
  const drag = useRef<{ pointerId: number; x: number; y: number; crop: PhotoCrop } | null>(null)
  const frame = imageFrame(placement)
  const takeKey = (event: KeyboardEvent, act: () => void) => {
    event.preventDefault()
    event.stopPropagation()
    act()
  }
  useLayer(true, onCancel, (event) => takeKey(event, onCancel))

  const keyPressed = useEffectEvent((event: KeyboardEvent) => {
    const { key, target } = event
    if (key !== 'Enter' || isModalOpen()) return
    // The same key presses a focused button, and ends a line in a field.
    const isSlider = target instanceof HTMLInputElement && target.type === 'range'
    if (target instanceof HTMLButtonElement || (isTextEntry(target) && !isSlider)) return
    takeKey(event, onDone)
  })
  const zoomFrom = useEffectEvent((start: PhotoCrop, factor: number, { clientX, clientY }: Point) => {
    const rect = frameElement.current?.getBoundingClientRect()
    if (!photo || !rect) return
    const anchor = { ax: (clientX - rect.left) / rect.width, ay: (clientY - rect.top) / rect.height }
    onChange(zoomCrop(start, factor, photo.width, photo.height, rect.width, rect.height, anchor))
  })
  const turned = useEffectEvent((event: WheelEvent) => {
    event.preventDefault()
    event.stopPropagation()
    zoomFrom(crop, Math.exp(-event.deltaY * (event.ctrlKey ? 0.01 : 0.0025)), event)
  })
  const pinched = useEffectEvent(() => {
    const start = crop
    drag.current = null
    return (factor: number, between: Point) => zoomFrom(start, factor, between)
  })
  useEffect(() => {
    const element = overlay.current
    element?.addEventListener('wheel', turned, { passive: false })
    const leaveFingers = element && followTwoFingers(element, () => pinched())
    window.addEventListener('keydown', keyPressed, true)
    return () => {
      element?.removeEventListener('wheel', turned)
      leaveFingers?.()
      window.removeEventListener('keydown', keyPressed, true)
    }
  }, [])
  if (!frame) return null

  const pressed = (event: PointerEvent) => {
    if (event.button !== 0) return
    event.preventDefault()
    event.stopPropagation()
    event.currentTarget.setPointerCapture(event.pointerId)
    drag.current = { pointerId: event.pointerId, x: event.clientX, y: event.clientY, crop }
  }
  const moved = (event: PointerEvent) => {
    const start = drag.current
    const rect = frameElement.current?.getBoundingClientRect()
    if (start?.pointerId !== event.pointerId || !photo || !rect) return
    const [dx, dy] = [event.clientX - start.x, event.clientY - start.y]
    onChange(panCrop(start.crop, dx, dy, photo.width, photo.height, rect.width, rect.height))
  }
  const released = () => {
    drag.current = null
  }
  const percent = (value: number) => `${value * 100}%`
  const placeOf = ({ left, top, width, height }: Record<'left' | 'top' | 'width' | 'height', number>) => ({
    left: percent(left),
    top: percent(top),
    width: percent(width),
    height: percent(height),
  })
  // Fractions only: any frame of these proportions gives the same.
  const [frameWidth, frameHeight] = [frame.width * 1080, frame.height * 1350]
  const placed: CSSProperties =
    photo?.src === image
      ? placeOf(imagePlacementInFrame(photo.width, photo.height, frameWidth, frameHeight, crop))
      : { width: '100%', height: '100%', objectFit: 'cover' }
  return (
    <div
      ref={overlay}
      className="crop-overlay"
      role="application"
      aria-label={t('Bildausschnitt')}
      onPointerDown={pressed}
      onPointerMove={moved}
      onPointerUp={released}
      onPointerCancel={released}
      onDoubleClick={(event) => {
        event.stopPropagation()
        onDone()
      }}
    >
      <div
        ref={frameElement}
        className="crop-frame"
        style={placeOf({ left: frame.x, top: frame.y, ...frame })}
      >
        <img
          className="crop-photo crop-photo-around"
          src={image}
          alt=""
          style={placed}
          onLoad={({ currentTarget: { naturalWidth: width, naturalHeight: height } }) =>
            setPhoto({ src: image, width, height })
          }
        />
        <div className="crop-window">
          <img className="crop-photo" src={image} alt="" style={placed} />
          <span className="crop-thirds" />
        </div>
      </div>
    </div>
  )
}
