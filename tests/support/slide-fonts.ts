import { createCanvas } from '@napi-rs/canvas'
import type { MeasureContext } from '../../src/models/slide/text-measure.ts'
import { registerSlideFonts } from './node-canvas.ts'

/** A context that measures slide texts with their real fonts, as the interface draws them. */
export function slideFontContext(): MeasureContext {
  registerSlideFonts()
  return createCanvas(8, 8).getContext('2d') as unknown as MeasureContext
}
