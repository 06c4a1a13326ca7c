import './Field.css'
import { type JSX, type ReactNode, useId } from 'react'
import { FieldError } from './FieldError.tsx'

/** What every labelled field shares. Texts come translated. */
export interface FieldTexts {
  label: ReactNode
  /** Keeps the label for assistive technology only. */
  labelHidden?: boolean
  /** Characters typed and, where there is a limit, how many are allowed. */
  counter?: { used: number; limit?: number }
  hint?: ReactNode
  /** One sentence: what is wrong. */
  error?: ReactNode
}

export interface FieldControlProps {
  id: string
  'aria-invalid': true | undefined
  'aria-describedby': string | undefined
}

/** Label, counter, hint and error around one control. */
export function Field({
  label,
  labelHidden = false,
  counter,
  hint,
  error,
  className,
  children,
}: FieldTexts & {
  className?: string
  children: (control: FieldControlProps) => ReactNode
}): JSX.Element {
  const id = useId()
  const described = [hint && `${id}-hint`, error && `${id}-error`].filter(Boolean).join(' ')
  const over = counter?.limit !== undefined && counter.used > counter.limit

  return (
    <div className={className ? `field ${className}` : 'field'}>
      <div className={labelHidden && !counter ? 'visually-hidden' : 'field-head'}>
        <label className={labelHidden ? 'visually-hidden' : 'field-label'} htmlFor={id}>
          {label}
        </label>
        {counter && (
          <span className={over ? 'field-counter field-counter-over' : 'field-counter'}>
            {counter.limit === undefined ? counter.used : `${counter.used} / ${counter.limit}`}
          </span>
        )}
      </div>
      {children({ id, 'aria-invalid': error ? true : undefined, 'aria-describedby': described || undefined })}
      {hint && (
        <p className="field-hint" id={`${id}-hint`}>
          {hint}
        </p>
      )}
      {error && <FieldError id={`${id}-error`}>{error}</FieldError>}
    </div>
  )
}
