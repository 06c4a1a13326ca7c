import { AppError } from '../models/core/app-error.ts'

const RETRY_MS = 2000
const MOST_TRIES = 4

/**
 * Asks again when the connection broke before the answer. Only for what the service carries out once, however often it
 * is asked: a request that names itself.
 */
export async function untilAnswered<Answer>(
  ask: () => Promise<Answer>,
  mostTries = MOST_TRIES,
): Promise<Answer> {
  for (let tries = 1; ; tries++) {
    try {
      return await ask()
    } catch (error) {
      const isRefusal = error instanceof AppError && error.status !== undefined
      const isEnded = error instanceof DOMException
      if (isRefusal || isEnded || tries >= mostTries) throw error
      await new Promise((resolve) => setTimeout(resolve, RETRY_MS))
    }
  }
}
