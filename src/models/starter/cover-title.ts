import { roundTo } from '../core/numbers.ts'
import { SLIDE_HEIGHT } from '../slide/render-formats.ts'
import { sizingContext } from '../slide/sizing-context.ts'
import type { Frame, Slide, SlideDesign, TextRole } from '../slide/slide-types.ts'
import { isTextRoleVisible, normalizedTextFrames } from '../slide/text-frames.ts'
import { GENERATED_TEXT_AREA } from '../slide/text-placement.ts'
import { drawnTextSizing, textAlign } from '../slide/text-sizing.ts'

/** Above it, platforms lay no buttons over the right edge. */
const BUTTONS_TOP = 0.3
const GAP = 0.018

function frameKeys(role: TextRole, { x, y, width, height }: Frame): SlideDesign {
  return {
    [`${role}X`]: roundTo(x, 4),
    [`${role}Y`]: roundTo(y, 4),
    [`${role}Width`]: roundTo(width, 4),
    [`${role}Height`]: roundTo(height, 4),
  }
}

interface Placed {
  frame: Frame
  size: number
  lines: number
}

/** A text in a frame, whose height then is that of its lines. */
function placeIn(slide: Slide, role: TextRole, frame: Frame, size?: number): Placed {
  const design = { ...slide.design, ...frameKeys(role, frame), ...(size && { [`${role}FontSize`]: size }) }
  const { fit, textTypography } = drawnTextSizing(sizingContext(), { ...slide, design }, role)
  const lines = fit.lines.length
  const height = (lines * fit.size * textTypography.lineHeight) / SLIDE_HEIGHT + 0.006
  return { frame: { ...frame, height }, size: fit.size, lines }
}

/** The part of the frame that no platform's buttons cover. */
function besideButtons(frame: Frame, isCentered: boolean): Frame {
  const right = Math.min(frame.x + frame.width, GENERATED_TEXT_AREA.right)
  const left = isCentered ? Math.max(frame.x, 1 - right) : frame.x
  return { ...frame, x: left, width: right - left }
}

/** The title in a frame at its largest size, and at smaller ones that may need fewer lines. */
function titlesIn(slide: Slide, frame: Frame): Placed[] {
  const largest = placeIn(slide, 'title', frame)
  const placed = [largest]
  for (let size = largest.size; placed.at(-1)!.lines > 1 && size > largest.size * 0.7; ) {
    size = Math.floor(size * 0.93)
    placed.push(placeIn(slide, 'title', frame, size))
  }
  return placed
}

/** One line less is worth slightly smaller letters. */
const worth = ({ size, lines }: Placed) => size * 0.94 ** lines

/**
 * A cover has to be read on a card: its title fills the part of the photo that its frame marks as free, at
 * most at the size it was designed with. The second text follows right below.
 */
export function withCoverTitle(slide: Slide): Slide {
  const design = slide.design!
  const { title: frame } = normalizedTextFrames(design)
  const narrow = besideButtons(frame, textAlign(design, 'title') === 'center')
  const hasBody = isTextRoleVisible(slide, 'body')
  const body = hasBody ? placeIn(slide, 'body', { ...narrow, height: 0.3 }) : null
  const room = frame.height - (body ? body.frame.height + GAP : 0)

  const frames = [{ ...narrow, height: room }]
  const roomAbove = BUTTONS_TOP - frame.y
  if (roomAbove > 0.08) frames.push({ ...frame, height: Math.min(roomAbove, room) })
  const [title] = frames.flatMap((frame) => titlesIn(slide, frame)).sort((a, b) => worth(b) - worth(a))
  const { size, frame: titleFrame } = title!
  const below = { ...narrow, y: titleFrame.y + titleFrame.height + GAP, height: body?.frame.height ?? 0.1 }
  return {
    ...slide,
    design: {
      ...design,
      titleFontSize: size,
      ...frameKeys('title', titleFrame),
      ...(body && frameKeys('body', below)),
    },
  }
}
