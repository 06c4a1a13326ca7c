/*
 * Builds a row of native radio inputs, each inside a label that shows an icon or text. The browser
 * handles arrow keys and the tab stop, while the owner holds the value and updates it from
 * `onChange`.
 */
import './Choices.css'
import type { IconNode } from 'lucide'
import { type JSX, useId } from 'react'
import { Icon } from './Icon.tsx'
import { Tooltip } from './Tooltip.tsx'

export interface SegmentedOption<Value extends string> {
  /**
   * Also serves as the React key, so it must be unique among the options.
   */
  value: Value
  /**
   * With an icon it becomes the tooltip and the accessible name; without one it is the visible
   * text.
   */
  label: string
  /** Shown in place of the label, which stays its name. */
  icon?: IconNode
  disabled?: boolean
}

/** Two to four exclusive options. */
export function Segmented<Value extends string>({
  label,
  options,
  value,
  onChange,
  compact = false,
  onPanel = false,
  className,
}: {
  label: string
  options: readonly SegmentedOption<Value>[]
  /** null selects none. */
  value: Value | null
  onChange: (value: Value) => void
  compact?: boolean
  /** On panels and dialogs the track is one step lighter. */
  onPanel?: boolean
  className?: string
}): JSX.Element {
  // A name of its own for each instance keeps the radios of two controls from forming one group.
  const name = useId()
  const classes = ['segmented', compact && 'segmented-compact', onPanel && 'segmented-on-panel', className]
  return (
    <div role="radiogroup" aria-label={label} className={classes.filter(Boolean).join(' ')}>
      {options.map((option) => (
        <Tooltip key={option.value} label={option.icon && option.label}>
          <label className="choice segmented-option">
            <input
              type="radio"
              name={name}
              value={option.value}
              checked={option.value === value}
              disabled={option.disabled}
              aria-label={option.icon && option.label}
              onChange={() => onChange(option.value)}
            />
            {option.icon ? <Icon icon={option.icon} size={16} /> : option.label}
          </label>
        </Tooltip>
      ))}
    </div>
  )
}
