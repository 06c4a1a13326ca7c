import { messageOf } from '../models/core/app-error.ts'
import { showToast, type ToastInput } from './toast-stack.ts'

/**
 * A notice with the way back. Where that fails, as on a phone without a connection, it is offered until it has led there:
 * nobody else has what was taken away. The message names it as `{topic}`.
 */
export function offerUndo(
  message: string,
  topic: string,
  takeBack: () => Promise<unknown>,
  look: Partial<ToastInput> = {},
): void {
  const undo = () =>
    void takeBack().catch((error: unknown) =>
      showToast({
        name: topic,
        message: messageOf(error),
        tone: 'error',
        duration: Number.POSITIVE_INFINITY,
        action: { label: 'Erneut versuchen', onClick: undo },
      }),
    )
  showToast({ ...look, message, values: { topic }, action: { label: 'Rückgängig', onClick: undo } })
}
