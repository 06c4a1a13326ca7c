import './Skeleton.css'
import type { CSSProperties, JSX } from 'react'

/** A quiet shape in the place of what is still loading. */
export function Skeleton({ className, style }: { className?: string; style?: CSSProperties }): JSX.Element {
  return (
    <span className={className ? `skeleton ${className}` : 'skeleton'} style={style} aria-hidden="true" />
  )
}

/** Up to four deck cards that fade to the right. `label` says what is loading. */
export function SkeletonDecks({
  label,
  count = 4,
  className,
}: {
  label: string
  count?: 1 | 2 | 3 | 4
  className?: string
}): JSX.Element {
  return (
    <div
      role="status"
      aria-label={label}
      className={className ? `skeleton-decks ${className}` : 'skeleton-decks'}
    >
      {Array.from({ length: count }, (_, index) => (
        <div key={index} className="skeleton-deck">
          <Skeleton className="skeleton-slide" />
          <Skeleton className="skeleton-line" />
          <Skeleton className="skeleton-line skeleton-line-short" />
        </div>
      ))}
    </div>
  )
}
