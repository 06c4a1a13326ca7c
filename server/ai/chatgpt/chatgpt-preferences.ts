import type { JsonRecord } from '../../../src/models/core/json.ts'
import type { DocumentStore } from '../../core/document-store.ts'
import { createAiPreferences } from '../ai-preferences.ts'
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

/** Whoever signs in has chosen the plan for the first brand. What it did for others finds its way by itself. */
export function followSignIn(store: Pick<DocumentStore, 'get' | 'put'>, settle: () => Promise<void>) {
  const preferencesOf = createAiPreferences(store)
  return {
    async onSignedIn() {
      const before = preferencesOf()
      const preferences = chatgptRoutingAfterSignIn(before)
      const { textProvider: aiProvider, textModel: aiModel } = preferences
      const standsInFor = { text: [], vision: [], image: [] }
      const settings: JsonRecord & { id: string } = {
        ...store.get('settings', 'main'),
        id: 'main',
        standsInFor,
      }
      // They take over again once the plan is signed out.
      const keys = [before.textProvider, before.imageProvider].filter((id) => id !== 'chatgpt')
      const keysBefore = keys.length > 0 ? keys : settings.keysBefore
      store.put('settings', { ...settings, ...preferences, aiProvider, aiModel, keysBefore })
      await settle()
    },
    onSignedOut: settle,
  }
}
