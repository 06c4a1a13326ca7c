import type { IncomingMessage, ServerResponse } from 'node:http'
import { workspaceFromRequest } from '../../src/models/workspace/workspaces.ts'
import { endOnlyWith } from './client-gone.ts'
import { hearReply, json, type Reply } from './reply.ts'

/** A phone that sleeps asks again when it wakes, be it the next day. */
const KEPT_MS = 2 * 24 * 60 * 60_000
export const STOP_PATH = '/api/requests/stop'

interface Work {
  /** Null when it came to none. */
  reply: Promise<Reply | null>
  stop: () => void
}

/**
 * Carries out once what names itself, however often it arrives: whoever lost the connection asks again, and gets the
 * answer of the first time. Such work goes on without its caller, until it is done or told to stop.
 */
export function createNamedRequests() {
  const works = new Map<string, Work>()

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
    const { promise: reply, resolve } = Promise.withResolvers<Reply | null>()
    const ending = new AbortController()
    works.set(key, { reply, stop: () => ending.abort() })
    endOnlyWith(response, ending.signal)
    let isAnswered = false
    hearReply(response, (told) => {
      isAnswered = true
      resolve(told)
    })
    try {
      await answer()
    } finally {
      if (isAnswered) setTimeout(() => works.delete(key), KEPT_MS).unref()
      else works.delete(key)
      resolve(null)
    }
  }
}
