/*
 * Draws a choice as a button with the radio role, and the group around it as a radiogroup. Neither
 * keeps state: the owner passes `checked` and changes it in `onPick`. Arrow keys come only from
 * the group's `onKeyDown`, since the browser moves between native radios but not between buttons.
 */
import './PictureChoice.css'
import { Sparkles } from 'lucide'
import type { JSX, KeyboardEventHandler, ReactNode } from 'react'
import { Icon } from './Icon.tsx'
import { useDisabled } from './use-disabled.ts'

/** One of several things that are easier to see than to name. Stands in a `PictureChoices`. */
export function PictureChoice({
  checked,
  onPick,
  picture,
  label,
  hint,
  badge,
  look = 'slide',
  focusable,
  disabled,
  title,
}: {
  checked: boolean
  onPick: () => void
  /**
   * Hidden from screen readers, so `label` has to say what the picture shows.
   */
  picture: ReactNode
  label: ReactNode
  hint?: ReactNode
  /** A recommendation. */
  badge?: ReactNode
  look?: 'slide' | 'card' | 'row'
  /** Given where the arrow keys lead through the group: one choice is its tab stop. */
  focusable?: boolean
  disabled?: boolean
  title?: string
}): JSX.Element {
  // Spread last onto the button, so whatever it returns wins over an attribute of the same name
  // set before it.
  const state = useDisabled({ disabled, onClick: onPick })
  return (
    <button
      type="button"
      role="radio"
      aria-checked={checked}
      tabIndex={focusable === false ? -1 : undefined}
      title={title}
      className={`picture-choice picture-choice-${look}`}
      {...state}
    >
      <span className="picture-choice-picture" aria-hidden="true">
        {picture}
      </span>
      <span className="picture-choice-text">
        {label}
        {hint && <span className="picture-choice-hint">{hint}</span>}
        {badge && (
          <span className="picture-choice-badge">
            <Icon icon={Sparkles} size={12} />
            {badge}
          </span>
        )}
      </span>
    </button>
  )
}

export function PictureChoices({
  label,
  labelledBy,
  className,
  onKeyDown,
  children,
}: {
  label?: string
  labelledBy?: string
  className?: string
  /**
   * Receives key presses that bubble up from the choices inside.
   */
  onKeyDown?: KeyboardEventHandler<HTMLElement>
  children: ReactNode
}): JSX.Element {
  return (
    <div
      role="radiogroup"
      aria-label={label}
      aria-labelledby={labelledBy}
      className={className ? `picture-choices ${className}` : 'picture-choices'}
      onKeyDown={onKeyDown}
    >
      {children}
    </div>
  )
}
