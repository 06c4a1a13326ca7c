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
      const preferences = chatgptRoutingAfterSignIn(preferencesOf())
      const { textProvider: aiProvider, textModel: aiModel } = preferences
      const standsInFor = { text: [], vision: [], image: [] }
      const settings = { ...store.get('settings', 'main'), id: 'main', standsInFor }
      store.put('settings', { ...settings, ...preferences, aiProvider, aiModel })
      await settle()
    },
    onSignedOut: settle,
  }
}
