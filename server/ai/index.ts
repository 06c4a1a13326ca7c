import type { GenerateSelected } from '../../src/models/ai/structured-task.ts'
import type { ProviderCredentialStore } from '../core/provider-credentials.ts'
import type { ServiceCore } from '../core/service-core.ts'
import { createAiChoice } from './ai-choice.ts'
import { type AiTasks, createAiDispatch, type GenerateCommercialImage } from './ai-dispatch.ts'
import { createAiPreferences, type ReadAiPreferences } from './ai-preferences.ts'
import { type AiRouter, createAiRouter, withChatGPTRoute } from './ai-router.ts'
import type { ChatGPTPlan } from './chatgpt/chatgpt-plan.ts'

interface AiOptions {
  core: ServiceCore
  credentials: ProviderCredentialStore
  chatgpt: ChatGPTPlan
  tasks: AiTasks
}

export interface Ai {
  generateSelected: GenerateSelected
  generateCommercialImage: GenerateCommercialImage
  preferencesOf: ReadAiPreferences
  router: AiRouter
}

export function createAi({ core, credentials, chatgpt, tasks }: AiOptions): Ai {
  const { data, store } = core
  const router = withChatGPTRoute(createAiRouter({ credentials }), chatgpt)
  const preferencesOf = createAiPreferences(store)
  const choiceFor = createAiChoice(store)
  return { ...createAiDispatch({ data, router, preferencesOf, choiceFor, tasks }), preferencesOf, router }
}
