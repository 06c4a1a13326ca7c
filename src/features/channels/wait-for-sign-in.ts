import { endOfWork } from '../../clients/follow-work.ts'

const POLL_MS = 1500
/** As long as the service keeps a sign-in. */
const LONGEST_SIGN_IN_MS = 600_000
const FINAL: readonly string[] = ['connected', 'cancelled', 'error']

/** Follows a sign-in in the user's browser to its end. Null when it takes too long, or nobody waits for it any more. */
export function waitForSignIn<Flow extends { status: string }>(
  read: () => Promise<Flow>,
  isWaiting: () => boolean,
): Promise<Flow | null> {
  const deadline = Date.now() + LONGEST_SIGN_IN_MS
  return endOfWork({
    read,
    take: ({ status }) => FINAL.includes(status),
    isWaiting: () => isWaiting() && Date.now() < deadline,
    everyMs: POLL_MS,
  }).catch(() => null)
}
