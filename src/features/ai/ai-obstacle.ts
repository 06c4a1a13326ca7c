import { type AiSetup, activeProviders, aiKeyStatus } from '../../clients/ai-setup.ts'
import { recordOf } from '../../models/core/json.ts'

/** Signing in again, or another key, is needed; nothing is connected; or the keys can't be read. */
export type AiObstacle = 'signin' | 'key' | 'missing' | 'unavailable'

/** What stands between a brand and its next AI action, as far as anybody knows. */
export function aiObstacle(setup: AiSetup, { images = false } = {}): AiObstacle | null {
  const { text, image } = activeProviders(setup)
  const needed = images ? [text, image] : [text]
  const status = aiKeyStatus(setup, { images })
  if (status === 'missing' && needed.includes('chatgpt') && setup.catalog?.chatgpt?.lost) return 'signin'
  if (status === 'missing' || status === 'unavailable') return status
  const tests = recordOf(setup.credentials?.statuses)
  const wasRefused = needed.some((provider) => {
    const { lastTestedAt, validated } = recordOf(tests[provider])
    return Boolean(lastTestedAt) && validated === false
  })
  return wasRefused ? 'key' : null
}
