import { planDraws } from '../../src/models/ai/chatgpt-status.ts'
import type { GenerateSelected } from '../../src/models/ai/structured-task.ts'
import { messageOf } from '../../src/models/core/app-error.ts'
import { type JsonRecord, listOf } from '../../src/models/core/json.ts'
import { textForm } from '../../src/models/core/text.ts'
import type { ProviderCredentialStore } from '../core/provider-credentials.ts'
import type { RouteHandler } from '../core/request-road.ts'
import type { ServiceCore } from '../core/service-core.ts'
import { createAiChoice } from './ai-choice.ts'
import { type AiTasks, createAiDispatch, type GenerateCommercialImage } from './ai-dispatch.ts'
import { codexRouteOf, createAiPreferences } from './ai-preferences.ts'
import { type AiProviderRoutesOptions, createAiProviderRoutes } from './ai-provider-routes.ts'
import { type AiRouter, createAiRouter, withChatGPTRoute } from './ai-router.ts'
import type { CodexRoute, SpeedStep } from './ai-speed.ts'
import { createChatGPTRoute } from './chatgpt/chatgpt-routes.ts'
import { type ChatGPTCodex, createChatGPTCodex } from './chatgpt/chatgpt-runtime.ts'
import type { RefusedSignIn } from './chatgpt/chatgpt-status.ts'
import { NATIVE_IMAGE_CONCURRENCY } from './codex/codex-images.ts'
import { createImageLimitRoutes, type ImageLimitRoutesOptions } from './image-limit.ts'
import {
  createImageLimiter,
  isDeclinedImage,
  isRetryableImageError,
  requestWhenTaken,
  requestWithSlot,
} from './image-pool.ts'
import { createOnDeviceIntel } from './on-device/on-device-client.ts'
import { withOnDeviceRoute } from './on-device/on-device-dispatch.ts'
import { resolveOnDeviceBinary } from './on-device/on-device-helper.ts'
import { createOnDeviceRoutes, onDeviceEnabled } from './on-device/on-device-routes.ts'
import { type Connected, createTaskRouting, type TaskRoutingOptions } from './task-routing.ts'
import { createVoiceRoutes } from './voice-routes.ts'

/** Every open window hears when it changes. Once it is taken again, what others did for the plan comes back. */
function refusedSignIn({ get, put }: ServiceCore['store'], settle: () => Promise<void>): RefusedSignIn {
  const known = () => textForm(get('ai-connection', 'chatgpt')?.refused) || null
  return {
    get: known,
    set(refused) {
      const isTakenAgain = known() !== null && refused === null
      put('ai-connection', { id: 'chatgpt', refused })
      if (isTakenAgain) settle().catch((error) => console.error('AI tasks not moved:', messageOf(error)))
    },
  }
}

interface AiOptions
  extends Pick<AiProviderRoutesOptions, 'workspaceFor' | 'connections'>,
    Pick<TaskRoutingOptions, 'onSettled'>,
    Pick<ImageLimitRoutesOptions, 'photos'> {
  core: ServiceCore
  credentials: ProviderCredentialStore
  tasks: AiTasks
}

export interface Ai {
  generateSelected: GenerateSelected
  /** The same, except that this computer reads the slides of a template first where it can. */
  generateReadingFirst: GenerateSelected
  generateCommercialImage: GenerateCommercialImage
  /** The same for one that belongs to no creation: it waits where the provider says for how long. */
  generateSingleImage: GenerateCommercialImage
  /** For timing records: how the ChatGPT plan does a step for a brand. Null when another provider does it. */
  codexRouteFor(
    workspaceId: string,
    step: SpeedStep,
    options?: { kind?: 'text' | 'vision' | 'image'; mode?: string },
  ): CodexRoute | null
  /** Whether the user's ChatGPT plan is there to look at pictures for a brand. */
  planSees(workspaceId: string): Promise<boolean>
  /** The plan's quick answer to a question with pictures. Unchecked. */
  askPlan(request: { prompt: string; responseSchema: JsonRecord; images: string[] }): Promise<unknown>
  imagePool: typeof imagePool
  router: AiRouter
  routes: RouteHandler[]
}

