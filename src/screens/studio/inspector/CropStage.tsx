import './CropStage.css'
import { type JSX, type PointerEvent, useRef, useState } from 'react'
import { useLocale } from '../../../clients/LocaleProvider.tsx'
import { ThumbnailImage } from '../../../kit/ThumbnailImage.tsx'
import {
  CROP_FRAME,
  CROP_STAGE,
  draggedCorner,
  type FocalPreset,
  nearestPreset,
  PRESET_CORNERS,
} from './crop-presets.ts'

/** The whole photo with a frame over the part that the slide shows. */
export function CropStage({
  image,
  focal,
  onFocal,
}: {
  image: string
  focal: FocalPreset
  onFocal: (preset: FocalPreset) => void
}): JSX.Element {
  const { t } = useLocale()
  const drag = useRef<{ pointerId: number; x: number; y: number; scale: number } | null>(null)
  const [corner, setCorner] = useState<{ x: number; y: number } | null>(null)
  const { x, y } = corner ?? PRESET_CORNERS[focal]

  const pressed = (event: PointerEvent<HTMLElement>) => {
    if (event.button !== 0 || drag.current) return
    event.currentTarget.setPointerCapture(event.pointerId)
    const width = event.currentTarget.parentElement!.getBoundingClientRect().width
    const scale = CROP_STAGE / (width || CROP_STAGE)
    drag.current = { pointerId: event.pointerId, x: event.clientX, y: event.clientY, scale }
  }
  const cornerAt = ({ pointerId, clientX, clientY }: PointerEvent) => {
    const start = drag.current
    if (start?.pointerId !== pointerId) return null
    return draggedCorner(focal, (clientX - start.x) * start.scale, (clientY - start.y) * start.scale)
  }
  const moved = (event: PointerEvent) => {
    const next = cornerAt(event)
    if (next) setCorner(next)
  }
  const released = (event: PointerEvent) => {
    if (drag.current?.pointerId !== event.pointerId) return
    const preset = corner ? nearestPreset(corner) : focal
    drag.current = null
    setCorner(null)
    if (preset !== focal) onFocal(preset)
  }
  const percent = (value: number, of: number) => `${(value / of) * 100}%`
  const frame = {
    left: percent(x, CROP_STAGE),
    top: percent(y, CROP_STAGE),
    width: percent(CROP_FRAME.width, CROP_STAGE),
    height: percent(CROP_FRAME.height, CROP_STAGE),
  }
  const photo = {
    left: percent(-x, CROP_FRAME.width),
    top: percent(-y, CROP_FRAME.height),
    width: percent(CROP_STAGE, CROP_FRAME.width),
    height: percent(CROP_STAGE, CROP_FRAME.height),
  }
  return (
    <div className="crop-stage">
      <ThumbnailImage src={image} sizes="280px" />
      <div
        className="crop-stage-frame"
        role="img"
        aria-label={t('Bildausschnitt verschieben')}
        style={frame}
        onPointerDown={pressed}
        onPointerMove={moved}
        onPointerUp={released}
        onPointerCancel={released}
      >
        <ThumbnailImage src={image} sizes="280px" style={photo} />
      </div>
    </div>
  )
}
