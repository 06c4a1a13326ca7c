import { randomUUID } from 'node:crypto'
import { stat } from 'node:fs/promises'
import type { IncomingMessage, ServerResponse } from 'node:http'
import { join } from 'node:path'
import { AppError } from '../../src/models/core/app-error.ts'
import type { JsonRecord } from '../../src/models/core/json.ts'
import { type Workspace, workspaceFromRequest } from '../../src/models/workspace/workspaces.ts'
import { writeFileAtomically } from '../core/atomic-file.ts'
import type { DocumentStore } from '../core/document-store.ts'
import { streamFile } from '../core/http-cache.ts'
import type { ProviderCredentialStore } from '../core/provider-credentials.ts'
import { body, json } from '../core/reply.ts'
import type { RouteHandler } from '../core/request-road.ts'
import type { ReadAiPreferences } from './ai-preferences.ts'
import { requireRoom } from './provider-pictures.ts'
import { listVoices, requireVoiceKey, synthesizeVoice, voiceModels } from './provider-voice.ts'

export interface VoiceRoutesOptions {
  store: DocumentStore
  data: string
  credentials: Pick<ProviderCredentialStore, 'get'>
  preferencesOf: ReadAiPreferences
  workspaceFor: (id: unknown) => Workspace
  now: () => string
}

/** Minutes of speech take a while. Cut off, they are paid for all the same. */
const SPEECH_MS = 180_000

const audioPath = /^\/api\/ai\/assets\/([0-9a-f-]+)\.mp3$/i

/** Lists voices, speaks texts and plays them back. */
export function createVoiceRoutes({
  store,
  data,
  credentials,
  preferencesOf,
  workspaceFor,
  now,
}: VoiceRoutesOptions): RouteHandler {
  const audioFile = (id: string) => join(data, 'media', `${id}.mp3`)

  async function voices(): Promise<JsonRecord> {
    const apiKey = await credentials.get('elevenlabs')
    return {
      voices: apiKey ? await listVoices({ apiKey }) : [],
      configured: apiKey !== null,
      models: voiceModels,
    }
  }

  async function speak(request: IncomingMessage, input: JsonRecord): Promise<JsonRecord> {
    const { id: workspaceId } = workspaceFor(workspaceFromRequest(request, input))
    const preferences = preferencesOf(workspaceId)
    // Said first: without a key there is no voice to choose either.
    const apiKey = requireVoiceKey(await credentials.get('elevenlabs'))
    await requireRoom(data)
    const { bytes, mime, model, voiceId } = await synthesizeVoice({
      apiKey,
      text: input.text,
      voiceId: input.voiceId || preferences.voiceId,
      model: input.model || preferences.voiceModel,
      timeoutMs: SPEECH_MS,
    })
    const id = randomUUID()
    await writeFileAtomically(audioFile(id), bytes, { flush: true })
    const asset = store.put('asset', {
      id,
      url: `/api/ai/assets/${id}.mp3`,
      name: 'Sprachspur',
      mime,
      size: bytes.length,
      provider: 'elevenlabs',
      model,
      voiceId,
      createdAt: now(),
      workspaceId,
    })
    return { asset, provider: 'elevenlabs', model }
  }

  async function play(id: string, request: IncomingMessage, response: ServerResponse): Promise<void> {
    const file = audioFile(id)
    const { size } = await stat(file).catch((cause) => {
      throw new AppError('Audio nicht gefunden.', { status: 404, cause })
    })
    // Without ranges, whoever moves the player's slider is back at the beginning.
    const headers = {
      'Content-Type': 'audio/mpeg',
      'Accept-Ranges': 'bytes',
      'Cache-Control': 'private, max-age=3600',
    }
    await streamFile(request, response, { file, size, headers })
  }

  return async (request, response, { path }) => {
    const { method } = request
    const audioId = audioPath.exec(path)?.[1]
    if (path === '/api/ai/voices' && method === 'GET') {
      json(response, 200, await voices())
    } else if (path === '/api/ai/voice' && method === 'POST') {
      json(response, 201, await speak(request, await body(request, 65_536)))
    } else if (audioId && (method === 'GET' || method === 'HEAD')) {
      await play(audioId.toLowerCase(), request, response)
    } else {
      return false
    }
    return true
  }
}
