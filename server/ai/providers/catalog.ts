import { AppError } from '../../../src/models/core/app-error.ts'
import { deepFreeze } from '../../../src/models/core/deep-freeze.ts'

export type ProviderId = 'chatgpt' | 'openai' | 'anthropic' | 'gemini' | 'deepseek' | 'qwen' | 'elevenlabs'

export interface AiProvider {
  id: ProviderId
  name: string
  auth: 'chatgpt-subscription' | 'api-key'
  subscription?: true
  /** Where text requests go; Gemini names the model in its address. Addresses never leave the service. */
  endpoint?: string
  imageEndpoint?: string
  /** Text and vision; the first is the default. */
  models: readonly string[]
  imageModels?: readonly string[]
  voiceModels?: readonly string[]
  /** German display texts by model. */
  modelDetails: Readonly<Record<string, { readonly label: string; readonly description: string }>>
  capabilities: {
    text: boolean
    vision: boolean
    image: boolean
    imageGeneration: boolean
    voice?: true
    tts?: true
  }
  routing: 'codex-cli' | 'text-to-speech' | TextRouting
}

/** How a provider is asked for text. */
export type TextRouting = 'responses' | 'messages' | 'generate-content' | 'chat-completions'

const textOnly = { text: true, vision: false, image: false, imageGeneration: false }
const textAndVision = { ...textOnly, vision: true }

const providers: Record<ProviderId, AiProvider> = {
  chatgpt: {
    id: 'chatgpt',
    name: 'ChatGPT',
    auth: 'chatgpt-subscription',
    subscription: true,
    models: ['gpt-6-astra'],
    imageModels: ['chatgpt-image'],
    modelDetails: {
      'gpt-6-astra': {
        label: 'GPT-6 Astra',
        description: 'Medium · Fast – für alle KI-Aktionen mit deinem Abo',
      },
      'chatgpt-image': { label: 'ChatGPT Bilder', description: 'Bilder mit deinem ChatGPT-Abo' },
    },
    capabilities: { text: true, vision: true, image: true, imageGeneration: true },
    routing: 'codex-cli',
  },
  openai: {
    id: 'openai',
    name: 'OpenAI',
    auth: 'api-key',
    endpoint: 'https://api.openai.com/v1/responses',
    imageEndpoint: 'https://api.openai.com/v1/images/generations',
    models: ['gpt-6-luna', 'gpt-6.1-sol', 'gpt-6-astra'],
    imageModels: ['gpt-image-2.5-flare', 'gpt-image-2.5-sunburst'],
    modelDetails: {
      'gpt-6-luna': { label: 'GPT-6 Luna', description: 'Schnell und günstig' },
      'gpt-6.1-sol': { label: 'GPT-6.1 Sol', description: 'Ausgewogene Qualität' },
      'gpt-6-astra': { label: 'GPT-6 Astra', description: 'Höchste Qualität' },
      'gpt-image-2.5-flare': { label: 'GPT Image 2.5 Flare', description: 'Bildgenerierung' },
      'gpt-image-2.5-sunburst': { label: 'GPT Image 2.5 Sunburst', description: 'Bildgenerierung' },
    },
    capabilities: { ...textAndVision, imageGeneration: true },
    routing: 'responses',
  },
  anthropic: {
    id: 'anthropic',
    name: 'Anthropic',
    auth: 'api-key',
    endpoint: 'https://api.anthropic.com/v1/messages',
    models: ['claude-haiku-5-5', 'claude-sonnet-5-5'],
    modelDetails: {
      'claude-haiku-5-5': { label: 'Claude Haiku 5.5', description: 'Schnell und kompakt' },
      'claude-sonnet-5-5': { label: 'Claude Sonnet 5.5', description: 'Ausgewogene Qualität' },
    },
    capabilities: textAndVision,
    routing: 'messages',
  },
  gemini: {
    id: 'gemini',
    name: 'Google Gemini',
    auth: 'api-key',
    endpoint: 'https://generativelanguage.googleapis.com/v1beta/models/{model}:generateContent',
    models: ['gemini-3.8-flash', 'gemini-3.1-pro-preview'],
    modelDetails: {
      'gemini-3.8-flash': { label: 'Gemini 3.8 Flash', description: 'Schnell für Text und Bilder' },
      'gemini-3.1-pro-preview': { label: 'Gemini 3.1 Pro Preview', description: 'Anspruchsvolle Analyse' },
    },
    capabilities: textAndVision,
    routing: 'generate-content',
  },
  deepseek: {
    id: 'deepseek',
    name: 'DeepSeek',
    auth: 'api-key',
    endpoint: 'https://api.deepseek.com/chat/completions',
    models: ['deepseek-flash', 'deepseek-v4-pro'],
    modelDetails: {
      'deepseek-flash': { label: 'DeepSeek Flash', description: 'Schnell und günstig' },
      'deepseek-v4-pro': { label: 'DeepSeek V4 Pro', description: 'Anspruchsvolle Textaufgaben' },
    },
    capabilities: textOnly,
    routing: 'chat-completions',
  },
  qwen: {
    id: 'qwen',
    name: 'Alibaba Qwen',
    auth: 'api-key',
    endpoint: 'https://dashscope-intl.aliyuncs.com/compatible-mode/v1/chat/completions',
    models: ['qwen3.8-flash', 'qwen3.8-max'],
    modelDetails: {
      'qwen3.8-flash': { label: 'Qwen 3.8 Flash', description: 'Schneller Text' },
      'qwen3.8-max': { label: 'Qwen 3.8 Max', description: 'Anspruchsvolle Textaufgaben' },
    },
    capabilities: textOnly,
    routing: 'chat-completions',
  },
  elevenlabs: {
    id: 'elevenlabs',
    name: 'ElevenLabs',
    auth: 'api-key',
    endpoint: 'https://api.elevenlabs.io/v1',
    models: [],
    voiceModels: ['eleven_multilingual_v2', 'eleven_flash_v2_5', 'eleven_v3'],
    modelDetails: {},
    capabilities: {
      text: false,
      vision: false,
      image: false,
      imageGeneration: false,
      voice: true,
      tts: true,
    },
    routing: 'text-to-speech',
  },
}

/** Every provider a brand can choose, in the order in which they are shown. */
export const PROVIDER_CATALOG: Readonly<Record<ProviderId, AiProvider>> = deepFreeze(providers)

export function findProvider(id: unknown): AiProvider | undefined {
  return Object.values(PROVIDER_CATALOG).find((provider) => provider.id === id)
}

/** Refuses an id that isn't in the catalogue; its case doesn't matter. */
export function providerFor(id: string): AiProvider {
  const provider = findProvider(id.toLowerCase())
  if (!provider) throw new AppError('Unbekannter KI-Anbieter. Wähle einen unterstützten Anbieter.')
  return provider
}

/** The first listed model when none is named. The ChatGPT plan has only one for its callers. */
export function resolveModel(provider: AiProvider, model?: string): string {
  const asked = provider.subscription || !model ? provider.models[0] : model
  const known = provider.models.find((listed) => listed === asked)
  if (!known) throw new AppError(`${provider.name} unterstützt dieses Modell in Radarez nicht.`)
  return known
}

export function resolveImageModel(provider: AiProvider, model?: string): string {
  const listed = provider.imageModels ?? []
  const known = listed.find((each) => each === (model || listed[0]))
  if (!known) throw new AppError(`${provider.name} unterstützt dieses Bildmodell in Radarez nicht.`)
  return known
}
