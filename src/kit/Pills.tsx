import './Choices.css'
import type { IconNode } from 'lucide'
import { type JSX, type ReactNode, useId } from 'react'
import { Icon } from './Icon.tsx'

export interface PillOption<Value extends string> {
  value: Value
  label: string
  icon?: IconNode
  /** Another sign in the icon's place, such as a channel's. */
  mark?: ReactNode
  /** A concept's colour token, shown as a small square. */
  color?: string
  /** How many it stands for, lighter behind the label. */
  count?: number
  /** A tooltip. */
  hint?: string
  disabled?: boolean
}

interface PillsLook {
  label: string
  /** Filters above a list: without edges. */
  quiet?: boolean
  className?: string
}

/** More than four options, one of them chosen, or none yet. */
export function Pills<Value extends string>({
  options,
  value,
  onChange,
  ...look
}: PillsLook & {
  options: readonly PillOption<Value>[]
  value: Value | undefined
  onChange: (value: Value) => void
}): JSX.Element {
  const chosen = value === undefined ? [] : [value]
  return <PillGroup {...look} kind="radio" options={options} chosen={chosen} onPick={onChange} />
}

/** More than four options, any number of them chosen. */
export function PillChecks<Value extends string>({
  options,
  values,
  onChange,
  ...look
}: PillsLook & {
  options: readonly PillOption<Value>[]
  values: readonly Value[]
  onChange: (values: Value[]) => void
}): JSX.Element {
  const toggle = (value: Value) =>
    onChange(values.includes(value) ? values.filter((other) => other !== value) : [...values, value])
  return <PillGroup {...look} kind="checkbox" options={options} chosen={values} onPick={toggle} />
}

function PillGroup<Value extends string>({
  label,
  quiet = false,
  className,
  kind,
  options,
  chosen,
  onPick,
}: PillsLook & {
  kind: 'radio' | 'checkbox'
  options: readonly PillOption<Value>[]
  chosen: readonly Value[]
  onPick: (value: Value) => void
}): JSX.Element {
  const name = useId()
  const group = { role: kind === 'radio' ? 'radiogroup' : 'group', 'aria-label': label }
  const classes = ['pills', quiet && 'pills-quiet', className]
  return (
    <div {...group} className={classes.filter(Boolean).join(' ')}>
      {options.map((option) => (
        <label key={option.value} className="choice pills-option" title={option.hint}>
          <input
            type={kind}
            name={name}
            value={option.value}
            checked={chosen.includes(option.value)}
            disabled={option.disabled}
            onChange={() => onPick(option.value)}
          />
          {option.color && <span className="pills-square" style={{ background: option.color }} />}
          {option.icon && <Icon icon={option.icon} size={14} />}
          {option.mark}
          {option.label}
          {option.count !== undefined && <span className="pills-count">{option.count}</span>}
        </label>
      ))}
    </div>
  )
}
