import { t } from '../../locales/translate.ts'
import { CHANNEL_CAPABILITIES, SLIDE_MIN_COUNT, SLIDE_PNG_MAX_BYTES } from './channel-capabilities.ts'

export const PUBLICATION_MAX_PNG_BYTES = SLIDE_PNG_MAX_BYTES
/** Pages of earlier versions send their slides as base64 data addresses, which are longer than the files. */
export const PUBLICATION_MAX_BODY_BYTES = 450_000_000
export const PUBLICATION_MIN_SLIDES = SLIDE_MIN_COUNT
export const PUBLICATION_MAX_SLIDES = CHANNEL_CAPABILITIES.tiktok.images.max
export const PUBLICATION_MAX_INSTAGRAM_SLIDES = CHANNEL_CAPABILITIES.instagram.images.max

export function publicationSlideLabel(count: number): string {
  return t('{count} Slides', { count })
}
