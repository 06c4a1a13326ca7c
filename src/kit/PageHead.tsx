import './PageHead.css'
import type { JSX, ReactNode } from 'react'

/** Title, lighter meta beside it, one line below, the main action right. Texts come translated. */
export function PageHead({
  title,
  meta,
  sub,
  actions,
  className,
  titleId,
}: {
  title: ReactNode
  meta?: ReactNode
  sub?: ReactNode
  actions?: ReactNode
  className?: string
  titleId?: string
}): JSX.Element {
  return (
    <header className={className ? `ds-page-head ${className}` : 'ds-page-head'}>
      <h1 className="page-head-title" id={titleId}>
        {title}
        {meta && <span className="page-head-meta"> {meta}</span>}
      </h1>
      {sub && <p className="page-head-sub">{sub}</p>}
      {actions && <div className="page-head-actions">{actions}</div>}
    </header>
  )
}
