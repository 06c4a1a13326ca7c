import { type JSX, type ReactNode, useId } from 'react'
import { Switch } from '../Switch.tsx'
import type { EditSteps } from './edit-steps.ts'
import { InspectorRow } from './InspectorRow.tsx'

/** Something to switch on or off, with its label at the left. */
export function SwitchRow({
  label,
  hint,
  checked,
  onChange,
  disabled = false,
  ariaLabel = label,
  seal,
  children,
}: Pick<EditSteps, 'seal'> & {
  label: string
  hint?: ReactNode
  checked: boolean
  onChange: (checked: boolean) => void
  disabled?: boolean
  ariaLabel?: string
  children?: ReactNode
}): JSX.Element {
  const id = useId()
  const toggle = (next: boolean) => {
    seal?.()
    onChange(next)
  }
  return (
    <InspectorRow label={<label htmlFor={id}>{label}</label>} hint={hint} disabled={disabled}>
      {children}
      <Switch id={id} label={ariaLabel} checked={checked} disabled={disabled} onChange={toggle} />
    </InspectorRow>
  )
}
