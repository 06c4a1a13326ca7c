import { fileURLToPath } from 'node:url'
import { createCanvas, GlobalFonts } from '@napi-rs/canvas'
import { FONT_OPTIONS } from '../../src/models/slide/fonts.ts'
import type { MeasureContext } from '../../src/models/slide/text-measure.ts'

/** A context that measures slide texts with their real fonts, as the interface draws them. */
export function slideFontContext(): MeasureContext {
  for (const font of FONT_OPTIONS) {
    const family = font.family.split(',')[0]!.replaceAll('"', '')
    for (const file of new Set([font.source, ...Object.values(font.sources ?? {})])) {
      if (file)
        GlobalFonts.registerFromPath(fileURLToPath(new URL(`../../public${file}`, import.meta.url)), family)
    }
  }
  return createCanvas(8, 8).getContext('2d') as unknown as MeasureContext
}
