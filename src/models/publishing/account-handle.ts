import type { AccountCheck } from '../bridge/account-types.ts'
import { textForm } from '../core/text.ts'

/** The form in which the handles of our own accounts are stored and compared. */
export function accountHandle(value: unknown): string {
  return textForm(value).trim().replace(/^@/, '').toLowerCase()
}

/** Only the expected account itself, seen signed in, may be posted to. */
export function isVerifiedAccountStatus(
  check: Pick<AccountCheck, 'status' | 'handle' | 'expectedHandle'> | null | undefined,
): boolean {
  const handle = accountHandle(check?.handle)
  return check?.status === 'connected' && handle !== '' && handle === accountHandle(check.expectedHandle)
}
