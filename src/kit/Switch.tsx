import './Choices.css'
import type { JSX, ReactNode } from 'react'

interface OnOff {
  checked: boolean
  onChange: (checked: boolean) => void
  disabled?: boolean
  className?: string
}

/** What it is called: visible text beside it, or a name where the row already says it. */
type OnOffName = { children: ReactNode; label?: undefined } | { label: string; children?: undefined }

export type OnOffProps = OnOff & OnOffName

/** With an id, a label elsewhere switches it, too. */
type SwitchProps = OnOffProps & { id?: string }

/** On or off, with immediate effect. */
export function Switch({
  id,
  checked,
  onChange,
  disabled,
  className,
  label,
  children,
}: SwitchProps): JSX.Element {
  const classes = ['choice switch', label && 'choice-bare', className]
  return (
    <label className={classes.filter(Boolean).join(' ')}>
      <input
        id={id}
        type="checkbox"
        role="switch"
        checked={checked}
        aria-checked={checked}
        disabled={disabled}
        aria-label={label}
        onChange={(event) => onChange(event.target.checked)}
      />
      <span className="switch-track" />
      {children && <span className="choice-text">{children}</span>}
    </label>
  )
}
