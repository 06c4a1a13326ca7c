import type { IncomingMessage } from 'node:http'
import type { ChatGPTQuickStatus } from '../../src/models/ai/chatgpt-status.ts'
import { AppError, messageOf } from '../../src/models/core/app-error.ts'
import type { JsonRecord } from '../../src/models/core/json.ts'
import { textForm } from '../../src/models/core/text.ts'
import { type Workspace, workspaceFromRequest } from '../../src/models/workspace/workspaces.ts'
import { madeOnThisMac } from '../core/callers.ts'
import type { DocumentStore } from '../core/document-store.ts'
import type { ProviderCredentialStore } from '../core/provider-credentials.ts'
import { body, json } from '../core/reply.ts'
import type { RouteHandler } from '../core/request-road.ts'
import { KeychainError } from '../core/secure-credentials.ts'
import type { AiChoice } from './ai-choice.ts'
import type { AiPreferences, ReadAiPreferences } from './ai-preferences.ts'
import type { AiRouter } from './ai-router.ts'
import { isAiSpeed, normalizeSpeedOverrides, speedOptions } from './ai-speed.ts'
import type { ChatGPTPlan } from './chatgpt/chatgpt-plan.ts'
import { findProvider } from './providers/catalog.ts'
import type { TaskRouting } from './task-routing.ts'

export interface AiProviderRoutesOptions {
  store: DocumentStore
  router: AiRouter
  routing: TaskRouting
  credentials: ProviderCredentialStore
  chatgpt: Pick<ChatGPTPlan, 'quickStatus'>
  preferencesOf: ReadAiPreferences
  choiceFor: (workspaceId: string) => AiChoice
  workspaceFor: (id: unknown) => Workspace
  /** What else the overview of connections shows. */
  connections: { publisher: () => JsonRecord | Promise<JsonRecord>; research: () => object }
}

const bodyLimit = 4096
const maxKeyLength = 500

