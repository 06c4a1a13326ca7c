/*
 * Breaks the words of a caption into at most two centred lines and paints them on a canvas, with
 * boxes behind them. Captions of video frames and samples of a style end in the same block
 * drawing, which lays out in film units and lets the context's scale bring them to canvas pixels.
 * The layout covers all words, while the visible count only decides which are painted, so a
 * caption can grow without moving. Widths come from the context's current font, so fonts have to
 * be loaded before anything is drawn.
 */
import { applyTextTransform } from '../../models/slide/typography.ts'
import { keywordIndex } from '../../models/video/captions/caption-text.ts'
import { presetState } from '../../models/video/text-animation.ts'
import type { TextStyle } from '../../models/video/text-styles.ts'
import type { VideoFrame } from '../../models/video/video-frame.ts'
import {
  type CaptionItem,
  type CaptionMode,
  captionStyleOf,
  type VideoProject,
} from '../../models/video/video-project.ts'
import type { SlideCanvasElement, SlideContext } from '../canvas.ts'
import { loadTypographyFonts } from '../page-fonts.ts'
import { scaleAbout } from './text-sprites.ts'

/** What a caption shows at one moment. */
export interface CaptionState {
  words: readonly string[]
  /**
   * Words with an index below this are painted. It may exceed the number of words, which shows
   * them all.
   */
  visibleCount: number
  /** The word being spoken; -1 for none. */
  activeIndex: number
  /**
   * In 'word' mode the active word pops in; in 'karaoke' mode it gets an accent box and the words
   * after it are dimmed.
   */
  mode: CaptionMode
  /** How far the newest word has popped in. */
  pop: number
  /** -1 for none. */
  keyword: number
  /** How far the line has come in. */
  enter: number
  /**
   * Preset for the entrance. Without one, with 'none', or once `enter` has reached 1, the block is
   * drawn at rest.
   */
  animation?: string
}

export interface CaptionLine {
  row: number
  width: number
  /** From the middle of the line to the left edge of each word. */
  words: { index: number; x: number; width: number }[]
}

/** The first letter tells where a line begins. */
const RIGHT_TO_LEFT = /^\P{L}*[\p{Script=Hebrew}\p{Script=Arabic}]/u

/** At most two centred lines. They hold all words, so that none moves when another appears. */
export function layoutCaption(ctx: SlideContext, words: readonly string[], maxWidth: number): CaptionLine[] {
  // Measures with the font and letter spacing set on the context, so the caller must set both
  // first.
  const space = ctx.measureText(' ').width
  const lines: CaptionLine[] = []
  for (const [index, word] of words.entries()) {
    const { width } = ctx.measureText(word)
    let line = lines.at(-1)
    // Only the first line can break. With a space of 10 and a limit of 100, words of 60 and 40
    // need 110, so the second word starts line two. From there on everything stays in that line,
    // however wide it gets.
    if (!line || (lines.length === 1 && line.width + space + width > maxWidth)) {
      // Starting at minus one space puts the first word at 0 and leaves no gap in the line's
      // width: -10 + 10 + 60 = 60.
      line = { row: lines.length, width: -space, words: [] }
      lines.push(line)
    }
    line.words.push({ index, x: line.width + space, width })
    line.width += space + width
  }
  // The first letter of the whole caption decides for both lines, even if the second begins in
  // another script.
  const isFromRight = RIGHT_TO_LEFT.test(words.join(' '))
  for (const line of lines) {
    for (const word of line.words) {
      // Moves the origin to the middle of the line, then mirrors it if needed. Words of 60 and 40
      // with a space of 10 start at -55 and 15; mirrored they start at -5 and -55, so the first
      // word stands on the right.
      word.x -= line.width / 2
      if (isFromRight) word.x = -word.x - word.width
    }
  }
  return lines
}

/**
 * What the box and word painters share. Lengths are in film units, and the words in the state are
 * already in their final case.
 */
interface Block {
  ctx: SlideContext
  state: CaptionState
  style: TextStyle
  /** For shadows, which canvases don't scale. */
  scale: number
  size: number
  frameWidth: number
  centerX: number
  top: number
  lineHeight: number
  lines: CaptionLine[]
}

/**
 * Width, height and `centerY` are in canvas pixels; `scale` leads from film units to these.
 */
export interface CaptionPlace {
  width: number
  height: number
  scale?: number
  centerY?: number
}

