import './IconButton.css'
import type { IconNode } from 'lucide'
import type { ComponentProps, JSX } from 'react'
import type { Side } from './floating/place-anchored.ts'
import { Icon } from './Icon.tsx'
import { Spinner } from './Spinner.tsx'
import { Tooltip } from './Tooltip.tsx'
import { useDisabled } from './use-disabled.ts'

export type IconButtonProps = Omit<ComponentProps<'button'>, 'children' | 'aria-label'> & {
  icon: IconNode
  /** The button's name, translated. Also its tooltip. */
  label: string
  /** compact in cards and the inspector. */
  size?: 'compact' | 'standard'
  iconSize?: number
  /** With fill and edge, where it stands beside neutral buttons. */
  edge?: boolean
  /** On a slide or photo. */
  onPicture?: boolean
  busy?: boolean
  /** Key labels shown in the tooltip. */
  keys?: readonly string[]
  tipSide?: Side
}

export function IconButton({
  icon,
  label,
  size = 'standard',
  iconSize = size === 'compact' ? 14 : 16,
  edge = false,
  onPicture = false,
  busy = false,
  keys,
  tipSide,
  className,
  ...rest
}: IconButtonProps): JSX.Element {
  const state = useDisabled(rest)
  const classes = [
    'icon-button',
    size === 'compact' && 'icon-button-compact',
    edge && 'icon-button-edge',
    onPicture && 'on-picture',
    className,
  ]
  return (
    <Tooltip label={label} keys={keys} side={tipSide}>
      <button
        type="button"
        {...rest}
        {...state}
        className={classes.filter(Boolean).join(' ')}
        aria-label={label}
        aria-busy={busy || undefined}
      >
        {busy ? <Spinner size={iconSize} /> : <Icon icon={icon} size={iconSize} />}
      </button>
    </Tooltip>
  )
}
