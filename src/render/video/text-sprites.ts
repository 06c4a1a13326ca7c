/*
 * Finds a text in a drawn slide by comparing it with the same slide without that text, and draws
 * the cutout at any moment of its animation. The differing pixels are split by the gaps between
 * them into lines, words and letters, which later appear one after the other or carry the
 * highlighter. Sprites are measured in pixels of the full-size slide; drawing multiplies these by
 * a scale, so one sprite serves canvases of different sizes.
 */
import { clamp } from '../../models/core/numbers.ts'
import type { AnimationState } from '../../models/video/text-animation.ts'
import { type SlideCanvasElement, type SlideContext, sizedContext } from '../canvas.ts'

/** The first and last pixel of something, both included. */
interface Span {
  from: number
  to: number
}

interface SpriteWord extends Span {
  glyphs: Span[]
}

/**
 * The line's own span counts rows, while those of its words and letters count columns.
 */
interface SpriteLine extends Span {
  words: SpriteWord[]
}

/** One text of a slide, cut out of its picture. Everything in it counts from its own corner. */
export interface TextSprite {
  canvas: OffscreenCanvas
  x: number
  y: number
  width: number
  height: number
  lines: SpriteLine[]
  wordCount: number
  glyphCount: number
}

/**
 * Sum over red, green and blue up to which two pixels count as equal, so 2 + 2 + 2 is still no
 * text.
 */
const TEXT_DIFFERENCE = 6
const MARGIN = 2
/**
 * Rows up to 6 apart belong to one line: five empty rows, as below the dot of an i, are bridged,
 * and six part two lines.
 */
const LINE_GAP = 6

const pixelsOf = (canvas: SlideCanvasElement): Uint8ClampedArray =>
  (canvas.getContext('2d') as SlideContext).getImageData(0, 0, canvas.width, canvas.height).data

/**
 * Cuts out what differs between a slide and the same slide without one text. Null when nothing does, or when
 * so much does that hiding the text has moved the rest.
 */
export function extractSprite(full: SlideCanvasElement, without: SlideCanvasElement): TextSprite | null {
  // Both pictures must have the same size, as one index reads from both.
  const { width, height } = full
  const [shown, hidden] = [pixelsOf(full), pixelsOf(without)]
  const isText = new Uint8Array(width * height)
  let count = 0
  // Starts inside out, so that the first text pixel sets all four edges.
  let [left, right, top, bottom] = [width, -1, height, -1]
  for (let pixel = 0, at = 0; pixel < isText.length; pixel++, at += 4) {
    const difference =
      Math.abs(shown[at]! - hidden[at]!) +
      Math.abs(shown[at + 1]! - hidden[at + 1]!) +
      Math.abs(shown[at + 2]! - hidden[at + 2]!)
    if (difference <= TEXT_DIFFERENCE) continue
    isText[pixel] = 1
    count++
    const x = pixel % width
    const y = (pixel - x) / width
    if (x < left) left = x
    if (x > right) right = x
    if (y < top) top = y
    if (y > bottom) bottom = y
  }
  if (count === 0 || count > isText.length / 2) return null

  const x = Math.max(0, left - MARGIN)
  const y = Math.max(0, top - MARGIN)
  // `right` and `bottom` are the last text pixels, hence the + 1. Text from column 20 to 80 gives
  // x = 18 and a width of 83 - 18 = 65. At the picture's edge the margin is cut short.
  const box = {
    x,
    y,
    width: Math.min(width, right + MARGIN + 1) - x,
    height: Math.min(height, bottom + MARGIN + 1) - y,
  }
  const ctx = sizedContext(new OffscreenCanvas(1, 1), box.width, box.height)
  const cut = ctx.createImageData(box.width, box.height)
  const isMarked = (column: number, row: number) => isText[(box.y + row) * width + box.x + column] === 1
  for (let row = 0; row < box.height; row++) {
    for (let column = 0; column < box.width; column++) {
      if (!isMarked(column, row)) continue
      const from = ((box.y + row) * width + box.x + column) * 4
      const to = (row * box.width + column) * 4
      // Text pixels are copied opaque, with the ground already mixed into their smooth edges; the
      // rest stays transparent.
      cut.data.set(shown.subarray(from, from + 3), to)
      cut.data[to + 3] = 255
    }
  }
  ctx.putImageData(cut, 0, 0)

  const lines = linesOf(box, isMarked)
  const words = lines.flatMap((line) => line.words)
  return {
    ...box,
    canvas: ctx.canvas as OffscreenCanvas,
    lines,
    wordCount: words.length,
    glyphCount: words.reduce((sum, { glyphs }) => sum + glyphs.length, 0),
  }
}

