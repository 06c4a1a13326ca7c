import { AppError } from '../models/core/app-error.ts'
import { desktopBridge } from './desktop-bridge.ts'
import { apiRequest } from './json-request.ts'

/** Stops a publication that is being sent, with all that has yet to go out. */
export async function stopSending({ id, workspaceId }: { id: string; workspaceId?: string }): Promise<void> {
  const answer = await desktopBridge()?.cancelPublication?.({ publicationId: id })
  if (answer?.reason === 'sending') {
    throw new AppError('Wird gerade gesendet und lässt sich nicht mehr abbrechen.')
  }
  if (answer?.cancelling) return
  // The program that was sending is done with it or has been restarted since, but its Short may still go out.
  await apiRequest(
    `publications/${encodeURIComponent(id)}/desktop-abandon`,
    { workspaceId },
    { workspaceId, failure: 'Die Aktion konnte nicht ausgeführt werden.' },
  )
}
