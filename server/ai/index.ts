import type { GenerateSelected } from '../../src/models/ai/structured-task.ts'
import type { ProviderCredentialStore } from '../core/provider-credentials.ts'
import type { RouteHandler } from '../core/request-road.ts'
import type { ServiceCore } from '../core/service-core.ts'
import { createAiChoice } from './ai-choice.ts'
import { type AiTasks, createAiDispatch, type GenerateCommercialImage } from './ai-dispatch.ts'
import { createAiPreferences, type ReadAiPreferences } from './ai-preferences.ts'
import { type AiProviderRoutesOptions, createAiProviderRoutes } from './ai-provider-routes.ts'
import { type AiRouter, createAiRouter, withChatGPTRoute } from './ai-router.ts'
import type { ChatGPTPlan } from './chatgpt/chatgpt-plan.ts'
import { createImageLimitRoutes, type ImageLimitRoutesOptions } from './image-limit.ts'
import { createVoiceRoutes } from './voice-routes.ts'

interface AiOptions
  extends Pick<AiProviderRoutesOptions, 'workspaceFor' | 'connections'>,
    Pick<ImageLimitRoutesOptions, 'photos'> {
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
  routes: RouteHandler[]
}

export function createAi({ core, credentials, chatgpt, tasks, workspaceFor, ...others }: AiOptions): Ai {
  const { data, now, store } = core
  const router = withChatGPTRoute(createAiRouter({ credentials }), chatgpt)
  const preferencesOf = createAiPreferences(store)
  const choiceFor = createAiChoice(store)
  const shared = { store, credentials, preferencesOf, workspaceFor }
  return {
    ...createAiDispatch({ data, router, preferencesOf, choiceFor, tasks }),
    preferencesOf,
    router,
    routes: [
      createAiProviderRoutes({ ...shared, router, chatgpt, choiceFor, ...others }),
      createVoiceRoutes({ ...shared, data, now }),
      createImageLimitRoutes({ store, now, ...others }),
    ],
  }
}
