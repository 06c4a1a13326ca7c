import { isUnreachable } from '../../models/core/unreachable.ts'

/** Whether a request ended without an answer, so that nobody knows what it did. */
export function gotNoAnswer(error: unknown): boolean {
  const { name = '' } = error instanceof Error || error instanceof DOMException ? error : {}
  return isUnreachable(error) || name === 'TimeoutError' || name === 'AbortError'
}

/** The same film was on its way to YouTube with an earlier post, of which nobody knows whether it arrived. */
export const SHORT_MAY_BE_OUT =
  'Dieser Short kann schon auf YouTube sein und wurde nicht noch einmal gesendet. Fehlt er dort, wähle „Erneut senden / auf weiterem Kanal“.'
