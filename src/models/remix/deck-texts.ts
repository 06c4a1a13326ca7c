import { textForm } from '../core/text.ts'
import type { CreationJob } from '../creation/creation-job.ts'
import { inLanguage } from '../slide/hyphenation.ts'
import { sizingContext } from '../slide/sizing-context.ts'
import type { Frame, Slide, SlideDesign, TextRole } from '../slide/slide-types.ts'
import { storedSlideText } from '../slide/stored-slide.ts'
import { budgetSlideText } from '../slide/text-budget.ts'
import { MIN_TEXT_FRAME } from '../slide/text-frames.ts'
import {
  fitDesignToSafeArea,
  GENERATED_TEXT_AREA,
  type TextArea,
  withWholeColumns,
} from '../slide/text-placement.ts'
import { drawnTextSizing, referenceTextBoxes, textAlign } from '../slide/text-sizing.ts'
import type { SlideCopy } from './remix-details.ts'
import type { TextVariant } from './remix-text.ts'

// Wishes can move slides and put new ones between them. So the place of a slide and the place of its words in a
// text variant are two numbers, and both begin at 0.

/** Of a title to the text that belongs below it, in heights of the slide. */
const LARGEST_GAP = 0.06

type PreparedJob = Pick<CreationJob, 'preparation' | 'language' | 'remixRequest' | 'approvedPlan'>

/** Which text of a variant a slide shows; null for a slide with words of its own. */
export function textIndexAt({ preparation }: PreparedJob, position: number): number | null {
  const textIndex = preparation?.slides[position]?.textIndex
  return textIndex === undefined ? position : textIndex
}

/** The slide that shows a text of the variants. */
export function positionOfText({ preparation }: PreparedJob, textIndex: number): number {
  const position = preparation?.slides.findIndex((slide) => slide.textIndex === textIndex) ?? -1
  return position < 0 ? textIndex : position
}

/**
 * The words of a slide as a draft stores them. An AI's are cut to what can be read, the first slide as a hook; those
 * that a person approved stay whole and are only set smaller.
 */
export function slideWords(
  { language, remixRequest, approvedPlan }: Omit<PreparedJob, 'preparation'>,
  text: SlideCopy,
  { position, textIndex }: { position: number; textIndex: number },
): SlideCopy {
  const base = remixRequest?.textBudgets?.[textIndex]
  const { title, body } = approvedPlan
    ? text
    : budgetSlideText(text, { hook: position === 0, language, base })
  return { title: storedSlideText(title, 'title'), body: storedSlideText(body, 'body') }
}

/** The words that a variant gives to every slide. Null where a slide keeps its own. */
export function deckTexts(job: PreparedJob, variant: TextVariant): (SlideCopy | null)[] {
  const count = job.preparation?.slides.length ?? variant.slides.length
  return Array.from({ length: count }, (_, position) => {
    const textIndex = textIndexAt(job, position)
    const text = textIndex === null ? undefined : variant.slides[textIndex]
    return textIndex !== null && text ? slideWords(job, text, { position, textIndex }) : null
  })
}

interface ShownSlide {
  title?: unknown
  body?: unknown
  sourceIndex?: unknown
}

/** Where a slideshow shows a prepared slide by now, wherever it was moved; -1 when it was deleted. */
export function placeInDraft(
  slides: readonly ShownSlide[],
  { preparation }: PreparedJob,
  position: number,
): number {
  const original = preparation?.slides[position]?.sourceIndex
  const knowsOriginals = slides.some(({ sourceIndex }) => Number.isInteger(sourceIndex))
  if (Number.isInteger(original) && knowsOriginals) {
    return slides.findIndex(({ sourceIndex }) => sourceIndex === original)
  }
  return position < slides.length ? position : -1
}

/** The places in a slideshow that still show these texts of a variant word for word, each with its text. */
export function placesOfTexts(
  slides: readonly ShownSlide[],
  job: PreparedJob,
  { variant, indices }: { variant: TextVariant; indices: readonly number[] },
): Map<number, number> {
  const texts = deckTexts(job, variant)
  return new Map(
    indices.flatMap((textIndex) => {
      const position = positionOfText(job, textIndex)
      const place = placeInDraft(slides, job, position)
      const text = texts[position]
      const { title, body } = slides[place] ?? {}
      const isSame = text && textForm(title) === text.title && textForm(body) === text.body
      return isSame ? [[place, textIndex] as const] : []
    }),
  )
}

