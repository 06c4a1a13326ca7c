import { type AiSetup, activeProviders, aiKeyStatus } from '../../clients/ai-setup.ts'
import { planDraws } from '../../models/ai/chatgpt-status.ts'
import { SIGN_IN_LOST } from '../../models/ai/recovery.ts'
import { recordOf } from '../../models/core/json.ts'
import { textForm } from '../../models/core/text.ts'

/**
 * Signing in again, or another key, is needed; nothing is connected; what is connected makes no pictures; the keys
 * can't be read; or the free plan makes no pictures.
 */
export type AiObstacle = 'signin' | 'key' | 'missing' | 'images' | 'unavailable' | 'plan'

/** Without an `action`, the way out is that of every failure of this kind. */
export const OBSTACLE_TEXTS: Record<AiObstacle, { title: string; text: string; action?: string }> = {
  signin: { title: 'KI-Anmeldung nötig', text: SIGN_IN_LOST },
  key: { title: 'Dein KI-Anbieter akzeptiert deinen Key gerade nicht.', text: '' },
  missing: {
    title: 'Verbinde zuerst deine KI · etwa eine Minute',
    text: 'Melde dich mit ChatGPT an oder füge einen API-Key hinzu. Bearbeiten und Export gehen auch ohne KI.',
    action: 'API-Key hinzufügen · 1 Min.',
  },
  images: {
    title: 'Deine KI erstellt keine Bilder',
    text: 'Nimm Fotos, melde dich mit ChatGPT an oder verbinde einen API-Key von OpenAI.',
    action: 'KI-Einrichtung öffnen',
  },
  unavailable: {
    title: 'Dein API-Key lässt sich gerade nicht lesen',
    text: 'Der Schlüsselbund antwortet nicht. Bearbeiten geht trotzdem.',
    action: 'KI-Einrichtung öffnen',
  },
  plan: {
    title:
      'Mit dem kostenlosen ChatGPT-Plan lassen sich keine Bilder erstellen. Nimm Fotos oder verbinde einen API-Key von OpenAI.',
    text: '',
    action: 'KI-Einrichtung öffnen',
  },
}

/** The free plan makes no pictures. */
export function isPlanFree({ catalog }: Pick<AiSetup, 'catalog'>): boolean {
  const { signedIn, plan } = recordOf(catalog?.chatgpt)
  return signedIn === true && !planDraws(textForm(plan))
}

/** What stands between a brand and its next AI action, as far as anybody knows. */
export function aiObstacle(setup: AiSetup, { images = false } = {}): AiObstacle | null {
  const { text, image } = activeProviders(setup)
  const needed = images ? [text, image] : [text]
  const status = aiKeyStatus(setup, { images })
  if (status === 'missing' && needed.includes('chatgpt') && setup.catalog?.chatgpt?.lost) return 'signin'
  const isFree = isPlanFree(setup)
  if (status === 'missing') {
    if (!images || aiKeyStatus(setup) !== 'ready') return status
    return isFree ? 'plan' : 'images'
  }
  if (status === 'unavailable') return status
  if (isKeyRefused(setup, text) || (images && isKeyRefused(setup, image, { images }))) return 'key'
  return images && image === 'chatgpt' && isFree ? 'plan' : null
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
