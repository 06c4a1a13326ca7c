import type { ChatGPTStatus } from '../../../src/models/ai/chatgpt-status.ts'
import { type Recovery, recoveryOf } from '../../../src/models/ai/recovery.ts'
import { AppError } from '../../../src/models/core/app-error.ts'
import { madeOnThisMac } from '../../core/callers.ts'
import { body, json } from '../../core/reply.ts'
import type { RouteHandler } from '../../core/request-road.ts'
import { ChatGPTError } from './chatgpt-errors.ts'
import type { ChatGPTCodex } from './chatgpt-runtime.ts'

/** Shows the sign-in to the user's ChatGPT plan, and starts, cancels and ends it. */
export function createChatGPTRoute(chatgpt: ChatGPTCodex): RouteHandler {
  const actions: Record<string, (mode: unknown) => Promise<ChatGPTStatus>> = {
    async login(mode) {
      await chatgpt.startLogin(mode === 'browser' ? mode : 'device')
      return chatgpt.status()
    },
    async cancel() {
      await chatgpt.cancelLogin()
      return chatgpt.status()
    },
    logout: () => chatgpt.logout(),
    refresh: () => chatgpt.status({ force: true }),
  }

  return async (request, response, { path }) => {
    if (path !== '/api/ai/chatgpt') return false
    const answer = (status: number, value: unknown) => {
      json(response, status, value)
      return true
    }
    if (!madeOnThisMac(request)) {
      return answer(403, { error: 'Die ChatGPT-Anmeldung ist nur in der Radarez-Mac-App verfügbar.' })
    }
    if (request.method !== 'GET' && request.method !== 'POST') {
      return answer(405, { error: 'Methode nicht erlaubt.' })
    }
    const { action, mode } = request.method === 'POST' ? await body(request, 2048) : {}
    const run = request.method === 'GET' ? () => chatgpt.status() : ownValue(actions, action)
    if (!run) return answer(400, { error: 'Unbekannte Aktion.' })
    try {
      return answer(200, await run(mode))
    } catch (error) {
      const refusal = describe(error)
      return answer(refusal.code === 'CHATGPT_BINARY_MISSING' ? 503 : 400, refusal)
    }
  }
}

function ownValue<T>(table: Record<string, T>, key: unknown): T | undefined {
  return typeof key === 'string' && Object.hasOwn(table, key) ? table[key] : undefined
}

function describe(error: unknown): { error: string; code: string; recovery: Recovery | null } {
  if (error instanceof ChatGPTError) {
    return { error: error.message, code: error.code, recovery: recoveryOf(error) }
  }
  const code = (error instanceof AppError && error.code) || 'CHATGPT_FAILED'
  return { error: 'Die ChatGPT-Anmeldung konnte nicht gestartet werden.', code, recovery: 'retry' }
}