export function drawCaptionBlock(
  ctx: SlideContext,
  state: CaptionState,
  style: TextStyle,
  { width: shownWidth, height, scale = 1, centerY: shownY = height * style.position }: CaptionPlace,
): void {
  ctx.save()
  // As large as in the film: small letters are wider than those, and their lines would break elsewhere.
  ctx.scale(scale, scale)
  // Back to film units: a canvas 480 wide at a scale of 480 / 1080 is laid out as 1080 wide.
  const [width, centerY] = [shownWidth / scale, shownY / scale]
  const { size } = style
  // Capitals are wider, so the case has to change before the words are measured.
  const texts = style.uppercase
    ? state.words.map((word) => applyTextTransform(word, 'uppercase', ctx))
    : state.words
  ctx.font = `${style.italic ? 'italic ' : ''}${style.weight} ${size}px ${style.font}`
  ctx.textBaseline = 'middle'
  ctx.textAlign = 'left'
  if ('letterSpacing' in ctx) ctx.letterSpacing = `${style.letterSpacing * size}px`
  const maxWidth = (style.box === 'bar' ? 0.78 : 0.8) * width
  const lines = layoutCaption(ctx, texts, maxWidth)
  const lineHeight = (style.box === 'line' || style.box === 'bar' ? 1.42 : 1.3) * size
  const centerX = width / 2
  const block: Block = {
    ctx,
    state: { ...state, words: texts },
    style,
    scale,
    size,
    frameWidth: width,
    centerX,
    top: centerY - (lines.length * lineHeight) / 2,
    lineHeight,
    lines,
  }
  // Opacity is multiplied, so an alpha the caller has set still counts. The blur is multiplied by
  // the scale because canvas filters ignore the transform.
  if (state.animation && state.animation !== 'none' && state.enter < 1) {
    const entrance = presetState(state.animation, state.enter)
    ctx.globalAlpha *= entrance.opacity
    ctx.translate(entrance.dx, entrance.dy)
    scaleAbout(ctx, centerX, centerY, entrance.scale)
    if (entrance.blur > 0) ctx.filter = `blur(${entrance.blur * scale}px)`
  }
  if (style.rotate) {
    ctx.translate(centerX, centerY)
    ctx.rotate((style.rotate * Math.PI) / 180)
    ctx.translate(-centerX, -centerY)
  }
  // The second line takes all words that are left, and a long one would run off the picture.
  const widest = Math.max(maxWidth, ...lines.map((line) => line.width))
  // Shrinks the block only when a line is too wide: with a limit of 864, a line of 1080 gives a
  // factor of 0.8. If all lines fit, the factor is 1.
  scaleAbout(ctx, centerX, centerY, maxWidth / widest)
  // Boxes come first, or they would cover the words.
  drawBoxes(block)
  ctx.lineJoin = 'round'
  for (const line of lines) {
    const y = block.top + line.row * lineHeight + lineHeight / 2
    for (const word of line.words) {
      if (word.index < state.visibleCount) drawWord(block, word, centerX + word.x, y)
    }
  }
  ctx.restore()
}

function fillRound(
  ctx: SlideContext,
  [x, y, width, height]: readonly [number, number, number, number],
  radius: number,
): void {
  ctx.beginPath()
  ctx.roundRect(x, y, width, height, radius)
  ctx.fill()
}

/** What stands behind the words. It grows with them; only a sticker and a bar have their full size at once. */
function drawBoxes({
  ctx,
  state,
  style,
  scale,
  size,
  frameWidth,
  centerX,
  top,
  lineHeight,
  lines,
}: Block): void {
  // Keeps the sticker's shadow and the box colour away from the words drawn next.
  ctx.save()
  ctx.fillStyle = style.boxColor
  if (style.box === 'sticker') {
    // Measures all lines, not just the visible words, which is why the sticker doesn't grow.
    const widest = Math.max(0, ...lines.map(({ width }) => width))
    ctx.shadowColor = 'rgba(17,17,24,.28)'
    ctx.shadowBlur = 18 * scale
    ctx.shadowOffsetY = 6 * scale
    const height = lines.length * lineHeight + 0.36 * size
    fillRound(ctx, [centerX - widest / 2 - 0.5 * size, top - 0.18 * size, widest + size, height], 0.4 * size)
  }
  for (const line of lines) {
    const shown = line.words.filter(({ index }) => index < state.visibleCount)
    // Without a visible word, the minimum and maximum below would be infinite. It also holds back
    // the bar of a line that hasn't begun.
    if (shown.length === 0) continue
    const y = top + line.row * lineHeight
    // Minimum and maximum rather than first and last word, because lines from right to left have
    // their first word on the right.
    const start = Math.min(...shown.map(({ x }) => x))
    const left = centerX + start
    const width = Math.max(...shown.map(({ x, width }) => x + width)) - start
    if (style.box === 'pill') {
      fillRound(ctx, [left - 0.45 * size, y, width + 0.9 * size, lineHeight], 0.32 * lineHeight)
    } else if (style.box === 'line') {
      const box = [left - 0.3 * size, y + 0.06 * lineHeight, width + 0.6 * size, 0.88 * lineHeight] as const
      fillRound(ctx, box, 0.12 * size)
    } else if (style.box === 'bar') {
      ctx.fillRect(0.06 * frameWidth, y + 0.04 * lineHeight, 0.88 * frameWidth, 0.92 * lineHeight)
    } else if (style.box === 'marker') {
      const box = [left - 0.12 * size, y + 0.42 * lineHeight, width + 0.24 * size, 0.46 * lineHeight] as const
      fillRound(ctx, box, 0.08 * size)
    }
  }
  ctx.restore()
}

