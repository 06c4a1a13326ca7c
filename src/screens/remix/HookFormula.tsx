import './OriginalPreview.css'
import type { JSX } from 'react'
import { formulaParts } from '../../models/remix/remix-labels.ts'

/** The pattern of a hook; what can be filled in anew is marked. */
export function HookFormula({ formula }: { formula: string }): JSX.Element {
  return (
    <span className="hook-formula">
      {formulaParts(formula).map(({ text, slot }, index) => (slot ? <mark key={index}>{text}</mark> : text))}
    </span>
  )
}
