import type { IncomingMessage, ServerResponse } from 'node:http'
import { messageOf } from '../../src/models/core/app-error.ts'
import { isRecord, type JsonRecord } from '../../src/models/core/json.ts'
import { workspaceFromRequest } from '../../src/models/workspace/workspaces.ts'
import { endOnlyWith } from './client-gone.ts'
import type { DocumentStore } from './document-store.ts'
import { hearReply, json, type Reply } from './reply.ts'

const dayMs = 24 * 60 * 60_000
/** A phone that sleeps asks again when it wakes, be it after the holidays. Later than that, it has to be paired anew. */
const KEPT_MS = 30 * dayMs
/** From then on, an answer is read from the library. No timer could wait for the end of the month. */
const AT_HAND_MS = 2 * dayMs
export const STOP_PATH = '/api/requests/stop'

const KIND = 'named-request'

/** What is left of it once the service has ended. Without a reply it was cut off. */
interface Asked extends JsonRecord {
  id: string
  at: number
  reply?: Reply
}

/** They ask nobody outside, and so cost nothing. */
const FREE: ReadonlySet<string> = new Set([
  '/api/drafts',
  '/api/starter-templates/use',
  '/api/stickers/cutout',
  '/api/vault',
  '/api/video-studio/voiceover',
])

/** Slideshows and parts of them. They may take minutes, and end with the service. */
const MAKING: ReadonlySet<string> = new Set([
  '/api/agent/rewrite',
  '/api/agent/slide-image',
  '/api/ai/voice',
  '/api/drafts/translate',
  '/api/remix/image',
  '/api/remix/rewrite',
  '/api/storyboards',
  '/api/studio/generate',
  '/api/templates/apply',
])

const cutOff = (path: string): Reply => ({
  status: 409,
  value: {
    error: FREE.has(path)
      ? 'Radarez wurde beendet, bevor das fertig war. Versuche es noch einmal, wenn du es noch brauchst.'
      : 'Radarez wurde beendet, bevor das fertig war. Ob es schon berechnet wurde, ist unklar. Versuche es noch einmal, wenn du es noch brauchst.',
    code: 'cut-off',
    recovery: 'retry',
  },
})

interface Work {
  /** Null when it came to none. */
  reply: Promise<Reply | null>
  stop: () => void
}

/**
 * Carries out once what names itself, however often it arrives: whoever lost the connection asks again, and gets the
 * answer of the first time. Such work goes on without its caller, until it is done or told to stop. What ended with the
 * service may have been paid for, so only its person can ask for it anew.
 */
export function createNamedRequests(
  store?: Pick<DocumentStore, 'get' | 'put' | 'removeDoc' | 'list'>,
  onMaking: (count: number) => void = () => {},
) {
  const works = new Map<string, Work>()
  let making = 0
  for (const { id, at } of store?.list<Asked>(KIND) ?? []) {
    if (Date.now() - at > KEPT_MS) store?.removeDoc(KIND, id)
  }

  function note(asked: Asked): void {
    try {
      store?.put(KIND, asked)
    } catch (error) {
      // On a full disk, AI can still answer.
      console.error('Request not noted:', messageOf(error))
    }
  }
  function forget(key: string): void {
    works.delete(key)
    try {
      store?.removeDoc(KIND, key)
    } catch (error) {
      console.error('Request not forgotten:', messageOf(error))
    }
  }

  return async function answerNamed(
    request: IncomingMessage,
    response: ServerResponse,
    path: string,
    answer: () => Promise<void>,
  ): Promise<void> {
    const name = request.headers['x-radarez-request']
    if (request.method !== 'POST' || typeof name !== 'string' || !/^[\w-]{16,80}$/.test(name)) return answer()
    const key = `${workspaceFromRequest(request)}:${name}`
    if (path === STOP_PATH) {
      works.get(key)?.stop()
      return json(response, 200, {})
    }
    for (let known = works.get(key); known; known = works.get(key)) {
      const reply = await known.reply
      if (!reply) continue
      request.resume()
      return json(response, reply.status, reply.value)
    }
    const earlier = store?.get<Asked>(KIND, key)
    if (earlier) {
      request.resume()
      const { status, value } = isRecord(earlier.reply) ? earlier.reply : cutOff(path)
      return json(response, status, value)
    }
    const at = Date.now()
    // What hasn't arrived whole can't have cost anything.
    request.once('end', () => note({ id: key, at }))
    const { promise: reply, resolve } = Promise.withResolvers<Reply | null>()
    const ending = new AbortController()
    works.set(key, { reply, stop: () => ending.abort() })
    endOnlyWith(response, ending.signal)
    if (MAKING.has(path)) onMaking(++making)
    let isAnswered = false
    hearReply(response, (told) => {
      isAnswered = true
      note({ id: key, at, reply: told })
      resolve(told)
    })
    try {
      await answer()
    } finally {
      if (MAKING.has(path)) onMaking(--making)
      if (isAnswered) setTimeout(() => works.delete(key), AT_HAND_MS).unref()
      else forget(key)
      resolve(null)
    }
  }
}
