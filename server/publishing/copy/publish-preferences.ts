import type { JsonRecord } from '../../../src/models/core/json.ts'
import type { DocumentStore } from '../../core/document-store.ts'

interface Preferences {
  id: string
  workspaceId: string
  /** The person's word that they may publish these pictures and texts needn't be asked again. */
  rightsRemembered: boolean
  rememberedAt: string | null
  updatedAt: string
}

export function readPublishPreferences(store: DocumentStore, workspaceId: string): JsonRecord {
  const stored = store.get<Preferences>('publish-preferences', workspaceId)
  const rightsRemembered = stored?.rightsRemembered === true
  return { rightsRemembered, rememberedAt: rightsRemembered ? (stored?.rememberedAt ?? null) : null }
}

export function rememberRights(
  store: DocumentStore,
  { workspaceId, remembered, now }: { workspaceId: string; remembered: boolean; now: string },
): JsonRecord {
  store.put('publish-preferences', {
    ...store.get<Preferences>('publish-preferences', workspaceId),
    id: workspaceId,
    workspaceId,
    rightsRemembered: remembered,
    rememberedAt: remembered ? now : null,
    updatedAt: now,
  })
  return readPublishPreferences(store, workspaceId)
}
