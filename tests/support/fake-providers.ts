import { once } from 'node:events'
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { setTimeout as pause } from 'node:timers/promises'
import sharp from 'sharp'
import { type JsonRecord, listOf, recordOf } from '../../src/models/core/json.ts'

/**
 * How a provider treats a request. `hang` never answers, `drop` cuts the line; `stall` and `cut` do so in the middle
 * of the answer, `flood` never stops answering, and `elsewhere` sends the request on to another address.
 */
export type Behaviour =
  | 'good'
  | 'slow'
  | 'garbage'
  | 'refusal'
  | 'incomplete'
  | 'hang'
  | 'drop'
  | 'stall'
  | 'cut'
  | 'flood'
  | 'elsewhere'
  | Refusal

interface Refusal {
  /** With 200 it answers well, once it has thought about it. */
  status: number
  code?: string
  reason?: string
  retryAfter?: string
  detail?: string
  message?: string
  /** So long the provider thinks about it. */
  until?: Promise<unknown>
}

export interface ProviderRequest {
  host: string
  path: string
  method: string
  headers: Record<string, string | string[] | undefined>
  /** Parsed JSON, or the text of a form. */
  // biome-ignore lint/suspicious/noExplicitAny: tests read straight into requests
  body: any
}

export interface FakeProviders {
  url: string
  /** Reaches the fakes under the providers' own addresses. */
  fetch: typeof fetch
  requests: ProviderRequest[]
  /** What the models write, until changed. */
  answer: string
  /** A PNG; a tiny one, until changed. */
  draw: (request: ProviderRequest) => Buffer
  /** An MP3 by its first bytes only, until changed: nobody can play it. */
  speak: (text: string) => Buffer | Promise<Buffer>
  /** Decides per request, counted from 0. */
  behave: (request: ProviderRequest, index: number) => Behaviour
  stop(): Promise<void>
}

/** The one key that every fake accepts. */
export const FAKE_KEY = 'test-key-7f3a91'

/**
 * How many pictures an account that is new at OpenAI may ask for: five at once, then one every twelfth second. Says how
 * long each request has to wait, and 0 for one that is taken.
 */
export function createNewAccount(minuteMs = 60_000): () => number {
  let free = 5
  let before = 0
  return () => {
    const now = Date.now()
    free = Math.min(5, free + ((now - before) / minuteMs) * 5)
    before = now
    if (free < 1) return ((1 - free) * minuteMs) / 5
    free -= 1
    return 0
  }
}

/** Tests may put the fakes in its place. */
const realFetch = fetch

