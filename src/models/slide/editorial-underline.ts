import { deepEqual } from '../core/deep-values.ts'
import { createLayerId, MAX_LAYERS } from './layers.ts'
import type { Frame, LineLayer, Slide, SlideLayer } from './slide-types.ts'
import { normalizedTextFrames } from './text-frames.ts'

const PURPOSE = 'editorial-underline'

/** Stored places are rounded. */
const SAME_PLACE = 0.001

function belowHeading({ design }: Slide): number {
  const { y, height } = normalizedTextFrames(design).title
  return Math.min(0.96, y + height + 0.018)
}

/** The line, as long as nobody has put it elsewhere. */
function lineBelowHeading(slide: Slide): LineLayer | undefined {
  const line = underlineLayer(slide)
  return line && Math.abs(line.y - belowHeading(slide)) <= SAME_PLACE ? line : undefined
}

/** A heading that moves, or becomes longer or shorter, takes its line along. One that was put elsewhere stays there. */
export function keepUnderlined(before: Slide, after: Slide): Slide {
  const line = lineBelowHeading(before)
  if (!line || !after.layers.includes(line)) return after
  const [was, is] = [before, after].map(({ design }) => normalizedTextFrames(design).title) as [Frame, Frame]
  if (deepEqual(was, is)) return after
  const x = line.x + is.x - was.x + (is.width - was.width) / 2
  const moved = { ...line, x, y: belowHeading(after) }
  return { ...after, layers: after.layers.with(after.layers.indexOf(line), moved) }
}

/** What is deleted together with the heading. */
export function withoutUnderline(slide: Slide): SlideLayer[] {
  const line = lineBelowHeading(slide)
  return line ? slide.layers.filter((layer) => layer !== line) : slide.layers
}

/** The line under a heading, which can be styled like any other. */
export function underlineLayer(slide: Slide): LineLayer | undefined {
  return slide.layers.find((layer): layer is LineLayer => layer.type === 'line' && layer.purpose === PURPOSE)
}

export function isUnderlined(slide: Slide): boolean {
  return underlineLayer(slide) !== undefined || slide.design?.titleUnderline === true
}

export function setUnderlined(slide: Slide, underlined: boolean): Slide {
  const known = underlineLayer(slide)
  // A drawn underline of the design becomes, or gives way to, the line.
  const design = { ...slide.design, titleUnderline: false }
  if (!underlined) return { ...slide, design, layers: slide.layers.filter((layer) => layer !== known) }
  if (known || slide.layers.length >= MAX_LAYERS) return { ...slide, design }
  const { x, width } = normalizedTextFrames(slide.design).title
  const line: LineLayer = {
    id: createLayerId(),
    type: 'line',
    purpose: PURPOSE,
    x: x + 0.3 * width,
    y: belowHeading(slide),
    width: 0.4 * width,
    height: 0.02,
    visible: true,
    opacity: 1,
    rotation: 0,
    color: slide.design?.underlineColor ?? '#cbb8f4',
    strokeWidth: 8,
    cap: 'round',
  }
  return { ...slide, design, layers: [...slide.layers, line] }
}
