import type { IconNode } from 'lucide'
import { createElement, type JSX } from 'react'

/** One Lucide icon. Decorative: the control around it carries the name. */
export function Icon({
  icon,
  size = 16,
  className,
}: {
  icon: IconNode
  size?: number
  className?: string
}): JSX.Element {
  return (
    <svg
      className={className}
      width={size}
      height={size}
      viewBox="0 0 24 24"
      fill="none"
      stroke="currentColor"
      strokeWidth={size < 14 ? 2 : 1.75}
      strokeLinecap="round"
      strokeLinejoin="round"
      aria-hidden="true"
      focusable="false"
    >
      {icon.map(([tag, attributes], index) => createElement(tag, { key: index, ...attributes }))}
    </svg>
  )
}
