import type { RemixMode } from './remix-request.ts'

export const REMIX_OPTIONS_VERSION = 1
export const MAX_HIGHLIGHT_LENGTH = 300
export const MAX_REMIX_INSTRUCTIONS = 600

/** `source` makes the photos of the template anew, `mood` makes others in a chosen look. */
export const REMIX_PHOTOS = Object.freeze(['source', 'mood'] as const)

/** What the user chose for an own version, as its creation keeps it. */
export type RemixOptions = {
  version: typeof REMIX_OPTIONS_VERSION
  mode: RemixMode
  /** What the texts are to be about. */
  highlight: string
  variants: 1 | 2
  keepHook: boolean
  stickers: boolean
  photos: (typeof REMIX_PHOTOS)[number]
  /** Writes in the language of the template. */
  sourceLanguage?: true
  /** Free wishes in any language. */
  instructions?: string
  /** The language of explanations. */
  uiLanguage?: 'de' | 'en'
}
