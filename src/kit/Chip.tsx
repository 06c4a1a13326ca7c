import './Chip.css'
import type { IconNode } from 'lucide'
import type { ComponentProps, JSX, ReactNode } from 'react'
import { Icon } from './Icon.tsx'
import { Spinner } from './Spinner.tsx'

export type ChipTone = 'waiting' | 'running' | 'attention' | 'neutral' | 'error' | 'uncertain' | 'success'

/** A short fact beside or on something: a state, a concept, a kind. */
export function Chip({
  tone = 'neutral',
  size = 'md',
  icon,
  color,
  spinning = false,
  outline = false,
  onPicture = false,
  className,
  children,
  ...rest
}: Omit<ComponentProps<'span'>, 'children'> & {
  tone?: ChipTone
  size?: 'sm' | 'md'
  icon?: IconNode
  /** A concept's colour token, shown as a small square. */
  color?: string
  spinning?: boolean
  outline?: boolean
  onPicture?: boolean
  children: ReactNode
}): JSX.Element {
  const iconSize = size === 'sm' || onPicture ? 12 : 14
  const marked = icon !== undefined || spinning
  const classes = [
    'chip',
    `chip-${tone}`,
    size === 'sm' && 'chip-sm',
    marked && 'chip-with-mark',
    outline && 'chip-outline',
    onPicture && 'on-picture',
    className,
  ]
  return (
    <span {...rest} className={classes.filter(Boolean).join(' ')}>
      {marked && (
        <span className="chip-mark">
          {spinning || !icon ? <Spinner size={iconSize} /> : <Icon icon={icon} size={iconSize} />}
        </span>
      )}
      {color && <span className="chip-square" style={{ background: color }} />}
      <span className="chip-label">{children}</span>
    </span>
  )
}
