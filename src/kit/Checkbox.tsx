import './Choices.css'
import { Check } from 'lucide'
import type { JSX } from 'react'
import { Icon } from './Icon.tsx'
import type { OnOffProps } from './Switch.tsx'

/** Consent, or one of several things that take effect together. */
export function Checkbox({
  checked,
  onChange,
  disabled,
  className,
  label,
  children,
}: OnOffProps): JSX.Element {
  const classes = ['choice checkbox', label && 'choice-bare', className]
  return (
    <label className={classes.filter(Boolean).join(' ')}>
      <input
        type="checkbox"
        checked={checked}
        disabled={disabled}
        aria-label={label}
        onChange={(event) => onChange(event.target.checked)}
      />
      <span className="checkbox-box">
        <Icon icon={Check} size={12} />
      </span>
      {children && <span className="choice-text">{children}</span>}
    </label>
  )
}
