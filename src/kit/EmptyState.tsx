import './EmptyState.css'
import type { JSX, ReactNode } from 'react'
import { SlideStack } from './SlideStack.tsx'

/** What is missing, how to fill it, one button. Texts come translated. */
export function EmptyState({
  title,
  text,
  action,
  art = <SlideStack />,
  className,
  role,
}: {
  title?: ReactNode
  text?: ReactNode
  action?: ReactNode
  /** Another picture, or null for none. */
  art?: ReactNode
  className?: string
  role?: 'status'
}): JSX.Element {
  return (
    <div className={className ? `empty-state ${className}` : 'empty-state'} role={role}>
      {art}
      <div className="empty-state-text">
        {title && <h2 className="empty-state-title">{title}</h2>}
        {text && <p>{text}</p>}
        {action && <div className="empty-state-actions">{action}</div>}
      </div>
    </div>
  )
}
