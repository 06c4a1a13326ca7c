import { textForm } from '../core/text.ts'

/** The form in which the handles of our own accounts are stored and compared. */
export function accountHandle(value: unknown): string {
  return textForm(value).trim().replace(/^@/, '').toLowerCase()
}