/** Whether nobody has changed a word since the draft took its texts from this variant. */
export function showsVariant(slides: readonly ShownSlide[], job: PreparedJob, variant: TextVariant): boolean {
  const texts = deckTexts(job, variant)
  return (
    texts.length === slides.length &&
    texts.every((text, position) => {
      const { title, body } = slides[position] ?? {}
      return !text || (textForm(title) === text.title && textForm(body) === text.body)
    })
  )
}

/** A slide with these words. They show, though its template may have had a photo alone there, or a single text. */
export function withWords<Slide extends object>(
  slide: Slide & { design?: SlideDesign | null },
  { title, body }: SlideCopy,
): Slide {
  const { design } = slide
  if (!design) return { ...slide, title, body }
  const shown = {
    ...(title && { titleVisible: true, ...(design.titleOpacity === 0 && { titleOpacity: 1 }) }),
    ...(body && { bodyVisible: true, ...(design.bodyOpacity === 0 && { bodyOpacity: 1 }) }),
  }
  return { ...slide, title, body, design: { ...design, ...shown } }
}

/** What is safe, and wherever somebody has put the texts. */
function areaOf(frames: readonly Frame[]): TextArea {
  const { left, right, top, bottom } = GENERATED_TEXT_AREA
  const area = {
    left: Math.min(left, ...frames.map(({ x }) => x)),
    right: Math.max(right, ...frames.map(({ x, width }) => x + width)),
    top: Math.min(top, ...frames.map(({ y }) => y)),
    bottom: Math.max(bottom, ...frames.map(({ y, height }) => y + height)),
  }
  return { ...area, centerLeft: area.left }
}

/** A frame for other words. That of a single line hugs it, and says nothing of the room that longer ones have there. */
function frameFor(slide: Slide, role: TextRole, area: TextArea): SlideDesign {
  const { x, width } = referenceTextBoxes(slide.design)[role]
  const height = { [`${role}Height`]: MIN_TEXT_FRAME.height }
  if (drawnTextSizing(sizingContext(), slide, role).fit.lines.length > 1) return height
  const align = textAlign(slide.design ?? {}, role)
  const [before, behind] = [x - area.left, area.right - x - width]
  const both = Math.min(before, behind)
  const left = align === 'left' ? 0 : align === 'center' ? both : before
  const right = align === 'right' ? 0 : align === 'center' ? both : behind
  return { ...height, [`${role}X`]: x - left, [`${role}Width`]: width + left + right }
}

/** A finished slide with other words, which stand where the earlier ones stood and are as large. */
export function withOtherWords(slide: Slide, words: SlideCopy, language: unknown): Slide {
  const others = (['title', 'body'] as const).filter((role) => slide[role] !== words[role])
  if (others.length === 0) return slide
  const written = withWords(slide, words)
  if (!written.design) return written
  const { title, body } = referenceTextBoxes(slide.design)
  const area = areaOf([title, body])
  const place = (design: SlideDesign) =>
    fitDesignToSafeArea({ ...written, design: withWholeColumns(design) }, { area })
  return inLanguage(language, () => {
    const frames = others.map((role) => frameFor(slide, role, area))
    const placed = place(Object.assign({}, written.design, ...frames))
    const gap = body.y - title.y - title.height
    if (Math.abs(gap) > LARGEST_GAP) return placed
    const above = referenceTextBoxes(placed.design).title
    return place({ ...placed.design, bodyY: above.y + above.height + gap })
  })
}

/** The slides with the words of a variant. Those with words of their own keep them. */
export function withVariant(slides: readonly Slide[], job: PreparedJob, variant: TextVariant): Slide[] {
  const texts = deckTexts(job, variant)
  return slides.map((slide, position) => {
    const text = texts[position]
    return text ? withOtherWords(slide, text, job.language) : slide
  })
}
