import './InspectorRow.css'
import type { JSX, ReactNode } from 'react'

/** Label left, control right. */
export function InspectorRow({
  label,
  hint,
  disabled = false,
  className,
  children,
}: {
  label: ReactNode
  hint?: ReactNode
  disabled?: boolean
  className?: string
  children: ReactNode
}): JSX.Element {
  const classes = ['inspector-row', disabled && 'inspector-row-disabled', className]
  return (
    <div className={classes.filter(Boolean).join(' ')}>
      <span className="inspector-row-label">
        {label}
        {hint && <span className="inspector-row-hint">{hint}</span>}
      </span>
      <span className="inspector-row-controls">{children}</span>
    </div>
  )
}
