import type { JsonRecord } from '../../src/models/core/json.ts'
import { LEGACY_WORKSPACE_ID, normalizeWorkspaceId } from '../../src/models/workspace/workspaces.ts'
import type { DocumentStore } from '../core/document-store.ts'
import { type AiProvider, findProvider, PROVIDER_CATALOG, type ProviderId } from './providers/catalog.ts'

/** The provider and text model that a brand works with. */
export interface AiChoice {
  provider: ProviderId
  model: string
}

export function createAiChoice(store: Pick<DocumentStore, 'get'>): (workspaceId?: string) => AiChoice {
  return (workspaceId = LEGACY_WORKSPACE_ID) => {
    const id = normalizeWorkspaceId(workspaceId)
    const main = choose(store.get('settings', 'main'), PROVIDER_CATALOG.openai)
    if (id === LEGACY_WORKSPACE_ID) return main
    const own = store.get('workspace-ai', id)
    const choice = choose(own, PROVIDER_CATALOG[main.provider])
    const takesMainModel = choice.provider === main.provider && choice.model !== own?.aiModel
    return takesMainModel ? main : choice
  }
}

function choose(stored: JsonRecord | null, fallback: AiProvider): AiChoice {
  const provider = findProvider(stored?.aiProvider) ?? fallback
  const model = provider.models.find((known) => known === stored?.aiModel) ?? provider.models[0] ?? ''
  return { provider: provider.id, model }
}

/** A stored choice that this build no longer offers becomes one that it does. */
export function repairedAiChoice(settings: JsonRecord): { aiProvider: ProviderId; aiModel: string } {
  const stored = findProvider(settings.aiProvider)
  const usable = stored?.capabilities.text ? settings : { ...settings, aiProvider: 'chatgpt' }
  const { provider, model } = choose(usable, PROVIDER_CATALOG.chatgpt)
  return { aiProvider: provider, aiModel: model }
}
