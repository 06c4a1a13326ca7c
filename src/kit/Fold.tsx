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
  const fold = (className = '') => (
    <details className={`fold ${className}`.trim()} open={open}>
      <summary>
        <strong>{title}</strong>
        {meta && <small>{meta}</small>}
      </summary>
      {children}
    </details>
  )
  if (!tip) return fold(className)
  return (
    <TipBeside tip={tip} className={className}>
      {fold()}
    </TipBeside>
  )
}

/** Sets an info tip at the end of the line that folds: inside, it would belong to the button that the line is. */
export function TipBeside({
  tip,
  className = '',
  children,
}: {
  tip: ReactNode
  className?: string
  children: ReactNode
}): JSX.Element {
  return (
    <div className={`fold-beside-tip ${className}`.trim()}>
      {children}
      {tip}
    </div>
  )
}
