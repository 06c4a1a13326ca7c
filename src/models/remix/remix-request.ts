import { AppError } from '../core/app-error.ts'
import type { JsonRecord } from '../core/json.ts'
import { textForm } from '../core/text.ts'
import { normalizeContentLanguage } from '../language/content-language.ts'

/** How much of the captured post an own version keeps. */
export const REMIX_MODES = Object.freeze(['faithful', 'format', 'topic', 'style'] as const)

const DIRECTION_LENGTH = 2000

/** The request that starts an own version of a captured post; refuses what the service would refuse. */
export function remixRequest(
  source: { id?: unknown } | null | undefined,
  imageDirection: string = '',
  remix: JsonRecord | null = null,
): JsonRecord {
  const sourceId = textForm(source?.id)
  if (!/^\d{8,30}$/.test(sourceId)) throw new AppError('Bitte eine gespeicherte Vorlage auswählen.')
  if (imageDirection.length > DIRECTION_LENGTH) {
    throw new AppError('Deine Bildwünsche dürfen höchstens 2.000 Zeichen lang sein.')
  }
  const request = { intent: 'remix', sourceId, imageDirection: imageDirection.trim() }
  return remix ? { ...request, ...remixOptions(remix) } : request
}

function remixOptions(remix: JsonRecord): JsonRecord {
  const mode = REMIX_MODES.find((known) => known === remix.mode)
  if (!mode) throw new AppError('Unbekannter Remix-Modus.')
  const storyboardId = textForm(remix.storyboardId)
  const instructions = textForm(remix.instructions).trim().slice(0, 600)
  const language = normalizeContentLanguage(remix.language)
  return {
    mode,
    variants: remix.variants === 2 ? 2 : 1,
    keepHook: remix.keepHook !== false,
    stickers: remix.stickers !== false,
    photos: remix.photos === 'mood' ? 'mood' : 'source',
    ...(remix.sourceLanguage === true && { sourceLanguage: true }),
    ...(/^[\w-]{1,80}$/.test(storyboardId) && { storyboardId }),
    ...(instructions && { instructions }),
    highlight: textForm(remix.highlight).trim().slice(0, 300),
    uiLanguage: remix.uiLanguage === 'en' ? 'en' : 'de',
    ...(language && { language }),
  }
}
