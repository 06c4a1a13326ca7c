import { AppError } from '../../src/models/core/app-error.ts'
import { deepFreeze } from '../../src/models/core/deep-freeze.ts'
import type { JsonRecord } from '../../src/models/core/json.ts'
import type { KeyProvider, KeyTest, ProviderCredentialStore } from '../core/provider-credentials.ts'
import type { CodexRoute } from './ai-speed.ts'
import { routedModelError } from './chatgpt/chatgpt-errors.ts'
import type { ChatGPTPlan, PlanImageRequest, PlanTextRequest } from './chatgpt/chatgpt-plan.ts'
import type { CodexEffort } from './codex/codex-models.ts'
import {
  type AiProvider,
  PROVIDER_CATALOG,
  type ProviderId,
  providerFor,
  resolveImageModel,
  resolveModel,
} from './providers/catalog.ts'
import { type ImageRequest, requestImage } from './providers/images.ts'
import { testProviderCredential } from './providers/key-test.ts'
import { type ProviderCallOptions, ProviderHttpError } from './providers/provider-request.ts'
import { requestStructured } from './providers/structured.ts'

/** What anyone may know about a provider; no addresses. */
export interface PublicProvider
  extends Pick<AiProvider, 'id' | 'name' | 'auth' | 'models' | 'modelDetails' | 'capabilities' | 'routing'> {
  imageModels: readonly string[]
  voiceModels: readonly string[]
  subscription: boolean
}

export interface ProviderStatus extends PublicProvider {
  available: boolean
  authenticated: boolean
  credential: { configured: boolean; validated: boolean; lastTestedAt: string | null }
}

export interface RoutedTextRequest {
  provider: string
  model?: string
  prompt: string
  responseSchema?: JsonRecord
  images?: readonly string[]
  // Only the ChatGPT plan follows these:
  agentFast?: boolean
  effort?: CodexEffort
  codexRoute?: CodexRoute
}

export interface RoutedAnswer {
  /** Unchecked. */
  result: unknown
  engine: ProviderId
  provider: ProviderId
  model: string
  effort?: CodexEffort
}

export interface RoutedImageRequest extends Omit<ImageRequest, 'apiKey' | keyof ProviderCallOptions> {
  /** Only the ChatGPT plan follows it. */
  orchestrator?: CodexRoute
}

export interface RoutedImage {
  bytes: Buffer
  mime: 'image/png' | 'image/jpeg'
  provider: string
  model: string
  timing?: JsonRecord
}

/** Takes requests to the provider that they name. */
export interface AiRouter {
  catalog(): readonly PublicProvider[]
  status(): Promise<{ providers: ProviderStatus[] }>
  /** Tests the given key, else the stored one. */
  test(provider: string, options?: KeyTestOptions): Promise<{ provider: ProviderId; valid: boolean }>
  generate(request: RoutedTextRequest, options?: ProviderCallOptions): Promise<RoutedAnswer>
  generateImage(request: RoutedImageRequest, options?: ProviderCallOptions): Promise<RoutedImage>
}

type KeyUse = 'texts' | 'pictures'

interface KeyTestOptions extends Pick<ProviderCallOptions, 'fetchImpl' | 'timeoutMs'> {
  apiKey?: string
}

interface AiRouterOptions {
  credentials: Pick<ProviderCredentialStore, 'get' | 'markTested' | 'lastTest' | 'details'>
  request?: typeof requestStructured
  image?: typeof requestImage
  testCredential?: typeof testProviderCredential
}

const publicCatalog: readonly PublicProvider[] = deepFreeze(
  Object.values(PROVIDER_CATALOG).map(({ endpoint: _text, imageEndpoint: _image, ...provider }) => ({
    ...provider,
    imageModels: provider.imageModels ?? [],
    voiceModels: provider.voiceModels ?? [],
    subscription: provider.subscription === true,
  })),
)