/** Marked positions as stretches; the next position joins when it is at most `reach` away. */
function stretches(from: number, to: number, reach: number, isMarked: (at: number) => boolean): Span[] {
  // With a reach of 2, the marked positions 1, 2 and 5 become 1–2 and 5–5; with a reach of 3 they
  // are one stretch.
  const found: Span[] = []
  for (let at = from; at <= to; at++) {
    if (!isMarked(at)) continue
    const last = found.at(-1)
    if (last && at - last.to <= reach) last.to = at
    else found.push({ from: at, to: at })
  }
  return found
}

function linesOf(
  { width, height }: { width: number; height: number },
  isMarked: (column: number, row: number) => boolean,
): SpriteLine[] {
  const rowHasText = (row: number) => {
    for (let column = 0; column < width; column++) if (isMarked(column, row)) return true
    return false
  }
  return stretches(0, height - 1, LINE_GAP, rowHasText).map((line) => {
    // Lays all rows of the line on top of each other, so a gap counts only if it is empty over the
    // line's whole height.
    const columns = new Uint8Array(width)
    for (let row = line.from; row <= line.to; row++) {
      for (let column = 0; column < width; column++) if (isMarked(column, row)) columns[column] = 1
    }
    const hasText = (column: number) => columns[column] === 1
    // Wider gaps are needed in taller lines: a span of 100 rows asks for 22 columns, one of 29 for
    // the minimum of 10. Letters part at a single empty column, so letters that touch or overhang
    // count as one.
    const wordGap = Math.max(10, Math.round((line.to - line.from) * 0.22))
    const words = stretches(0, width - 1, wordGap, hasText).map((word) => ({
      ...word,
      glyphs: stretches(word.from, word.to, 1, hasText),
    }))
    return { ...line, words }
  })
}

/** How many pieces a text that is being typed shows. */
export function typewriterCount(reveal: number, units: number): number {
  // Rounds up, so the first piece shows as soon as typing begins. The tiny subtraction absorbs
  // floating-point error: 0.07 * 100 is slightly above 7 and would otherwise give 8.
  return reveal <= 0 ? 0 : Math.min(units, Math.ceil(reveal * units - 1e-9))
}

/** Draws a text as it looks at one moment. The scale leads from a frame 1080 wide to the canvas. */
export function drawSpriteState(
  ctx: SlideContext,
  sprite: TextSprite,
  state: AnimationState,
  scale: number,
  accent: string,
): void {
  const { x, y, width, height, canvas } = sprite
  ctx.save()
  ctx.globalAlpha *= state.opacity
  const centerX = (x + width / 2) * scale
  const centerY = (y + height / 2) * scale
  // Scales and turns the text about its own middle. The shift comes first, so the state's scale
  // doesn't change its distance.
  ctx.translate(centerX + state.dx * scale, centerY + state.dy * scale)
  ctx.scale(state.scale, state.scale)
  ctx.rotate((state.rotate * Math.PI) / 180)
  ctx.translate(-centerX, -centerY)
  if (state.blur > 0) ctx.filter = `blur(${state.blur * scale}px)`
  // Uncovers from the left. The clip is set before the highlighter and the text, so it holds for
  // both.
  if (state.wipe < 1) {
    ctx.beginPath()
    ctx.rect((x - 4) * scale, (y - 4) * scale, (width + 8) * state.wipe * scale, (height + 8) * scale)
    ctx.clip()
  }
  if (state.sweep > 0) drawHighlighter(ctx, sprite, state.sweep, scale, accent)
  const units = state.letters ? sprite.glyphCount : sprite.wordCount
  if (state.reveal >= 1 || units === 0) {
    ctx.drawImage(canvas, x * scale, y * scale, width * scale, height * scale)
  } else {
    drawPieces(ctx, sprite, state, units, scale)
  }
  ctx.restore()
}

