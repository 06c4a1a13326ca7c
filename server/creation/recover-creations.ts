import { DRAWING_CUT_OFF } from '../../src/models/creation/creation-job.ts'
import type { CreationFields, CreationRecords } from './creation-records.ts'

/**
 * Takes up what the end of the service has interrupted. No program of ours outlives it, so nothing is being drawn
 * any more; what was finished is on the creation, and its slideshow still knows which pictures it waits for.
 *
 * Pictures that were being drawn may have been paid for. Whether to ask for them again is their owner's decision.
 */
export function recoverCreations(
  records: CreationRecords,
  clearOwed: (draftId: string, jobId: string) => void,
): void {
  for (const job of records.list()) {
    const { id, status, execution, preparation, preparationRequested } = job
    const waiting: CreationFields = { token: null, imagesRunning: 0 }
    if (status === 'preparing') {
      const text = 'Vorbereitung nach Dienstneustart fortgesetzt.'
      records.write(id, text, { ...waiting, status: 'pending', preparationStage: null })
    } else if (status === 'pendingNative' && preparationRequested && !preparation) {
      const text = 'Gespeicherter Auftrag wird jetzt direkt fortgesetzt.'
      records.write(id, text, { ...waiting, status: 'pending', execution: 'native-direct' })
    } else if (status === 'pendingNative' && preparation?.status !== 'pending-native-images') {
      // Nobody works on it, and everyone else would wait for it.
      const errorDetail =
        'Diese Slideshow wurde mit einer früheren Version begonnen. Setze die Erstellung fort, um sie zu bekommen.'
      const ended: CreationFields = { ...waiting, status: 'blocked', error: 'earlier-version', errorDetail }
      records.write(id, errorDetail, ended)
    } else if (status === 'running' && execution === 'native-direct' && job.imagesRunning) {
      const text =
        'Native Ausführung nach Dienstneustart vorsichtshalber angehalten; Prozessstatus prüfen und ausdrücklich fortsetzen.'
      const errorDetail = 'Ob die Bilder fertig wurden, ist unklar. Gespeicherte Bilder bleiben erhalten.'
      const reason = { error: DRAWING_CUT_OFF, errorDetail, recovery: 'retry' } as const
      const ended: CreationFields = { ...waiting, status: 'blocked', nativeImageStatus: 'waiting', ...reason }
      records.write(id, text, ended)
      if (job.draftId) clearOwed(job.draftId, id)
    } else if (status === 'running' && execution === 'native-direct') {
      const text = 'Bilder werden nach Dienstneustart fortgesetzt. Fertige Bilder bleiben erhalten.'
      const isPrepared = preparation?.status === 'pending-native-images'
      records.write(id, text, { ...waiting, status: isPrepared ? 'pendingNative' : 'pending' })
    }
  }
}
