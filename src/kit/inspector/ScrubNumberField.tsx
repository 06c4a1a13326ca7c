import './ScrubNumberField.css'
import { type JSX, type KeyboardEvent, type ReactNode, useId, useState } from 'react'
import { leaveByEnter } from '../finish-typing.ts'
import type { EditSteps } from './edit-steps.ts'
import { fitToRange, readNumber, roundToStep, writeNumber } from './step-numbers.ts'
import { useScrub } from './use-scrub.ts'

export interface NumberFieldProps extends EditSteps {
  /** Anything but a finite number shows an empty field. */
  value: number | null | undefined
  onChange: (value: number) => void
  ariaLabel?: string
  unit?: string
  /** step, min and max count in what is shown: the value times the scale. */
  step?: number
  min?: number
  max?: number
  scale?: number
  disabled?: boolean
  className?: string
}

/** A number to type, to step with the arrow keys, or to change by dragging its label. */
export function ScrubNumberField({
  value,
  onChange,
  gesture,
  seal,
  label,
  ariaLabel,
  unit,
  step = 1,
  min,
  max,
  scale = 1,
  disabled = false,
  className,
}: NumberFieldProps & { label?: ReactNode }): JSX.Element {
  const id = useId()
  const range = { step, min, max }
  const shown = typeof value === 'number' && Number.isFinite(value) ? value * scale : null
  const shownText = shown === null ? '' : writeNumber(roundToStep(shown, Math.min(step, 1)))
  // Null while the field follows the value. What the arrow keys have set is stored already, and may be changed since.
  const [typed, setTyped] = useState<{ text: string; isStored: boolean } | null>(null)

  const scrubbing = useScrub({
    value: disabled ? null : shown,
    range,
    gesture,
    onScrub(next) {
      setTyped(null)
      onChange(next / scale)
    },
  })

  const commit = (number: number) => {
    const next = fitToRange(number, range)
    if (shown !== null && next === roundToStep(shown, step)) return next
    seal?.()
    onChange(next / scale)
    return next
  }
  const left = () => {
    const number = readNumber(typed?.text ?? '')
    if (number !== null && !typed?.isStored && typed?.text !== shownText) commit(number)
    setTyped(null)
  }
  const keyPressed = (event: KeyboardEvent<HTMLInputElement>) => {
    const field = event.currentTarget
    const direction = { ArrowUp: 1, ArrowDown: -1 }[event.key]
    if (event.key === 'Enter') leaveByEnter(field)
    else if (event.key === 'Escape') {
      event.stopPropagation()
      setTyped(null)
      requestAnimationFrame(() => field.blur())
    } else if (direction) {
      event.preventDefault()
      const start = readNumber(typed?.text ?? '') ?? shown
      if (start === null) return
      const next = commit(start + direction * step * (event.shiftKey ? 10 : 1))
      setTyped({ text: writeNumber(next), isStored: true })
    }
  }

  const classes = ['scrub-field', disabled && 'scrub-field-disabled', className]
  return (
    <span className={classes.filter(Boolean).join(' ')}>
      {label && (
        <label className="scrub-field-label" htmlFor={id} {...scrubbing}>
          {label}
        </label>
      )}
      <span className="scrub-field-box">
        <input
          id={id}
          type="text"
          inputMode="decimal"
          autoComplete="off"
          spellCheck={false}
          aria-label={ariaLabel ?? (typeof label === 'string' ? label : undefined)}
          disabled={disabled}
          value={typed?.text ?? shownText}
          onFocus={(event) => event.currentTarget.select()}
          onChange={(event) => setTyped({ text: event.target.value, isStored: false })}
          onBlur={left}
          onKeyDown={keyPressed}
        />
        {unit && <span aria-hidden="true">{unit}</span>}
      </span>
    </span>
  )
}
