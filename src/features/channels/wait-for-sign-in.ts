const POLL_MS = 1500
/** Ten minutes, as long as the service keeps a sign-in. */
const MAX_POLLS = 400
const FINAL: readonly string[] = ['connected', 'cancelled', 'error']

/**
 * Follows a sign-in in the user's browser to its end. Null when it can't be read, takes too long, or nobody waits
 * for it any more.
 */
export async function waitForSignIn<Flow extends { status: string }>(
  read: () => Promise<Flow>,
  isWaiting: () => boolean,
  pause = () => new Promise((resolve) => setTimeout(resolve, POLL_MS)),
): Promise<Flow | null> {
  for (let polls = 0; polls < MAX_POLLS; polls += 1) {
    await pause()
    if (!isWaiting()) return null
    const flow = await read().catch(() => null)
    if (!flow || FINAL.includes(flow.status)) return flow
  }
  return null
}
