import './Button.css'
import type { IconNode } from 'lucide'
import type { ComponentProps, JSX, MouseEvent, ReactNode } from 'react'
import { Icon } from './Icon.tsx'
import { Spinner } from './Spinner.tsx'
import { useDisabled } from './use-disabled.ts'
import { useBusyPress } from './use-unseen.ts'

export type ButtonLook = 'primary' | 'neutral' | 'plain' | 'danger' | 'danger-filled'
export type ButtonSize = 'compact' | 'standard' | 'main'

export type ButtonProps = Omit<ComponentProps<'button'>, 'children'> & {
  /** One primary button per view. danger-filled only confirms. */
  look?: ButtonLook
  /** compact for cards and the inspector, main for a screen's main action. */
  size?: ButtonSize
  icon?: IconNode
  /** An icon behind the label: an arrow, or a chevron for a menu. */
  trailing?: IconNode
  busy?: boolean
  children: ReactNode
}

export function Button({
  look = 'neutral',
  size = 'standard',
  icon,
  trailing,
  busy = false,
  className,
  children,
  ...rest
}: ButtonProps): JSX.Element {
  const state = useDisabled(rest)
  useBusyPress(busy || rest.disabled === true)
  const iconSize = size === 'compact' ? 14 : 16
  const classes = ['button', `button-${look}`, size !== 'standard' && `button-${size}`, className]
  // A busy button stays focusable, so a keyboard user does not lose their place; it only stops reacting.
  const ignore = (event: MouseEvent) => event.preventDefault()

  return (
    <button
      type="button"
      {...rest}
      {...state}
      className={classes.filter(Boolean).join(' ')}
      aria-busy={busy || undefined}
      aria-disabled={busy || state['aria-disabled']}
      onClick={busy ? ignore : state.onClick}
    >
      {icon && (
        <span className="button-icon">
          <span className={busy ? 'button-leaving' : undefined}>
            <Icon icon={icon} size={iconSize} />
          </span>
          {busy && <BusyArc size={iconSize} />}
        </span>
      )}
      <span className={busy && !icon ? 'button-label button-leaving' : 'button-label'}>{children}</span>
      {trailing && <Icon icon={trailing} size={iconSize} />}
      {busy && !icon && <BusyArc size={iconSize} />}
    </button>
  )
}

function BusyArc({ size }: { size: number }): JSX.Element {
  return (
    <span className="button-busy button-arriving">
      <Spinner size={size} />
    </span>
  )
}
