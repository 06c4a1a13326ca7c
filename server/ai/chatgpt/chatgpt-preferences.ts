import type { JsonRecord } from '../../../src/models/core/json.ts'
import type { DocumentStore } from '../../core/document-store.ts'
import { type AiPreferences, createAiPreferences } from '../ai-preferences.ts'
import { CODEX_MODEL } from '../codex/codex-models.ts'

const planChoice = {
  textProvider: 'chatgpt',
  textModel: CODEX_MODEL,
  visionProvider: 'chatgpt',
  visionModel: CODEX_MODEL,
  imageProvider: 'chatgpt',
  imageModel: 'chatgpt-image',
}

export function chatgptRoutingAfterSignIn<Preferences extends object>(preferences: Preferences) {
  return { ...preferences, ...planChoice }
}

const fallback = { provider: 'openai', model: 'gpt-6-luna', imageModel: 'gpt-image-2.5-flare' }

/** Moves everything that ran on the plan to the fallback, and nothing else. */
export function chatgptRoutingAfterSignOut<Preferences extends JsonRecord | AiPreferences>(
  preferences: Preferences,
): Preferences {
  const { textProvider, visionProvider, imageProvider } = preferences
  const { provider, model, imageModel } = fallback
  return {
    ...preferences,
    ...(textProvider === 'chatgpt' && { textProvider: provider, textModel: model }),
    ...(visionProvider === 'chatgpt' && { visionProvider: provider, visionModel: model }),
    ...(imageProvider === 'chatgpt' && { imageProvider: provider, imageModel }),
  }
}

/**
 * The AI preferences follow the plan's sign-in: into use for the first brand, out of use for every brand. `settle` then
 * finds those that still wait for a provider that is gone.
 */
export function followSignIn(
  store: Pick<DocumentStore, 'get' | 'list' | 'put' | 'transaction'>,
  settle: () => Promise<void>,
) {
  const preferencesOf = createAiPreferences(store)

  function writeFirstBrand(preferences: AiPreferences): void {
    const settings = { ...store.get('settings', 'main'), id: 'main', movedFrom: null }
    const { textProvider: aiProvider, textModel: aiModel } = preferences
    store.put('settings', { ...settings, ...preferences, aiProvider, aiModel })
  }

  return {
    async onSignedIn() {
      writeFirstBrand(chatgptRoutingAfterSignIn(preferencesOf()))
      await settle()
    },
    async onSignedOut() {
      await settle()
      // Where nothing else can answer, the tasks wait for a key of the usual provider.
      store.transaction(() => {
        if (usesPlan(preferencesOf())) writeFirstBrand(chatgptRoutingAfterSignOut(preferencesOf()))
        for (const own of store.list<JsonRecord & { id: string }>('workspace-ai')) {
          if (usesPlan(own)) store.put('workspace-ai', chatgptRoutingAfterSignOut(own))
        }
      })
    },
  }
}

function usesPlan({ textProvider, visionProvider, imageProvider }: JsonRecord | AiPreferences): boolean {
  return [textProvider, visionProvider, imageProvider].includes('chatgpt')
}
