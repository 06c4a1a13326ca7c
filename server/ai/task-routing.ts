import { type JsonRecord, listOf } from '../../src/models/core/json.ts'
import { LEGACY_WORKSPACE_ID } from '../../src/models/workspace/workspaces.ts'
import type { DocumentStore } from '../core/document-store.ts'
import type { AiPreferences, ReadAiPreferences } from './ai-preferences.ts'
import { type AiProvider, findProvider, PROVIDER_CATALOG, type ProviderId } from './providers/catalog.ts'

/** What can answer now. */
export interface Connected {
  providers: ReadonlySet<string>
  /** Not every ChatGPT plan makes pictures. */
  planDraws: boolean
}

const tasks = [
  { kind: 'text', able: ({ capabilities }: AiProvider) => capabilities.text },
  { kind: 'vision', able: ({ capabilities }: AiProvider) => capabilities.vision },
  { kind: 'image', able: ({ capabilities }: AiProvider) => capabilities.imageGeneration },
] as const

/** The changes that bring every task to a provider that can do it; null where none is needed or none helps. */
export function movedTasks(
  preferences: AiPreferences,
  { providers, planDraws }: Connected,
): (Partial<AiPreferences> & { movedFrom: string | null }) | null {
  const changes: Partial<AiPreferences> = {}
  let movedFrom = ''
  for (const { kind, able } of tasks) {
    const canAnswer = (provider: AiProvider | undefined) =>
      provider !== undefined &&
      providers.has(provider.id) &&
      able(provider) &&
      (kind !== 'image' || provider.id !== 'chatgpt' || planDraws)
    const current = preferences[`${kind}Provider`]
    if (canAnswer(findProvider(current))) continue
    // In the order in which they are shown.
    const next = Object.values(PROVIDER_CATALOG).find(canAnswer)
    if (!next) continue
    changes[`${kind}Provider`] = next.id
    changes[`${kind}Model`] = (kind === 'image' ? next.imageModels : next.models)?.[0] ?? ''
    if (!providers.has(current)) movedFrom ||= current
  }
  return Object.keys(changes).length > 0 ? { ...changes, movedFrom: movedFrom || null } : null
}

interface TaskRoutingOptions {
  store: DocumentStore
  preferencesOf: ReadAiPreferences
  connected(): Promise<Connected>
}

export interface TaskRouting {
  /** Called whenever a provider came or went. */
  settle(): Promise<void>
  /** The provider that a brand's tasks were taken from, until it is back or somebody chooses anew. */
  movedFrom(workspaceId: string): ProviderId | null
}

/** Keeps the tasks of all brands with providers that can answer. */
export function createTaskRouting({ store, preferencesOf, connected }: TaskRoutingOptions): TaskRouting {
  return {
    async settle() {
      const able = await connected()
      // Every open window hears that something came or went.
      store.put('ai-connection', { id: 'providers', connected: [...able.providers] })
      store.transaction(() => {
        const main = movedTasks(preferencesOf(), able)
        if (main) {
          const { textProvider: aiProvider, textModel: aiModel } = { ...preferencesOf(), ...main }
          store.put('settings', {
            ...store.get('settings', 'main'),
            id: 'main',
            ...main,
            aiProvider,
            aiModel,
          })
        }
        for (const own of store.list<JsonRecord & { id: string }>('workspace-ai')) {
          const moved = movedTasks(preferencesOf(own.id), able)
          if (moved) store.put('workspace-ai', { ...own, ...moved })
        }
      })
    },
    movedFrom(workspaceId) {
      const isFirst = workspaceId === LEGACY_WORKSPACE_ID
      const own = isFirst ? null : store.get('workspace-ai', workspaceId)
      // A brand without a choice of its own follows the first one.
      const chosen = own?.textProvider || own?.imageProvider ? own : store.get('settings', 'main')
      const from = findProvider(chosen?.movedFrom)?.id
      const isBack = listOf(store.get('ai-connection', 'providers')?.connected).includes(from)
      return from && !isBack ? from : null
    },
  }
}
