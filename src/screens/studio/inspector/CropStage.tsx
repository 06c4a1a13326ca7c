/*
 * Lets the user drag a frame over a photo to pick one of the focal presets. The photo's natural
 * size, known once it has loaded, gives the shown part; a drag moves that part freely, and letting
 * go turns it into the nearest preset, which goes to the parent. The frame itself then follows the
 * props again.
 */
import './CropStage.css'
import { type CSSProperties, type JSX, type PointerEvent, useRef, useState } from 'react'
import { useLocale } from '../../../clients/LocaleProvider.tsx'
import { ThumbnailImage } from '../../../kit/ThumbnailImage.tsx'
import type { Frame, PhotoCrop } from '../../../models/slide/slide-types.ts'
import { type FocalPreset, movedPart, nearestPreset, type PlacedPhoto, shownPart } from './crop-presets.ts'

/** The whole photo with a frame over the part that the slide shows. */
export function CropStage({
  image,
  placement,
  crop,
  focal,
  onFocal,
}: {
  image: string
  placement: PlacedPhoto['placement']
  crop: PhotoCrop
  focal: FocalPreset
  onFocal: (preset: FocalPreset) => void
}): JSX.Element {
  const { t } = useLocale()
  const stage = useRef<HTMLDivElement>(null)
  // Where the drag began, with the part at that moment. It is a ref because changing it needs no
  // new render.
  const drag = useRef<{ pointerId: number; x: number; y: number; part: Frame } | null>(null)
  const [size, setSize] = useState<{ of: string; width: number; height: number } | null>(null)
  const [dragged, setDragged] = useState<Frame | null>(null)
  // A size measured for another image doesn't count, so after a change of photo there is no frame
  // until the new one has loaded.
  const photo = size?.of === image ? { ...size, placement } : null
  const part = dragged ?? (photo && shownPart(photo, crop))

  const pressed = (event: PointerEvent<HTMLElement>) => {
    // Other mouse buttons, a second finger during a drag and a photo without a known size are
    // ignored.
    if (event.button !== 0 || drag.current || !part) return
    // With the capture, moves and the release still arrive here when the pointer leaves the frame.
    event.currentTarget.setPointerCapture(event.pointerId)
    drag.current = { pointerId: event.pointerId, x: event.clientX, y: event.clientY, part }
  }
  const moved = ({ pointerId, clientX, clientY }: PointerEvent) => {
    const start = drag.current
    if (start?.pointerId !== pointerId) return
    const { width, height } = stage.current!.getBoundingClientRect()
    // Measured from the start of the drag, not from the last move: 28 px on a stage 280 px wide
    // shift the part by 0.1 of the photo.
    setDragged(movedPart(start.part, (clientX - start.x) / width, (clientY - start.y) / height))
  }
  const released = ({ pointerId }: PointerEvent) => {
    if (drag.current?.pointerId !== pointerId) return
    drag.current = null
    setDragged(null)
    const preset = photo && dragged ? nearestPreset(photo, dragged, focal) : focal
    // The parent hears only of a real change, so a plain click reports nothing.
    if (preset !== focal) onFocal(preset)
  }
  return (
    <div
      ref={stage}
      className="crop-stage"
      style={{ '--photo-shape': photo ? photo.width / photo.height : 1 } as CSSProperties}
    >
      <ThumbnailImage
        src={image}
        sizes="280px"
        onLoad={({ currentTarget: { naturalWidth: width, naturalHeight: height } }) =>
          setSize({ of: image, width, height })
        }
      />
      {part && (
        <div
          className="crop-stage-frame"
          role="img"
          aria-label={t('Bildausschnitt verschieben')}
          style={{
            left: percent(part.x),
            top: percent(part.y),
            width: percent(part.width),
            height: percent(part.height),
          }}
          onPointerDown={pressed}
          onPointerMove={moved}
          onPointerUp={released}
          onPointerCancel={released}
        >
          <ThumbnailImage
            src={image}
            sizes="280px"
            style={{
              left: percent(-part.x / part.width),
              top: percent(-part.y / part.height),
              width: percent(1 / part.width),
              height: percent(1 / part.height),
            }}
          />
        </div>
      )}
    </div>
  )
}

/**
 * For a part with x 0.25 and width 0.5, the inner photo gets left -50% and width 200%, which lays
 * it exactly over the outer one.
 */
const percent = (fraction: number): string => `${fraction * 100}%`
