import { oneLine } from '../core/text.ts'
import { CREATOR_MOODS, type CreatorMood } from '../creator/creator-looks.ts'
import type { RemixMode, RemixRequest } from './remix-request.ts'

/** What the user can set before an own version is made. */
export interface RemixDialogOptions {
  /** `close` stays with the original, `own` brings a topic of its own. */
  approach: 'close' | 'own'
  /** Keeps the original's topic and takes another angle. */
  keepTopic: boolean
  keepRoles: boolean
  keepHook: boolean
  stickers: boolean
  photos: 'source' | 'mood'
  mood: CreatorMood
  topic: string
  /** Wishes for the photos. */
  direction: string
  instructions: string
  variants: 1 | 2
}

export const REMIX_DIALOG_DEFAULTS: Readonly<RemixDialogOptions> = Object.freeze({
  approach: 'close',
  keepTopic: false,
  keepRoles: true,
  keepHook: true,
  stickers: true,
  photos: 'source',
  mood: 'natural',
  topic: '',
  direction: '',
  instructions: '',
  variants: 1,
})

const DIRECTION_LENGTH = 2000

/** What an image request says of a mood. */
export const MOOD_PHOTO_LOOKS: Readonly<Record<CreatorMood, string>> = Object.freeze({
  natural: 'natural, everyday real-life photos in soft daylight with a candid phone-camera feel',
  warm: 'warm, cozy photos with golden light, soft textures and inviting colours',
  moody: 'dark, atmospheric photos with deep shadows and a calm cinematic mood',
  mystic: 'mystical, calm and still photos with soft haze, gentle light and a serene mood',
})

export function withDefaults(options: Partial<RemixDialogOptions>): RemixDialogOptions {
  return { ...REMIX_DIALOG_DEFAULTS, ...options }
}

/** The German name of a mood. */
export function moodLabelOf(mood: unknown): string {
  const [first] = CREATOR_MOODS
  return (CREATOR_MOODS.find(({ id }) => id === mood) ?? first)?.label ?? ''
}

export function remixModeOf(options: Partial<RemixDialogOptions>): RemixMode {
  const { approach, keepTopic, keepRoles } = withDefaults(options)
  if (approach !== 'own') return 'faithful'
  return keepTopic ? 'topic' : keepRoles ? 'format' : 'style'
}

/** Never longer than the service takes; the look of the photos goes before the wishes. */
export function remixImageDirection(options: Partial<RemixDialogOptions>): string {
  const { photos, mood, direction } = withDefaults(options)
  const description = MOOD_PHOTO_LOOKS[mood] ?? MOOD_PHOTO_LOOKS.natural
  const look = photos === 'mood' ? `Photo look for every slide: ${description}.` : ''
  const wishes = direction.trim().slice(0, DIRECTION_LENGTH - look.length - 1)
  return [look, wishes].filter(Boolean).join(' ')
}

interface RemixLanguages {
  uiLanguage?: string
  /** The language to write in. */
  language?: string | null
  /** Writes in the language of the template; only a faithful version can. */
  sourceLanguage?: boolean
}

/** The two things that `remixRequest` takes besides the post. */
export function remixDialogRequest(
  options: Partial<RemixDialogOptions>,
  { uiLanguage = 'de', language = null, sourceLanguage = false }: RemixLanguages = {},
): { imageDirection: string; remix: Partial<Omit<RemixRequest, 'language'>> & { language?: string } } {
  const { variants, keepHook, stickers, photos, topic, instructions } = withDefaults(options)
  const mode = remixModeOf(options)
  const wishes = oneLine(instructions).slice(0, 600)
  return {
    imageDirection: remixImageDirection(options),
    remix: {
      mode,
      variants: variants === 2 ? 2 : 1,
      keepHook: mode === 'faithful' || (mode !== 'style' && keepHook !== false),
      stickers: stickers !== false,
      photos: photos === 'mood' ? 'mood' : 'source',
      highlight: mode === 'faithful' ? '' : oneLine(topic).slice(0, 300),
      uiLanguage: uiLanguage === 'en' ? 'en' : 'de',
      ...(language && { language }),
      ...(sourceLanguage && mode === 'faithful' && { sourceLanguage }),
      ...(wishes && { instructions: wishes }),
    },
  }
}
