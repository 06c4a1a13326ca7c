import './Banner.css'
import { CircleAlert, TriangleAlert } from 'lucide'
import type { JSX, ReactNode } from 'react'
import { Icon } from './Icon.tsx'

/** Where the content would be: what failed, what is safe, one way on. Texts come translated. */
export function ErrorBanner({
  tone = 'error',
  title,
  children,
  action,
  details,
  detailsLabel,
  detailsOpen = false,
  className,
}: {
  tone?: 'error' | 'warning'
  title: ReactNode
  children?: ReactNode
  /** One compact neutral button; a cross may stand behind it. */
  action?: ReactNode
  /** Technical details, folded away under `detailsLabel`. */
  details?: string
  detailsLabel?: string
  /** For a title that says too little without them. */
  detailsOpen?: boolean
  className?: string
}): JSX.Element {
  return (
    <div role="alert" className={['banner', `banner-${tone}`, className].filter(Boolean).join(' ')}>
      <Icon icon={tone === 'error' ? CircleAlert : TriangleAlert} size={18} />
      <div className="banner-body">
        <p className="banner-title">{title}</p>
        {children && <div className="banner-text">{children}</div>}
        {details && details !== title && (
          <details className="banner-details" open={detailsOpen}>
            <summary>{detailsLabel}</summary>
            <pre>{details}</pre>
          </details>
        )}
      </div>
      {action && <div className="banner-actions">{action}</div>}
    </div>
  )
}
