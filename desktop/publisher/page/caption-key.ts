import { HASHTAG } from '../../../src/models/core/hashtags.ts'

/** Nobody sees them, and a platform may leave them out: soft hyphens, marks of direction, control characters. */
const INVISIBLE = /\p{Cf}|(?!\s)\p{Cc}/gu

/** The form in which a caption is compared with what a platform makes of it: shortened, restyled, without hashtags. */
export function captionKey(caption: unknown): string {
  return String(caption ?? '')
    .normalize('NFKC')
    .replace(INVISIBLE, '')
    .replace(/[’‘´`]/g, "'")
    .replace(/[“”„]/g, '"')
    .replace(HASHTAG, ' ')
    .replace(/(?:\p{Extended_Pictographic}|\uFE0F)/gu, ' ')
    .replace(/(?:…|\.\.\.)\s*$/, '')
    .replace(/\s+/g, ' ')
    .trim()
    .toLowerCase()
}

/** Whether a shortened caption is the beginning of the expected one. */
export function captionPrefix(shown: unknown, expected: unknown): boolean {
  const [shownKey, expectedKey] = [captionKey(shown), captionKey(expected)]
  if (shownKey.length < 12 || !expectedKey) return false
  const length = Math.min(60, shownKey.length, expectedKey.length)
  const isEnough = length >= Math.min(24, expectedKey.length)
  return isEnough && shownKey.slice(0, length) === expectedKey.slice(0, length)
}