/** How many pictures of one creation are asked for at a time, and how often. */
const imagePool = {
  createLimiter: createImageLimiter,
  request: requestWithSlot,
  isRetryable: isRetryableImageError,
  isDeclined: isDeclinedImage,
  concurrency: NATIVE_IMAGE_CONCURRENCY,
}

export function createAi({ core, credentials, tasks, workspaceFor, onSettled, ...others }: AiOptions): Ai {
  const { data, now, root, store } = core
  const preferencesOf = createAiPreferences(store)
  const routing = createTaskRouting({ store, preferencesOf, connected, onSettled })
  const chatgpt: ChatGPTCodex = createChatGPTCodex({
    data,
    root,
    refusedSignIn: refusedSignIn(store, routing.settle),
    onSignedIn: () => routing.onSignedIn(),
    onSignedOut: () => routing.settle(),
  })
  const router = withChatGPTRoute(createAiRouter({ credentials }), chatgpt)

  /** While the keychain is locked, its keys are only out of reach: their tasks stay with them. */
  const keysBefore = (): Record<string, boolean> =>
    Object.fromEntries(listOf(store.get('ai-connection', 'providers')?.connected).map((id) => [id, true]))

  async function connected(): Promise<Connected> {
    const [keys, { signedIn, plan }, keepsSignIn] = await Promise.all([
      credentials.configured().catch(keysBefore),
      chatgpt.status(),
      chatgpt.keepsSignIn(),
    ])
    // Its tasks stay with a plan that can't answer though nobody signed out.
    const isPlanThere = signedIn || keepsSignIn
    const providers = Object.entries({ ...keys, chatgpt: isPlanThere }).flatMap(([id, isThere]) =>
      isThere ? id : [],
    )
    const tested = (id: string) => (id === 'chatgpt' ? null : credentials.lastTest(id))
    const isRefused = (id: string) =>
      id === 'chatgpt' ? !signedIn : tested(id)?.valid === false || tested(id)?.isSpent === true
    const isDrawless = (id: string) =>
      id === 'chatgpt' ? signedIn && !planDraws(plan) : tested(id)?.writesOnly === true
    return {
      providers: new Set(providers),
      refused: new Set(providers.filter(isRefused)),
      drawless: new Set(providers.filter(isDrawless)),
    }
  }

  const choiceFor = createAiChoice(store)
  const shared = { store, credentials, preferencesOf, workspaceFor }
  const intel = createOnDeviceIntel({
    binary: resolveOnDeviceBinary(root),
    enabled: () => onDeviceEnabled(store),
  })
  const dispatch = createAiDispatch({ data, router, preferencesOf, choiceFor, tasks })
  return {
    ...dispatch,
    generateSingleImage: (request) =>
      requestWhenTaken({
        signal: request.signal,
        request: () => dispatch.generateCommercialImage(request),
      }),
    generateReadingFirst: withOnDeviceRoute(dispatch.generateSelected, intel),
    codexRouteFor: (workspaceId, step, options) => codexRouteOf(preferencesOf(workspaceId), step, options),
    async planSees(workspaceId) {
      if (preferencesOf(workspaceId).visionProvider !== 'chatgpt') return false
      const { signedIn } = await chatgpt.quickStatus().catch(() => ({ signedIn: false }))
      return signedIn
    },
    async askPlan({ prompt, responseSchema, images }) {
      const request = { provider: 'chatgpt', prompt, responseSchema, images, effort: 'low' } as const
      return (await router.generate(request)).result
    },
    imagePool,
    router,
    routes: [
      createChatGPTRoute(chatgpt),
      createAiProviderRoutes({ ...shared, router, routing, chatgpt, choiceFor, ...others }),
      createVoiceRoutes({ ...shared, data, now }),
      createImageLimitRoutes({ store, now, ...others }),
      createOnDeviceRoutes({ store, data, intel, now }),
    ],
  }
}
