import { isRecord, type JsonRecord } from '../core/json.ts'
import type { FontStyleId, TextLook } from './slide-types.ts'
import { applyTikTokLookToDesign, TIKTOK_LOOK_WEIGHT } from './text-looks.ts'

/** The platform's own on-screen typeface. */
export const REMIX_TIKTOK_FONT: FontStyleId = 'tiktok-sans'

/** How a remix writes its texts, taken from the slides of its template. */
export interface SourceTextLook {
  font: FontStyleId
  look: TextLook | null
  boxColor?: string
}

/** Template fonts with a character of their own; every other one becomes the platform's typeface. */
const FONT_FAMILIES: Readonly<Record<string, FontStyleId>> = Object.freeze({
  serif: 'libre-baskerville',
  editorial: 'playfair-display',
  script: 'script',
  handwriting: 'handwriting',
  typewriter: 'typewriter',
})

/** The value met first wins on equal counts. */
function mostCommon(values: unknown[]): unknown {
  const counts = new Map<unknown, number>()
  for (const value of values) if (value) counts.set(value, (counts.get(value) ?? 0) + 1)
  let winner: unknown
  for (const [value, count] of counts) if (count > (counts.get(winner) ?? 0)) winner = value
  return winner
}

export function sourceTextLook(visuals: readonly unknown[]): SourceTextLook {
  const records = visuals.filter(isRecord)
  const font = mostCommon(records.map((visual) => visual.titleFontStyle))
  if (typeof font === 'string' && Object.hasOwn(FONT_FAMILIES, font)) {
    return { font: FONT_FAMILIES[font]!, look: null }
  }
  switch (mostCommon(records.map((visual) => visual.titleHighlight))) {
    case 'light':
      return { font: REMIX_TIKTOK_FONT, look: 'tiktok-box', boxColor: '#ffffff' }
    case 'dark':
      return { font: REMIX_TIKTOK_FONT, look: 'tiktok-box', boxColor: '#000000' }
    default:
      return { font: REMIX_TIKTOK_FONT, look: 'tiktok-classic' }
  }
}

/** A family without a text look changes only the fonts and keeps the colours. */
export function applySourceTextLook<Design>(
  design: Design,
  textLook: SourceTextLook | null | undefined,
): Design {
  if (!isRecord(design) || !textLook) return design
  const { font, look, boxColor } = textLook
  const looked: JsonRecord = look ? applyTikTokLookToDesign(design, look, { boxColor }) : design
  return {
    ...looked,
    titleFontStyle: font,
    bodyFontStyle: font,
    ...(look && { titleFontWeight: TIKTOK_LOOK_WEIGHT, bodyFontWeight: TIKTOK_LOOK_WEIGHT }),
  } as Design
}
