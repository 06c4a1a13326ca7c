import { type JsonRecord, recordsOf } from '../core/json.ts'
import { sha256Hex } from '../core/sha256.ts'
import { sortedJson } from '../core/sorted-json.ts'

/** What no picture of a slide shows. */
const unseenFields = new Set([
  'imagePrompt',
  'imagePending',
  'sourceIndex',
  'sourceSlide',
  'schemaVersion',
  'videoDurationSeconds',
  'videoTransition',
])

/**
 * Names what the slides of a draft show. Two devices, or two versions of this program, draw the same slides with
 * other bytes; this stays the same.
 */
export function drawnContentHash(draft: object): string {
  const { slides, theme, brand, image, language } = draft as JsonRecord
  const drawn = {
    slides: recordsOf(slides).map((slide) =>
      Object.fromEntries(Object.entries(slide).filter(([field]) => !unseenFields.has(field))),
    ),
    theme,
    brand,
    image,
    language,
  }
  return sha256Hex(sortedJson(drawn))
}
