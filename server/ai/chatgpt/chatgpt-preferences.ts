import type { JsonRecord } from '../../../src/models/core/json.ts'
import type { DocumentStore } from '../../core/document-store.ts'
import { type AiPreferences, createAiPreferences } from '../ai-preferences.ts'
import { CODEX_MODEL } from '../codex/codex-models.ts'
import { NO_MOVES, planTasksOf } from '../task-routing.ts'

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

  function writeFirstBrand(preferences: AiPreferences, moves: object = NO_MOVES): void {
    const settings = { ...store.get('settings', 'main'), id: 'main', ...moves }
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
        const main = preferencesOf()
        const mainTasks = planTasksOf(main)
        if (mainTasks.length > 0) {
          writeFirstBrand(chatgptRoutingAfterSignOut(main), { ...NO_MOVES, planTasks: mainTasks })
        }
        for (const own of store.list<JsonRecord & { id: string }>('workspace-ai')) {
          const planTasks = planTasksOf(own)
          if (planTasks.length > 0) {
            store.put('workspace-ai', { ...chatgptRoutingAfterSignOut(own), planTasks })
          }
        }
      })
    },
  }
}