/** Speaks the protocol of every provider on this computer, and objects to what the real ones object to. */
export async function startFakeProviders(): Promise<FakeProviders> {
  const picture = await sharp({ create: { width: 4, height: 6, channels: 3, background: '#4a7' } })
    .png()
    .toBuffer()
  const server = createServer(async (incoming, response) => {
    const request = await readRequest(incoming)
    const behaviour = fakes.behave(request, fakes.requests.push(request) - 1)
    if (behaviour === 'hang') return
    if (behaviour === 'drop') return void incoming.socket.destroy()
    if (behaviour === 'stall' || behaviour === 'cut') {
      response.writeHead(200, { 'Content-Length': 1000 }).write('{"status":"completed","output":[')
      if (behaviour === 'cut') setTimeout(() => incoming.socket.destroy(), 50)
      return
    }
    if (behaviour === 'flood') return flood(response)
    if (behaviour === 'elsewhere')
      return void response.writeHead(307, { Location: `${url}/a.example/` }).end()
    if (behaviour === 'slow') await pause(300)
    if (typeof behaviour === 'object') {
      await behaviour.until
      if (behaviour.status !== 200) return fail(response, behaviour)
    }
    if (hasHalfCharacter(request.body)) return fail(response, { status: 400, code: 'invalid_json' })
    if (behaviour === 'garbage') return void response.end('<html>Bad gateway')
    const provider = Object.hasOwn(providers, request.host) ? providers[request.host] : undefined
    if (!provider) return fail(response, { status: 404 })
    if (provider.key(request) !== FAKE_KEY) {
      // As Google says it.
      const refusal = request.host.endsWith('googleapis.com')
        ? { status: 400, reason: 'API_KEY_INVALID' }
        : { status: 401, code: 'invalid_api_key' }
      return fail(response, refusal)
    }
    const reply = await provider.reply(request, { ...fakes, behaviour })
    if (!reply) return fail(response, { status: 400, code: 'invalid_request' })
    if (Buffer.isBuffer(reply)) response.setHeader('Content-Type', 'audio/mpeg').end(reply)
    else response.setHeader('Content-Type', 'application/json').end(JSON.stringify(reply))
  })
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`

  const fakes: FakeProviders = {
    url,
    fetch: (input, init) => realFetch(String(input).replace('https://', `${url}/`), init),
    requests: [],
    answer: '{"ok":true}',
    draw: () => picture,
    speak: (text) => Buffer.from(`ID3 ${text}`),
    behave: () => 'good',
    async stop() {
      server.closeAllConnections()
      await new Promise((resolve) => server.close(resolve))
    },
  }
  return fakes
}

async function readRequest(incoming: IncomingMessage): Promise<ProviderRequest> {
  const chunks: Buffer[] = []
  for await (const chunk of incoming) chunks.push(chunk)
  const text = Buffer.concat(chunks).toString('latin1')
  const [, host = '', path = ''] = /^\/([^/]+)(.*)$/.exec(incoming.url ?? '') ?? []
  const isJson = incoming.headers['content-type'] === 'application/json'
  return {
    host,
    path,
    method: incoming.method ?? '',
    headers: incoming.headers,
    body: isJson ? JSON.parse(Buffer.from(text, 'latin1').toString('utf8')) : text,
  }
}

function hasHalfCharacter(value: unknown): boolean {
  if (typeof value === 'string') return !value.isWellFormed()
  return typeof value === 'object' && value !== null && Object.values(value).some(hasHalfCharacter)
}

async function flood(response: ServerResponse): Promise<void> {
  const chunk = ' '.repeat(1_000_000)
  const closed = once(response, 'close')
  while (!response.destroyed) {
    if (!response.write(chunk)) await Promise.race([once(response, 'drain'), closed])
  }
}

function fail(
  response: ServerResponse,
  { status, code, reason, retryAfter, detail, message = 'No.' }: Refusal,
): void {
  if (retryAfter) response.setHeader('Retry-After', retryAfter)
  response.writeHead(status, { 'Content-Type': 'application/json' })
  const error = { message, code, ...(reason && { details: [{ reason }] }) }
  // How ElevenLabs says it, and how it did before 2026.
  const reasons = code ? { type: detail, code } : { status: detail }
  response.end(JSON.stringify(detail ? { detail: reasons } : { error }))
}

interface Given extends Pick<FakeProviders, 'answer' | 'draw' | 'speak'> {
  behaviour: Behaviour
}

interface FakeProvider {
  key(request: ProviderRequest): unknown
  /** Nothing for a request that the provider wouldn't understand. */
  reply(request: ProviderRequest, given: Given): object | undefined
}

const bearer = ({ headers }: ProviderRequest) => headers.authorization?.toString().replace(/^Bearer /, '')

function chat(prefix: string): FakeProvider {
  return {
    key: bearer,
    reply({ path, method, body }, { behaviour, answer }) {
      if (method === 'GET') return path === `${prefix}/models` ? { data: [] } : undefined
      const isValid = path === `${prefix}/chat/completions` && body.response_format?.type === 'json_object'
      const finish_reason = endingOf(behaviour, ['stop', 'length', 'content_filter'])
      return isValid
        ? { choices: [{ message: { role: 'assistant', content: answer }, finish_reason }] }
        : undefined
    },
  }
}

/** Every field is required, no other is allowed, and texts have no bounds. */
function isStrictSchema(value: unknown): boolean {
  if (typeof value !== 'object' || value === null) return true
  const {
    type,
    properties = {},
    required = [],
    additionalProperties,
    maxLength,
    minLength,
  } = value as JsonRecord
  const isClosed =
    additionalProperties === false &&
    Object.keys(recordOf(properties)).every((name) => listOf(required).includes(name))
  const isBounded = typeof maxLength === 'number' || typeof minLength === 'number'
  return (type !== 'object' || isClosed) && !isBounded && Object.values(value).every(isStrictSchema)
}

/** Why the model stopped: it was done, it ran out of room, or it refused. */
function endingOf(behaviour: Behaviour, [done, cutShort, refused]: [string, string, string]): string {
  return behaviour === 'incomplete' ? cutShort : behaviour === 'refusal' ? refused : done
}

/** The most characters that a voice of ElevenLabs speaks at once. */
const speechLimits: Record<string, number> = {
  eleven_multilingual_v2: 10_000,
  eleven_flash_v2_5: 40_000,
  eleven_v3: 5000,
}

const providers: Record<string, FakeProvider> = {
  'api.openai.com': {
    key: bearer,
    reply(request, { behaviour, answer, draw }) {
      const { path, method, body } = request
      if (method === 'GET') return path === '/v1/models' ? { data: [] } : undefined
      if (path === '/v1/responses') {
        const format = body.text?.format
        if (format?.type === 'json_schema' && !(format.name && format.schema)) return undefined
        if (format?.strict && !isStrictSchema(format.schema)) return undefined
        if (behaviour === 'refusal') {
          const content = [{ type: 'refusal', refusal: 'No.' }]
          return { object: 'response', output: [{ type: 'message', role: 'assistant', content }] }
        }
        const content = [{ type: 'output_text', text: answer }]
        const status = behaviour === 'incomplete' ? 'incomplete' : 'completed'
        const output = [
          { type: 'reasoning', summary: [] },
          { type: 'message', role: 'assistant', content },
        ]
        return { object: 'response', status, output }
      }
      if (path === '/v1/images/generations' ? body.n !== 1 : !/name="image"; filename="/.test(body)) {
        return undefined
      }
      return { data: behaviour === 'refusal' ? [] : [{ b64_json: draw(request).toString('base64') }] }
    },
  },
  'api.anthropic.com': {
    key: (request) => request.headers['x-api-key'] ?? bearer(request),
    reply({ path, method, headers, body }, { behaviour, answer }) {
      const version = String(headers['anthropic-version'])
      if (!['2023-06-01', '2026-10-21'].includes(version)) return undefined
      if (method === 'GET') return path === '/v1/models' ? { data: [] } : undefined
      if (path !== '/v1/messages' || !body.max_tokens) return undefined
      return {
        content: [
          { type: 'thinking', thinking: 'Hm.' },
          { type: 'text', text: answer },
        ],
        stop_reason: endingOf(behaviour, ['end_turn', 'max_tokens', 'refusal']),
      }
    },
  },
  'generativelanguage.googleapis.com': {
    key: ({ headers }) => headers['x-goog-api-key'],
    reply({ path, method, body }, { behaviour, answer }) {
      if (method === 'GET') return /^\/v1(beta)?\/models$/.test(path) ? { models: [] } : undefined
      const isValid =
        /^\/v1(?:beta)?\/models\/[\w.-]+:generateContent$/.test(path) && body.contents?.[0]?.parts
      const finishReason = endingOf(behaviour, ['STOP', 'MAX_TOKENS', 'SAFETY'])
      return isValid ? { candidates: [{ content: { parts: [{ text: answer }] }, finishReason }] } : undefined
    },
  },
  'api.deepseek.com': chat(''),
  'dashscope-intl.aliyuncs.com': chat('/compatible-mode/v1'),
  'api.elevenlabs.io': {
    key: ({ headers }) => headers['xi-api-key'],
    reply({ path, method, body }, { speak }) {
      if (path === '/v1/user') return { subscription: {} }
      if (path === '/v1/voices') return { voices: [{ voice_id: 'anna', name: 'Anna', category: 'premade' }] }
      const isSpeech = method === 'POST' && path === '/v1/text-to-speech/anna?output_format=mp3_44100_128'
      const isTaken = isSpeech && body.text?.length <= (speechLimits[body.model_id] ?? 0)
      return isTaken ? speak(body.text) : undefined
    },
  },
}
