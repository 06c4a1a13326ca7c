import type { ComponentProps, CSSProperties, JSX } from 'react'
import { Field, type FieldTexts } from './Field.tsx'

type TextControl<Tag extends 'input' | 'textarea'> = FieldTexts &
  Omit<ComponentProps<Tag>, 'value' | 'onChange' | 'id' | 'children'> & {
    value: string
    onChange: (value: string) => void
  }

/** A line of text with its label above. */
export function TextField(props: TextControl<'input'>): JSX.Element {
  const { label, labelHidden, counter, hint, error, className, onChange, ...input } = props
  return (
    <Field {...{ label, labelHidden, counter, hint, error, className }}>
      {(control) => (
        <input
          type="text"
          {...input}
          {...control}
          className="field-input"
          onChange={(event) => onChange(event.target.value)}
        />
      )}
    </Field>
  )
}

/** Several lines of text; `rows` is the least that shows. */
export function TextArea(props: TextControl<'textarea'>): JSX.Element {
  const { label, labelHidden, counter, hint, error, className, onChange, rows = 3, ...area } = props
  return (
    <Field {...{ label, labelHidden, counter, hint, error, className }}>
      {(control) => (
        <textarea
          {...area}
          {...control}
          className="field-input"
          style={{ '--rows': rows } as CSSProperties}
          onChange={(event) => onChange(event.target.value)}
        />
      )}
    </Field>
  )
}
