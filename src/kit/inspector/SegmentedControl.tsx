import type { JSX } from 'react'
import { Segmented, type SegmentedOption } from '../Segmented.tsx'
import type { EditSteps } from './edit-steps.ts'

/** Exclusive options of the inspector; every choice is an undo step of its own. */
export function SegmentedControl<Value extends string>({
  seal,
  onChange,
  ...segmented
}: Pick<EditSteps, 'seal'> & {
  label: string
  options: readonly SegmentedOption<Value>[]
  /** null selects none. */
  value: Value | null
  onChange: (value: Value) => void
  className?: string
}): JSX.Element {
  const choose = (value: Value) => {
    seal?.()
    onChange(value)
  }
  return <Segmented {...segmented} compact onChange={choose} />
}
