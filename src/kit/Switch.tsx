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

/** On or off, with immediate effect. */
export function Switch({ checked, onChange, disabled, className, label, children }: OnOffProps): JSX.Element {
  const classes = ['choice switch', label && 'choice-bare', className]
  return (
    <label className={classes.filter(Boolean).join(' ')}>
      <input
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
