import { type AiSetup, activeProviders, aiKeyStatus } from '../../clients/ai-setup.ts'
import { planDraws } from '../../models/ai/chatgpt-status.ts'
import { recordOf } from '../../models/core/json.ts'
import { textForm } from '../../models/core/text.ts'

/**
 * Signing in again, or another key, is needed; nothing is connected; what is connected makes no pictures; the keys
 * can't be read; or the free plan makes no pictures.
 */
export type AiObstacle = 'signin' | 'key' | 'missing' | 'images' | 'unavailable' | 'plan'

/** What stands between a brand and its next AI action, as far as anybody knows. */
export function aiObstacle(setup: AiSetup, { images = false } = {}): AiObstacle | null {
  const { text, image } = activeProviders(setup)
  const needed = images ? [text, image] : [text]
  const status = aiKeyStatus(setup, { images })
  if (status === 'missing' && needed.includes('chatgpt') && setup.catalog?.chatgpt?.lost) return 'signin'
  if (status === 'missing') return images && aiKeyStatus(setup) === 'ready' ? 'images' : status
  if (status === 'unavailable') return status
  if (isKeyRefused(setup, text) || (images && isKeyRefused(setup, image, { images }))) return 'key'
  return images && image === 'chatgpt' && !planDraws(textForm(setup.catalog?.chatgpt?.plan)) ? 'plan' : null
}

/** Its provider took it no longer when it was last asked. Some are good for texts and refused for pictures. */
export function isKeyRefused(
  { credentials }: Pick<AiSetup, 'credentials'>,
  provider: string,
  { images = false } = {},
): boolean {
  const { lastTestedAt, validated, writesOnly } = recordOf(recordOf(credentials?.statuses)[provider])
  return Boolean(lastTestedAt) && (validated === false || (images && writesOnly === true))
}

/** Its account had no credit left when it was last used. */
export const isKeySpent = ({ credentials }: Pick<AiSetup, 'credentials'>, provider: string): boolean =>
  recordOf(recordOf(credentials?.statuses)[provider]).isSpent === true
