import type { CreationFields, CreationRecords } from './creation-records.ts'

/**
 * Takes up what the end of the service has interrupted. No program of ours outlives it, so nothing is being drawn
 * any more; what was finished is on the creation, and its slideshow still knows which pictures it waits for.
 */
export function recoverCreations(records: CreationRecords): void {
  for (const { id, status, execution, preparation, preparationRequested } of records.list()) {
    const waiting: CreationFields = { token: null, imagesRunning: 0 }
    if (status === 'preparing') {
      const text = 'Vorbereitung nach Dienstneustart fortgesetzt.'
      records.write(id, text, { ...waiting, status: 'pending', preparationStage: null })
    } else if (status === 'pendingNative' && preparationRequested && !preparation) {
      const text = 'Gespeicherter Auftrag wird jetzt direkt fortgesetzt.'
      records.write(id, text, { ...waiting, status: 'pending', execution: 'native-direct' })
    } else if (status === 'running' && execution === 'native-direct') {
      const text = 'Bilder werden nach Dienstneustart fortgesetzt. Fertige Bilder bleiben erhalten.'
      const isPrepared = preparation?.status === 'pending-native-images'
      records.write(id, text, { ...waiting, status: isPrepared ? 'pendingNative' : 'pending' })
    }
  }
}
