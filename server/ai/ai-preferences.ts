import type { JsonRecord } from '../../src/models/core/json.ts'
import { textForm } from '../../src/models/core/text.ts'
import { LEGACY_WORKSPACE_ID } from '../../src/models/workspace/workspaces.ts'
import type { DocumentStore } from '../core/document-store.ts'
import {
  type AiSpeed,
  type CodexRoute,
  normalizeAiSpeed,
  normalizeSpeedOverrides,
  type SpeedOverrides,
  type SpeedStep,
  speedRoute,
} from './ai-speed.ts'
import { findProvider, PROVIDER_CATALOG } from './providers/catalog.ts'

/** Which provider and model serve each kind of work for a brand. Providers are as stored, known or not. */
export interface AiPreferences {
  textProvider: string
  textModel: string
  visionProvider: string
  visionModel: string
  imageProvider: string
  imageModel: string
  voiceProvider: string
  voiceModel: string
  voiceId: string
  aiSpeed: AiSpeed
  aiSpeedOverrides: SpeedOverrides
}

/** Changes when a brand saves preferences; read it anew for every call. */
export type ReadAiPreferences = (workspaceId?: string) => AiPreferences

/** The first brand keeps its preferences in the settings; the others have their own and follow it elsewhere. */
export function createAiPreferences(store: Pick<DocumentStore, 'get'>): ReadAiPreferences {
  return (workspaceId = LEGACY_WORKSPACE_ID) => {
    const own = workspaceId === LEGACY_WORKSPACE_ID ? null : store.get('workspace-ai', workspaceId)
    return resolvePreferences(own ?? {}, store.get('settings', 'main') ?? {})
  }
}

/** Requests name the model as it is here: one that isn't offered (any more) would fail every one of them. */
const offered = (model: string, models: readonly string[] = []) =>
  models.includes(model) ? model : (models[0] ?? model)

function resolvePreferences(own: JsonRecord, settings: JsonRecord): AiPreferences {
  const first = (...values: unknown[]) => values.map(textForm).find((value) => value !== '') ?? ''
  const chosen = (field: string) => first(own[field], settings[field])
  const entryOf = (provider: string) => findProvider(provider) ?? PROVIDER_CATALOG.chatgpt

  const textProvider = first(chosen('textProvider'), settings.aiProvider, 'chatgpt')
  const visionProvider = first(chosen('visionProvider'), textProvider)
  const imageProvider = first(chosen('imageProvider'), 'chatgpt')
  const textEntry = entryOf(textProvider)
  const visionEntry = findProvider(visionProvider) ?? textEntry
  const sharedModel = visionEntry.models.find((model) => model === settings.textModel)
  return {
    textProvider,
    textModel: first(chosen('textModel'), settings.aiModel, textEntry.models[0]),
    visionProvider,
    visionModel: first(chosen('visionModel'), sharedModel, visionEntry.models[0]),
    imageProvider,
    imageModel: first(
      offered(chosen('imageModel'), entryOf(imageProvider).imageModels),
      'gpt-image-2.5-flare',
    ),
    voiceProvider: first(chosen('voiceProvider'), 'elevenlabs'),
    voiceModel: offered(chosen('voiceModel'), PROVIDER_CATALOG.elevenlabs.voiceModels),
    voiceId: chosen('voiceId'),
    aiSpeed: normalizeAiSpeed(own.aiSpeed || settings.aiSpeed),
    aiSpeedOverrides: normalizeSpeedOverrides(own.aiSpeedOverrides || settings.aiSpeedOverrides),
  }
}

/** How the ChatGPT plan does a step of a creation, or null when another provider does it. */
export function codexRouteOf(
  preferences: AiPreferences,
  step: SpeedStep,
  { kind = 'text', mode }: { kind?: 'text' | 'vision' | 'image'; mode?: string } = {},
): CodexRoute | null {
  if (preferences[`${kind}Provider`] !== 'chatgpt') return null
  const { aiSpeed: speed, aiSpeedOverrides: overrides } = preferences
  const { model, effort } = speedRoute({ speed, overrides, step, mode })
  return { model, effort }
}
