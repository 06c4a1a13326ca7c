import './Fold.css'
import type { JSX, ReactNode } from 'react'

/** Shows what only some need. Texts come translated. */
export function Fold({
  title,
  meta,
  tip,
  open = false,
  className,
  children,
}: {
  title: string
  /** Lighter, behind the title. */
  meta?: string
  /** An info tip. */
  tip?: ReactNode
  /** How it starts; the user folds it at will. */
  open?: boolean
  className?: string
  children: ReactNode
}): JSX.Element {
  return (
    <details className={className ? `fold ${className}` : 'fold'} open={open}>
      <summary>
        <strong>{title}</strong>
        {meta && <small>{meta}</small>}
        {tip}
      </summary>
      {children}
    </details>
  )
}