function drawWord(
  { ctx, state, style, scale, size }: Block,
  { index, width }: CaptionLine['words'][number],
  x: number,
  y: number,
): void {
  const text = state.words[index]!
  const isActive = index === state.activeIndex
  const isKaraoke = state.mode === 'karaoke'
  // The spoken karaoke word is white on the accent colour, so it gives up its keyword colour.
  const isKeyword = index === state.keyword && !(isKaraoke && isActive)
  ctx.save()
  if (isKaraoke && isActive) {
    ctx.fillStyle = style.accent
    fillRound(ctx, [x - 0.14 * size, y - 0.62 * size, width + 0.28 * size, 1.24 * size], 0.24 * size)
  }
  // At a pop of 0 the word has 40 % opacity and 82 % size; it is opaque from 0.6 on, but reaches
  // full size only at 1.
  if (state.mode === 'word' && isActive && state.pop < 1) {
    ctx.globalAlpha *= Math.min(1, 0.4 + state.pop)
    scaleAbout(ctx, x + width / 2, y, 0.82 + 0.18 * state.pop)
  }
  if (isKaraoke && !isKeyword && index > state.activeIndex) ctx.globalAlpha *= 0.72
  ctx.fillStyle = isKeyword ? style.keywordColor : isKaraoke && isActive ? '#ffffff' : style.color
  // The glow is a pass of its own beneath the text. Unless a shadow replaces these settings, they
  // also apply to the next stroke or fill.
  if (style.glow) {
    ctx.shadowColor = style.accent
    ctx.shadowBlur = style.glow * scale
    ctx.fillText(text, x, y)
  }
  if (style.shadow) {
    ctx.shadowColor = 'rgba(0,0,0,.5)'
    ctx.shadowBlur = style.shadow * scale
    ctx.shadowOffsetY = style.shadow * 0.25 * scale
  }
  // A stroke lies half inside the letters, where the fill covers it, so double the width leaves
  // the wanted one outside. The shadow is then switched off, or the fill would cast it onto the
  // stroke.
  if (style.stroke) {
    ctx.strokeStyle = style.strokeColor
    ctx.lineWidth = style.stroke * 2
    ctx.strokeText(text, x, y)
    ctx.shadowColor = 'transparent'
  }
  ctx.fillText(text, x, y)
  ctx.restore()
}

/** The caption of a frame, in the project's style. */
export function drawCaption(
  ctx: SlideContext,
  { caption }: Pick<VideoFrame, 'caption'>,
  project: VideoProject,
  width: number,
  height: number,
  scale: number,
): void {
  if (!caption) return
  const { highlightKeywords, animation } = project.captions
  const state: CaptionState = {
    ...caption,
    words: caption.words.map(({ text }) => text),
    keyword: highlightKeywords ? keywordIndex(caption.words) : -1,
    animation: animation.preset,
  }
  drawCaptionBlock(ctx, state, captionStyleOf(project, caption.caption), { width, height, scale })
}

/** A style in small, for choosing it. */
export function drawStyleSample(
  canvas: SlideCanvasElement,
  style: TextStyle,
  words: readonly string[] = ['Mehr', 'Ruhe'],
  { mode = 'line', activeIndex = -1 }: { mode?: CaptionMode; activeIndex?: number } = {},
): void {
  const { width, height } = canvas
  const ctx = canvas.getContext('2d') as SlideContext
  const ground = ctx.createLinearGradient(0, 0, width, height)
  ground.addColorStop(0, '#3a4a63')
  ground.addColorStop(1, '#8a7f72')
  ctx.fillStyle = ground
  ctx.fillRect(0, 0, width, height)
  // A finished caption: all words are visible and settled, and the last one is the keyword.
  const state = {
    words,
    mode,
    activeIndex,
    visibleCount: words.length,
    keyword: words.length - 1,
    pop: 1,
    enter: 1,
  }
  // Text is 2.3 times as large against the picture as in the film. A canvas 270 wide gets a scale
  // of 0.575, so lines break as in a frame about 470 wide.
  const scale = (width / 1080) * 2.3
  drawCaptionBlock(ctx, state, style, { width, height, scale, centerY: height / 2 })
}

/** A caption drawn before its font has come would look different in the exported video. */
export async function loadCaptionFonts(
  project: VideoProject,
  captions: readonly CaptionItem[] = [],
): Promise<void> {
  const styles = [captionStyleOf(project), ...captions.map((caption) => captionStyleOf(project, caption))]
  // Styles with the same weight and family share a key, so that font is requested once.
  const fonts = new Map(styles.map(({ font, weight }) => [`${weight} ${font}`, { family: font, weight }]))
  await loadTypographyFonts(...fonts.values())
}
