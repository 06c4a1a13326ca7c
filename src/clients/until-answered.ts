import { AppError } from '../models/core/app-error.ts'
import { randomUuid } from '../models/core/random-uuid.ts'

const RETRY_MS = 2000
const MOST_TRIES = 4
const SOON_MS = 60_000

/**
 * Asks again when the connection broke before the answer. Only for what the service carries out once, however often it
 * is asked: a request that names itself.
 */
export async function untilAnswered<Answer>(
  ask: () => Promise<Answer>,
  mostTries = MOST_TRIES,
  withinMs = Number.POSITIVE_INFINITY,
): Promise<Answer> {
  const begun = Date.now()
  for (let tries = 1; ; tries++) {
    try {
      return await ask()
    } catch (error) {
      const isRefusal = error instanceof AppError && error.status !== undefined
      const isEnded = error instanceof DOMException
      if (isRefusal || isEnded || tries >= mostTries) throw error
      await new Promise((resolve) => setTimeout(resolve, RETRY_MS))
      if (Date.now() - begun > withinMs) throw error
    }
  }
}

/**
 * For what is wanted now: a phone that wakes hours later would undo, or send, what its owner has settled otherwise since.
 * With these headers, the service also does it once where a second time would do so.
 */
export function untilAnsweredSoon<Answer>(
  ask: (once: Readonly<Record<string, string>>) => Promise<Answer>,
): Promise<Answer> {
  const once = { 'X-Radarez-Request': randomUuid() }
  return untilAnswered(() => ask(once), MOST_TRIES, SOON_MS)
}
