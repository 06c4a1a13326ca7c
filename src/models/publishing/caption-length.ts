import { graphemesOf } from '../core/graphemes.ts'
import type { CaptionCapabilities } from './channel-capabilities.ts'

function utf8Length(text: string): number {
  let bytes = 0
  for (const character of text) {
    const code = character.codePointAt(0) as number
    bytes += code < 0x80 ? 1 : code < 0x800 ? 2 : code < 0x10000 ? 3 : 4
  }
  return bytes
}

export interface CaptionMeasure {
  /** In the channel's own unit. */
  length: number
  bytes: number
  tooShort: boolean
  /** Over the length or over the second bound in bytes. */
  tooLong: boolean
}

/** Measures a caption the way its channel counts. */
export function measureCaption(text: string, caption: CaptionCapabilities): CaptionMeasure {
  const length = caption.unit === 'graphemes' ? [...graphemesOf(text)].length : text.length
  const bytes = utf8Length(text)
  return {
    length,
    bytes,
    tooShort: length < (caption.min ?? 0),
    tooLong: length > caption.max || bytes > (caption.maxBytes ?? Number.POSITIVE_INFINITY),
  }
}
