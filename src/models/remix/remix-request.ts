import { AppError } from '../core/app-error.ts'
import type { JsonRecord } from '../core/json.ts'
import { textForm } from '../core/text.ts'
import { type ContentLanguage, normalizeContentLanguage } from '../language/content-language.ts'

/** How much of the captured post an own version keeps. */
export const REMIX_MODES = Object.freeze(['faithful', 'format', 'topic', 'style'] as const)
export type RemixMode = (typeof REMIX_MODES)[number]

const DIRECTION_LENGTH = 2000

/** The choices of the remix dialog. The service checks them again. */
export interface RemixChoices {
  mode: RemixMode
  variants: 1 | 2
  keepHook: boolean
  stickers: boolean
  photos: 'source' | 'mood'
  sourceLanguage?: true
  /** The approved plan that the creation follows. */
  storyboardId?: string
  instructions?: string
  highlight: string
  uiLanguage: 'de' | 'en'
  language?: ContentLanguage
}

/** What `POST /api/public-adapt` takes to make an own version of a captured post. */
export type RemixRequest = {
  intent: 'remix'
  sourceId: string
  imageDirection: string
} & Partial<RemixChoices>

/** The request that starts an own version of a captured post; refuses what the service would refuse. */
export function remixRequest(
  source: { id?: unknown } | null | undefined,
  imageDirection: unknown = '',
  remix: JsonRecord | null = null,
): RemixRequest {
  const sourceId = textForm(source?.id)
  if (!/^\d{8,30}$/.test(sourceId)) throw new AppError('Bitte eine gespeicherte Vorlage auswählen.')
  if (typeof imageDirection !== 'string' || imageDirection.length > DIRECTION_LENGTH) {
    throw new AppError('Deine Bildwünsche dürfen höchstens 2.000 Zeichen lang sein.')
  }
  const request: RemixRequest = { intent: 'remix', sourceId, imageDirection: imageDirection.trim() }
  return remix ? { ...request, ...remixChoices(remix) } : request
}

function remixChoices(remix: JsonRecord): RemixChoices {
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
