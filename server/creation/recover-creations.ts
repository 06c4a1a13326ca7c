import { type CreationJob, DRAWING_CUT_OFF, isOpenCreation } from '../../src/models/creation/creation-job.ts'
import type { CreationFields, CreationRecords } from './creation-records.ts'

/** Whether to ask again for pictures that may have been paid for is their owner's decision. */
export const cutOff = {
  text: 'Native Ausführung nach Dienstneustart vorsichtshalber angehalten; Prozessstatus prüfen und ausdrücklich fortsetzen.',
  fields: {
    status: 'blocked',
    nativeImageStatus: 'waiting',
    error: DRAWING_CUT_OFF,
    errorDetail:
      'Ob die Bilder fertig wurden, ist unklar. Setzt du fort, entstehen fehlende neu und werden vielleicht noch einmal berechnet.',
    recovery: 'retry',
    token: null,
    imagesRunning: 0,
    isDrawing: false,
  } satisfies CreationFields,
}

/** In an older copy of the library: what it has yet to make may have been finished, and paid for, since. */
export function holdBackCreations(
  records: CreationRecords,
  clearOwed: (draftId: string, jobId: string) => void,
): void {
  const errorDetail =
    'Deine Bibliothek ist vielleicht eine Kopie, und diese Slideshow schon fertig und berechnet.'
  for (const job of records.list().filter(isOpenCreation)) {
    records.write(job.id, errorDetail, { ...cutOff.fields, errorDetail })
    if (job.draftId) clearOwed(job.draftId, job.id)
  }
}

/** For pictures that never arrived. Where only stickers are left, the slideshow is worth more than the price of one. */
export function mayHavePaid({ imagesRunning, isDrawing, imageCount, imageTotal }: CreationJob): boolean {
  const areAllThere = Boolean(imageTotal) && imageCount === imageTotal
  return Boolean(imagesRunning || (isDrawing && !areAllThere))
}

/**
 * Takes up what the end of the service has interrupted. No program of ours outlives it, so nothing is being drawn
 * any more; what was finished is on the creation, and its slideshow still knows which pictures it waits for.
 */
export function recoverCreations(
  records: CreationRecords,
  clearOwed: (draftId: string, jobId: string) => void,
): void {
  for (const job of records.list()) {
    const { id, status, execution, preparation, preparationRequested } = job
    const isPrepared = preparation?.status === 'pending-native-images'
    const waiting: CreationFields = { token: null, imagesRunning: 0, isDrawing: false }
    if (status === 'preparing') {
      const text = 'Vorbereitung nach Dienstneustart fortgesetzt.'
      const drawingCutOff = job.drawingCutOff || mayHavePaid(job)
      records.write(id, text, { ...waiting, status: 'pending', preparationStage: null, drawingCutOff })
    } else if (status === 'pendingNative' && preparationRequested && !preparation) {
      const text = 'Gespeicherter Auftrag wird jetzt direkt fortgesetzt.'
      records.write(id, text, { ...waiting, status: 'pending', execution: 'native-direct' })
    } else if (status === 'pendingNative' && !isPrepared) {
      // Nobody works on it, and everyone else would wait for it.
      const errorDetail =
        'Diese Slideshow wurde mit einer früheren Version begonnen. Setze die Erstellung fort, um sie zu bekommen.'
      const ended: CreationFields = { ...waiting, status: 'blocked', error: 'earlier-version', errorDetail }
      records.write(id, errorDetail, ended)
    } else if (
      ['pendingNative', 'running'].includes(status) &&
      execution === 'native-direct' &&
      mayHavePaid(job)
    ) {
      records.write(id, cutOff.text, cutOff.fields)
      if (job.draftId) clearOwed(job.draftId, id)
    } else if (status === 'running' && execution === 'native-direct') {
      const text = 'Bilder werden nach Dienstneustart fortgesetzt. Fertige Bilder bleiben erhalten.'
      records.write(id, text, { ...waiting, status: isPrepared ? 'pendingNative' : 'pending' })
    }
  }
}