/** The providers that the user pays with a key of their own. */
export function createAiRouter({
  credentials,
  request = requestStructured,
  image = requestImage,
  testCredential = testProviderCredential,
}: AiRouterOptions): AiRouter {
  async function storedKey({ id, name }: AiProvider): Promise<string> {
    const apiKey = id === 'chatgpt' ? null : await credentials.get(id)
    if (!apiKey) {
      const message = `Für ${name} ist noch kein API-Key hinterlegt.`
      throw new AppError(message, { code: 'AI_KEY_MISSING', details: { recovery: 'connect' } })
    }
    return apiKey
  }

  /** It may have been replaced while its provider thought about it. */
  const isStillStored = async ({ id }: AiProvider, apiKey: string) =>
    (await credentials.get(id).catch(() => apiKey)) === apiKey

  /** The keys that were refused, and for what. */
  const refused = new Map<ProviderId, { apiKey: string; use: KeyUse; writes?: true }>()

  /** What a provider says of a key while it works counts as a test of it. */
  async function withStoredKey<T>(
    entry: AiProvider,
    use: KeyUse,
    work: (apiKey: string) => Promise<T>,
  ): Promise<T> {
    const apiKey = await storedKey(entry)
    const before = credentials.lastTest(entry.id)
    try {
      const answer = await work(apiKey)
      // Pictures are made several at a time: the others may have found out since that the key is no good any more.
      if (credentials.lastTest(entry.id) !== before) return answer
      const refusal = refused.get(entry.id)
      const writesOnly = refusal?.apiKey === apiKey && refusal.use === 'pictures' && use === 'texts'
      if (writesOnly) {
        if (!refusal.writes) credentials.markTested(entry.id, true, { writesOnly: true })
        refusal.writes = true
      } else {
        refused.delete(entry.id)
        const test = credentials.lastTest(entry.id)
        if (isRefused(test, use) || test?.isSpent) credentials.markTested(entry.id, true)
      }
      return answer
    } catch (error) {
      const isRefusal = error instanceof ProviderHttpError && error.providerStatus === 401
      const isSpent = error instanceof ProviderHttpError && error.isSpent
      if ((isRefusal || isSpent) && (await isStillStored(entry, apiKey))) {
        if (isRefusal) {
          refused.set(entry.id, { apiKey, use })
          credentials.markTested(entry.id, false)
        } else if (!credentials.lastTest(entry.id)?.isSpent) {
          credentials.markTested(entry.id, true, { isSpent: true })
        }
      }
      throw error
    }
  }

  return {
    catalog: () => publicCatalog,

    async status() {
      const details = new Map(Object.entries(await credentials.details()))
      const providers = publicCatalog.map((provider) => {
        const credential = details.get(provider.id) ?? noCredential
        const { configured } = credential
        return { ...provider, available: configured, authenticated: configured, credential }
      })
      return { providers }
    },

    async test(id, { apiKey, ...options } = {}) {
      const entry = providerFor(id)
      const key = apiKey || (await storedKey(entry))
      const provider = entry.id as KeyProvider
      // The result of a key that isn't stored says nothing about the one that is.
      const note = async (valid: boolean) => {
        if (!apiKey && (await isStillStored(entry, key))) credentials.markTested(provider, valid)
      }
      try {
        await testCredential({ provider, apiKey: key, ...options })
      } catch (error) {
        if (error instanceof AppError && error.code === 'AI_CREDENTIAL_INVALID') await note(false)
        throw error
      }
      await note(true)
      return { provider, valid: true }
    },

    async generate({ provider: id, model: asked, prompt, responseSchema, images }, options) {
      const entry = providerFor(id)
      const provider = entry.id
      const model = resolveModel(entry, asked)
      const asking = { ...options, provider, model, prompt, responseSchema, images }
      const result = await withStoredKey(entry, 'texts', (apiKey) => request({ ...asking, apiKey }))
      return { result, engine: provider, provider, model }
    },

    async generateImage({ orchestrator: _plan, ...picture }, options) {
      const entry = providerFor(picture.provider)
      const model = resolveImageModel(entry, picture.model)
      return withStoredKey(entry, 'pictures', (apiKey) => image({ ...options, ...picture, model, apiKey }))
    },
  }
}

const isRefused = (test: KeyTest | null, use: KeyUse) =>
  Boolean(test) && (test?.writesOnly ? use === 'pictures' : test?.valid === false)

const noCredential: ProviderStatus['credential'] = {
  configured: false,
  validated: false,
  lastTestedAt: null,
}

/** Adds the user's ChatGPT plan to a router; every other provider passes through unchanged. */
export function withChatGPTRoute(router: AiRouter, chatgpt: ChatGPTPlan): AiRouter {
  const isPlan = (provider: string) => provider.toLowerCase() === 'chatgpt'
  return {
    catalog: router.catalog,

    async status() {
      const [{ providers }, { available, signedIn }] = await Promise.all([
        router.status(),
        chatgpt.quickStatus().catch(() => ({ available: false, signedIn: false })),
      ])
      const credential = { configured: signedIn, validated: signedIn, lastTestedAt: null }
      return {
        providers: providers.map((provider) =>
          isPlan(provider.id) ? { ...provider, available, authenticated: signedIn, credential } : provider,
        ),
      }
    },

    async test(provider, options) {
      if (!isPlan(provider)) return router.test(provider, options)
      const { signedIn } = await chatgpt.status({ force: true })
      return { provider: 'chatgpt', valid: signedIn }
    },

    async generate(request, options) {
      if (!isPlan(request.provider)) return router.generate(request, options)
      const { prompt, responseSchema, images, agentFast, effort, codexRoute } = request
      const route = agentFast ? undefined : codexRoute
      const content: PlanTextRequest = { prompt, responseSchema, images }
      const result = await chatgpt
        .generate(
          route
            ? { ...content, ...route, routed: true }
            : { ...content, agentFast, effort: effort === 'low' ? effort : undefined },
          planOptions(options),
        )
        .catch((error) => {
          throw route ? routedModelError(error, route.model) : error
        })
      const model = agentFast ? 'gpt-6-luna' : (route?.model ?? 'gpt-6-astra')
      return { result, engine: 'chatgpt', provider: 'chatgpt', model, ...(route && { effort: route.effort }) }
    },

    async generateImage(request, options) {
      if (!isPlan(request.provider)) return router.generateImage(request, options)
      const { prompt, referenceImage, background, size, orchestrator } = request
      const picture: PlanImageRequest = { prompt, referenceImage, background, size, orchestrator }
      const { bytes, mime, provider, model, timing } = await chatgpt.generateImage(
        picture,
        planOptions(options),
      )
      return { bytes, mime, provider, model, ...(timing && { timing }) }
    },
  }
}

function planOptions({ signal, timeoutMs }: ProviderCallOptions = {}) {
  return { signal, timeoutMs }
}
