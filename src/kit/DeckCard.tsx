import './DeckCard.css'
import type { JSX, ReactNode } from 'react'

/** A slideshow as it shows everywhere: its first slide with two grey page edges. A single slide has none. */
export function DeckCard({
  picture,
  single = false,
  chip,
  corner,
  progress,
  title,
  openLabel,
  selected,
  meta,
  onOpen,
  className,
}: {
  /** The first slide: a picture or a canvas. */
  picture: ReactNode
  single?: boolean
  /** Its state, bottom left. */
  chip?: ReactNode
  /** A bookmark or a menu, top right. */
  corner?: ReactNode
  /** 0 to 1, as a bar on the lower edge. */
  progress?: number | null
  title?: string
  /** What a click does, in place of the title alone. */
  openLabel?: string
  /** Given where a click chooses the slideshow. */
  selected?: boolean
  meta?: ReactNode
  onOpen?: () => void
  className?: string
}): JSX.Element {
  return (
    <article className={className ? `deck-card ${className}` : 'deck-card'}>
      <span className={single ? 'deck-card-frame' : 'deck-card-frame deck-card-pages'}>
        <span className="deck-card-picture">
          {picture}
          {progress != null && (
            <span className="deck-card-progress" style={{ width: `${Math.round(progress * 100)}%` }} />
          )}
        </span>
        {chip && <span className="deck-card-chip">{chip}</span>}
      </span>
      {title && (
        <div className="deck-card-text">
          {onOpen ? (
            <button
              type="button"
              className="deck-card-title deck-card-open"
              title={title}
              aria-label={openLabel}
              aria-pressed={selected}
              data-busy-over=".deck-card-picture"
              onClick={onOpen}
            >
              {title}
            </button>
          ) : (
            <p className="deck-card-title" title={title}>
              {title}
            </p>
          )}
          {meta && <p className="deck-card-meta">{meta}</p>}
        </div>
      )}
      {corner && <span className="deck-card-corner">{corner}</span>}
    </article>
  )
}
