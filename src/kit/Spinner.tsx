import './Spinner.css'
import type { JSX } from 'react'

/** A turning arc. Say what is running beside it, or give it a label. */
export function Spinner({ size = 16, label }: { size?: number; label?: string }): JSX.Element {
  return (
    <svg
      className="spinner"
      data-keeps-time=""
      width={size}
      height={size}
      viewBox="0 0 24 24"
      fill="none"
      stroke="currentColor"
      strokeWidth={size < 14 ? 2.25 : 2}
      strokeLinecap="round"
      role={label ? 'img' : undefined}
      aria-label={label}
      aria-hidden={label ? undefined : true}
      focusable="false"
    >
      <path d="M21 12a9 9 0 1 1-6.219-8.56" />
    </svg>
  )
}
