import './Tooltip.css'
import type { JSX } from 'react'
import { writtenKeys } from '../clients/platform.ts'

/** One key of the keyboard, beside what it does. */
export function KeyCap({ children }: { children: string }): JSX.Element {
  return <kbd className="key-cap">{writtenKeys(children)}</kbd>
}
