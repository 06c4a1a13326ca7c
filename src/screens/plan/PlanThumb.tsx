import type { JSX } from 'react'
import { DraftArtwork } from '../../kit/DraftArtwork.tsx'
import { ThumbnailImage } from '../../kit/ThumbnailImage.tsx'
import type { Slide } from '../../models/slide/slide-types.ts'

/** The small picture of a post: a finished one, else its first slide drawn. */
export function PlanThumb({
  src,
  slide,
  title,
  language,
  width = 64,
}: {
  src?: string
  slide?: Slide | null
  title?: string
  language?: string
  /** Pixels of the drawn slide. */
  width?: number
}): JSX.Element {
  return (
    <span className="plan-thumb">
      {src && <ThumbnailImage src={src} sizes="120px" />}
      {!src && slide && (
        <DraftArtwork
          maxWidth={width}
          draft={{
            id: `plan-${title || 'x'}`,
            title,
            language,
            theme: 'photo',
            brand: '',
            image: '',
            slides: [slide],
          }}
        />
      )}
    </span>
  )
}
