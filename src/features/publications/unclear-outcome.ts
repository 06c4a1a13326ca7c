import { isUnreachable } from '../../models/core/unreachable.ts'

/** Whether a request ended without an answer, so that nobody knows what it did. */
export function gotNoAnswer(error: unknown): boolean {
  const { name = '' } = error instanceof Error || error instanceof DOMException ? error : {}
  return isUnreachable(error) || name === 'TimeoutError' || name === 'AbortError'
}
