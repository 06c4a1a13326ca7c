import { AppError } from '../models/core/app-error.ts'
import { desktopBridge } from './desktop-bridge.ts'
import { apiRequest } from './json-request.ts'

/** Stops a publication that is being sent, with all its channels that have yet to go out. */
export async function stopSending({ id, workspaceId }: { id: string; workspaceId?: string }): Promise<void> {
  const stop = desktopBridge()?.cancelPublication
  if (!stop) return
  const { reason } = await stop({ publicationId: id })
  if (reason === 'sending') {
    throw new AppError('Wird gerade gesendet und lässt sich nicht mehr abbrechen.')
  }
  if (reason !== 'not-running') return
  // The program that was sending has been restarted since.
  await apiRequest(
    `publications/${encodeURIComponent(id)}/desktop-abandon`,
    { workspaceId },
    { workspaceId, failure: 'Die Aktion konnte nicht ausgeführt werden.' },
  )
}
