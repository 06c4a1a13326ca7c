import { type ComponentProps, type CSSProperties, type JSX, useReducer } from 'react'
import { textForm } from '../models/core/text.ts'
import { Field, type FieldTexts } from './Field.tsx'

type TextControl<Tag extends 'input' | 'textarea'> = FieldTexts &
  Omit<ComponentProps<Tag>, 'value' | 'onChange' | 'id' | 'children'> & {
    value: string
    onChange: (value: string) => void
  }

/**
 * React hears of a store only some time after a page has appeared, and takes back what is typed into it until then.
 * Whatever changes in a component makes it listen at once.
 */
function useTyped(onChange: (value: string) => void) {
  const [, listen] = useReducer((count: number) => count + 1, 0)
  return ({ target }: { target: { value: string } }) => {
    listen()
    onChange(target.value)
  }
}

/** A line of text with its label above. */
export function TextField(props: TextControl<'input'>): JSX.Element {
  const { label, labelHidden, counter, hint, error, className, value, onChange, ...input } = props
  const typed = useTyped(onChange)
  // Of a text in several lines, a browser would join the words at their ends.
  const line = textForm(value).replace(/\s*\n\s*/g, ' ')
  return (
    <Field {...{ label, labelHidden, counter, hint, error, className }}>
      {(control) => (
        <input type="text" {...input} {...control} className="field-input" value={line} onChange={typed} />
      )}
    </Field>
  )
}

/** Several lines of text; `rows` is the least that shows. */
export function TextArea(props: TextControl<'textarea'>): JSX.Element {
  const { label, labelHidden, counter, hint, error, className, onChange, rows = 3, ...area } = props
  const typed = useTyped(onChange)
  return (
    <Field {...{ label, labelHidden, counter, hint, error, className }}>
      {(control) => (
        <textarea
          {...area}
          {...control}
          className="field-input"
          style={{ '--rows': rows } as CSSProperties}
          onChange={typed}
        />
      )}
    </Field>
  )
}