/** Marks the lines one after the other. */
function drawHighlighter(
  ctx: SlideContext,
  { x, y, lines }: TextSprite,
  sweep: number,
  scale: number,
  accent: string,
): void {
  const strokes = lines.map(({ from, to, words }) => ({
    from,
    height: to - from,
    left: words[0]?.from ?? 0,
    length: (words.at(-1)?.to ?? 0) - (words[0]?.from ?? 0),
  }))
  // The sweep is shared out by length: with lines of 300 and 100, a sweep of 0.875 gives 350,
  // which is the whole first line and 50 of the second. The 1 stands in when the lengths add up to
  // 0, so that even a text one column wide gets its stroke.
  let left = sweep * (strokes.reduce((sum, { length }) => sum + length, 0) || 1)
  ctx.save()
  ctx.globalAlpha *= 0.32
  ctx.fillStyle = accent
  for (const stroke of strokes) {
    if (left <= 0) break
    const length = Math.min(stroke.length, left)
    left -= length
    ctx.fillRect(
      (x + stroke.left - 6) * scale,
      (y + stroke.from + 0.45 * stroke.height) * scale,
      (length + 12) * scale,
      0.65 * stroke.height * scale,
    )
  }
  ctx.restore()
}

/** Draws the words or letters that are there already. */
function drawPieces(
  ctx: SlideContext,
  sprite: TextSprite,
  { reveal, wordPop, letters }: AnimationState,
  count: number,
  scale: number,
): void {
  // Lines from top to bottom, pieces from left to right; the index in this list sets when each
  // appears.
  const pieces = sprite.lines.flatMap((line) =>
    line.words.flatMap((word): Span[] => (letters ? word.glyphs : [word])).map((span) => ({ span, line })),
  )
  const typed = typewriterCount(reveal, count)
  // These margins are smaller than the gaps that part pieces, so no cutout holds pixels of its
  // neighbour.
  const margin = letters ? 1 : 3
  for (const [index, { span, line }] of pieces.entries()) {
    // Each piece takes as long as a few of them need to appear.
    const arriving = ((reveal - index / count) * count) / (letters ? 4 : 1.5)
    // With four popping words at a reveal of 0.5, the second stands at 0.25 * 4 / 1.5 = 0.67 and
    // the third at 0. Without the pop, a piece is either there or not.
    const shown = wordPop ? clamp(arriving, 0, 1) : Number(index < typed)
    if (shown <= 0) continue
    const left = Math.max(0, span.from - margin)
    const top = Math.max(0, line.from - 3)
    const width = Math.min(sprite.width, span.to + margin + 1) - left
    const height = Math.min(sprite.height, line.to + 4) - top
    const [x, y] = [(sprite.x + left) * scale, (sprite.y + top) * scale]
    // Fast at first, then slowing down: halfway in, a piece is 87.5 % settled, so a letter sits
    // 1.75 below its place and a word has 97.5 % of its size.
    const settled = 1 - (1 - shown) ** 3
    ctx.save()
    ctx.globalAlpha *= shown
    if (letters) ctx.translate(0, (1 - settled) * 14 * scale)
    else if (wordPop) scaleAbout(ctx, x + (width * scale) / 2, y + (height * scale) / 2, 0.8 + 0.2 * settled)
    ctx.drawImage(sprite.canvas, left, top, width, height, x, y, width * scale, height * scale)
    ctx.restore()
  }
}

/**
 * The point (x, y) stays where it is. The change lasts until the caller restores the context.
 */
export function scaleAbout(ctx: SlideContext, x: number, y: number, factor: number): void {
  ctx.translate(x, y)
  ctx.scale(factor, factor)
  ctx.translate(-x, -y)
}