/** Shows what a brand can work with, and lets its owner choose and store keys. A key never comes back out. */
export function createAiProviderRoutes(options: AiProviderRoutesOptions): RouteHandler {
  const { store, router, routing, credentials, preferencesOf, workspaceFor } = options

  /** Demonstrations without a provider go as if the plan were there. */
  async function chatgptStatus(): Promise<ChatGPTQuickStatus> {
    if (process.env.RADAREZ_AI_STUB === '1' || process.env.RADAREZ_CREATE_STUB === '1') {
      return { available: true, signedIn: true }
    }
    return options.chatgpt.quickStatus().catch(() => ({ available: false, signedIn: false }))
  }

  async function connections(): Promise<JsonRecord> {
    const research = options.connections.research()
    return {
      codex: { available: false, authenticated: false, authMode: 'not-used-in-v2' },
      ai: await router.status(),
      publisher: await options.connections.publisher(),
      chrome: research,
      research,
    }
  }

  async function providers(request: IncomingMessage): Promise<JsonRecord> {
    const { id } = workspaceFor(workspaceFromRequest(request))
    return {
      providers: router.catalog(),
      selected: options.choiceFor(id),
      preferences: preferencesOf(id),
      movedFrom: routing.movedFrom(id),
      speedOptions: speedOptions(),
      workspaceId: id,
      credentialManagementAllowed: madeOnThisMac(request),
      chatgpt: await chatgptStatus(),
    }
  }

  async function keyOverview(): Promise<JsonRecord> {
    const { signedIn } = await chatgptStatus()
    try {
      const statuses = await credentials.details()
      const configured = Object.entries(statuses).map(([provider, status]) => [provider, status.configured])
      // An earlier installation left it, or the service ended right after it was kept.
      const isFound = configured.some(([, isThere]) => isThere) && !store.get('ai-connection', 'providers')
      if (isFound) await settleTasks()
      return {
        configured: { ...Object.fromEntries(configured), chatgpt: signedIn },
        statuses,
        managementAllowed: true,
      }
    } catch (error) {
      if (!(error instanceof KeychainError)) throw error
      const keychain = { available: false, code: error.code, error: error.message }
      return { configured: { chatgpt: signedIn }, statuses: {}, managementAllowed: true, keychain }
    }
  }

  /** Tells a refused key from a provider that is out of reach: the cure is another one. */
  async function testKey(...asked: Parameters<typeof router.test>): ReturnType<typeof router.test> {
    try {
      return await router.test(...asked)
    } catch (error) {
      if (!(error instanceof AppError) || error.code !== 'AI_CREDENTIAL_INVALID') throw error
      throw new AppError(error.message, { code: 'key-refused', cause: error })
    }
  }

  async function changeKey(input: JsonRecord): Promise<JsonRecord> {
    const provider = findProvider(textForm(input.provider).toLowerCase())
    if (provider?.auth !== 'api-key') {
      throw new AppError('Dieser Anbieter unterstützt keine API-Key-Konfiguration.')
    }
    if (input.action === 'remove') {
      const removed = await credentials.remove(provider.id)
      await settleTasks(provider.id)
      return { ...removed }
    }
    if (input.action === 'test') {
      const tested = await testKey(provider.id)
      await settleTasks()
      return { ...tested }
    }
    if (input.action) throw new AppError('Unbekannte Schlüssel-Aktion.')

    const apiKey = textForm(input.apiKey).trim()
    if (!apiKey || apiKey.length > maxKeyLength || /[\r\n]/.test(apiKey)) {
      throw new AppError('API-Key fehlt oder ist ungültig.')
    }
    if (input.validate === true) await testKey(provider.id, { apiKey })
    const stored = await credentials.set(provider.id, apiKey)
    if (input.validate === true) credentials.markTested(provider.id, true)
    await settleTasks(provider.id)
    return input.validate === true ? { ...stored, valid: true } : { ...stored }
  }

  /** The key is stored or gone, whatever becomes of the tasks. */
  const settleTasks = (changedKey?: string) =>
    routing.settle(changedKey).catch((error) => console.error('AI tasks not moved:', messageOf(error)))

  async function savePreferences(id: string, input: JsonRecord): Promise<AiPreferences> {
    const isLent = input.isLent === true
    routing.choose(id, changedPreferences(preferencesOf(id), input), { isLent })
    // Whoever does a task well keeps it.
    if (isLent) await settleTasks()
    return preferencesOf(id)
  }

  return async (request, response, { path }) => {
    const { method } = request
    if (path === '/api/connections' && method === 'GET') {
      json(response, 200, await connections())
    } else if (path === '/api/ai/providers' && method === 'GET') {
      json(response, 200, await providers(request))
    } else if (path === '/api/ai/credentials' && (method === 'GET' || method === 'POST')) {
      if (!madeOnThisMac(request)) {
        throw new AppError('API-Keys können nur auf dem Mac verwaltet werden.', { status: 403 })
      }
      const reply = method === 'GET' ? await keyOverview() : await changeKey(await body(request, bodyLimit))
      json(response, 200, reply)
    } else if (path === '/api/ai/preferences' && method === 'POST') {
      if (!madeOnThisMac(request)) {
        throw new AppError('KI-Einstellungen können nur auf dem Mac verwaltet werden.', { status: 403 })
      }
      const input = await body(request, bodyLimit)
      const { id } = workspaceFor(workspaceFromRequest(request, input))
      json(response, 200, { preferences: await savePreferences(id, input) })
    } else {
      return false
    }
    return true
  }
}

function changedPreferences(current: AiPreferences, input: JsonRecord): AiPreferences {
  const changed = { ...current }
  for (const field of ['textProvider', 'visionProvider', 'imageProvider', 'voiceProvider'] as const) {
    if (!(field in input)) continue
    const provider = textForm(input[field]).toLowerCase()
    if (field === 'voiceProvider' && provider !== 'elevenlabs') {
      throw new AppError('Nur ElevenLabs unterstützt Sprachsynthese.')
    }
    if (!findProvider(provider)) throw new AppError('Unbekannter AI-Provider.')
    changed[field] = provider
  }
  for (const field of ['textModel', 'visionModel', 'imageModel', 'voiceModel', 'voiceId'] as const) {
    if (field in input) changed[field] = textForm(input[field]).slice(0, 160)
  }
  if ('aiSpeed' in input) {
    if (!isAiSpeed(input.aiSpeed)) throw new AppError('Unbekanntes Tempo.')
    changed.aiSpeed = input.aiSpeed
  }
  if ('aiSpeedOverrides' in input) {
    changed.aiSpeedOverrides = normalizeSpeedOverrides(input.aiSpeedOverrides, { strict: true })
  }
  return changed
}
