/*
 * Wraps a native select in a `Field`, which receives the texts around it and passes back props for
 * the control. The value is controlled by the owner, who gets the picked value instead of the
 * event.
 */
import './Select.css'
import { ChevronDown } from 'lucide'
import type { ComponentProps, JSX } from 'react'
import { Field, type FieldTexts } from './Field.tsx'
import { Icon } from './Icon.tsx'

export interface SelectOption<Value extends string> {
  value: Value
  label: string
  disabled?: boolean
}

type SelectProps<Value extends string> = FieldTexts &
  Omit<ComponentProps<'select'>, 'value' | 'onChange' | 'children' | 'size'> & {
    value: Value
    options: readonly SelectOption<Value>[]
    /**
     * The select can only yield a value from `options`, which is what the cast to `Value` relies
     * on.
     */
    onChange: (value: Value) => void
    /** 28 high without an edge, for the inspector. */
    compact?: boolean
  }

export function Select<Value extends string>(props: SelectProps<Value>): JSX.Element {
  // Takes out what `Field` and the markup use; `rest`, with `value` and `disabled` in it, goes to
  // the select. The props from `Field` are spread after it and win where both set the same one.
  const { label, labelHidden, counter, hint, error, className, options, onChange, compact, ...rest } = props
  return (
    <Field {...{ label, labelHidden, counter, hint, error, className }}>
      {(control) => (
        <span className={compact ? 'select select-compact' : 'select'}>
          <select
            {...rest}
            {...control}
            className="field-input select-control"
            onChange={(event) => onChange(event.target.value as Value)}
          >
            {options.map((option) => (
              <option key={option.value} value={option.value} disabled={option.disabled}>
                {option.label}
              </option>
            ))}
          </select>
          <span className="select-chevron">
            <Icon icon={ChevronDown} size={14} />
          </span>
        </span>
      )}
    </Field>
  )
}
