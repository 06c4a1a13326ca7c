import { clipText } from '../core/clip-text.ts'
import type { JsonRecord } from '../core/json.ts'
import { clamp } from '../core/numbers.ts'
import { inOwnLines, oneLine } from '../core/text.ts'
import { isDarkInk, relativeLuminance } from '../design-check/contrast.ts'
import { inLanguage } from '../slide/hyphenation.ts'
import { dealPhotos, hasWholePhoto } from '../slide/photo-crop.ts'
import type { Slide, SlideDesign, TextRole } from '../slide/slide-types.ts'
import { budgetDeckText, countWords, GENERATED_TEXT_BUDGET } from '../slide/text-budget.ts'
import { fitDesignToSafeArea, GENERATED_TEXT_AREA } from '../slide/text-placement.ts'
import { textAlign, textColor } from '../slide/text-sizing.ts'
import { clipTextSpans, plainText } from '../slide/text-spans.ts'
import { withBalancedLines } from '../starter/balanced-lines.ts'
import { withBodyUnderTitle } from '../starter/body-under-title.ts'
import { withCoverTitle } from '../starter/cover-title.ts'
import { SMALLEST_NEW_TEXT, withRoomForWords } from './room-for-words.ts'
import {
  formatLook,
  formatRules,
  hasTitlesAlone,
  lookWithoutLayers,
  type SlideFormat,
} from './slide-format.ts'
import { TEXT_ROLES, withSeenLetters, withStyleOf } from './text-styles.ts'

// Lays new texts onto the look of a template.

export interface LookSlide {
  design: SlideDesign | null
  image: string
}

interface TextLimits {
  hook: { hookWords: number; slideWords: number }
  /** Every later slide. */
  body: { titleWords: number; slideWords: number }
}

/** What a new slideshow takes over from its template. */
export interface TemplateLook {
  slides: readonly LookSlide[]
  limits: TextLimits
  /** What the prompt says about the texts beyond their length. */
  rules: string
  /** The slides after the first show their title alone. */
  titleOnly: boolean
  /** The first title frame is the free part of a cover photo, which the title fills. */
  fillsCover?: true
  /** What the template's own last slide asks its readers to do. */
  ending?: string
}

const { hookWords, titleWords, slideWords, prompt } = GENERATED_TEXT_BUDGET
const hidesBody = (design: SlideDesign | null | undefined) => design?.bodyVisible === false

export function lookOfFormat(format: SlideFormat): TemplateLook {
  const { hook, body } = format.roles
  const mostOf = (range: string) => Number(range.split('-')[1]) || slideWords
  const limits: TextLimits = {
    hook: { hookWords: Math.min(hookWords, mostOf(hook.words)), slideWords },
    body: { slideWords: clamp(mostOf(body.words), 5, slideWords), titleWords },
  }
  const look = formatLook(format).map(({ design, image }, index) => {
    // What follows the contents has the look of the last slide. The preview has only the first photos.
    const photo = format.photos?.at(index > body.designs.length ? -1 : index)
    return { design, image: photo ?? image }
  })
  return {
    slides: format.source.kind === 'draft' ? look.map(forNewWords) : look,
    limits,
    rules: formatRules(format, { hook: limits.hook.hookWords, body: limits.body.slideWords }),
    titleOnly: hasTitlesAlone(format.roles),
    ending: plainText(format.roles.cta?.text),
  }
}

function forNewWords({ design, image }: LookSlide): LookSlide {
  if (!design) return { design, image }
  // Earlier templates know only what was hidden, not what was empty.
  const seen = withSeenLetters(design, (role) => design[`${role}Visible`] !== false)
  return { design: withRoom(seen), image }
}

const roomyWidth = 0.6

/**
 * The frames of a finished slideshow hug its words; other words need more room around the same place. They show where
 * its own were faded out.
 */
function withRoom(design: SlideDesign): SlideDesign {
  const { left, right } = GENERATED_TEXT_AREA
  const roomy: SlideDesign = { ...design }
  for (const role of ['title', 'body'] as const) {
    if (design[`${role}Opacity`] === 0) roomy[`${role}Opacity`] = 1
    const [x, width] = [design[`${role}X`], design[`${role}Width`]]
    if (x === undefined || width === undefined || width >= roomyWidth) continue
    const toTheLeft = { left: 0, center: 0.5, right: 1 }[textAlign(design, role)]
    roomy[`${role}X`] = clamp(x - toTheLeft * (roomyWidth - width), left, right - roomyWidth)
    roomy[`${role}Width`] = roomyWidth
  }
  return roomy
}

/** Without its sentence, all that is left of it is a heading on plain ground. */
const isCard = (design: SlideDesign | null) => design?.imagePlacement === 'none' && !hidesBody(design)

/** A template with few words stays one: its examples set the length of the new texts. */
export function lookOfSlides(slides: readonly Slide[]): TemplateLook {
  const titleOnly = hidesBody(slides[1]?.design)
  const [hook, ...later] = slides
  const scaled = (factor: number, words: readonly number[], least: number, most: number) =>
    clamp(Math.ceil(factor * Math.max(0, ...words)), least, most)
  const wordsOf = ({ title, body, design }: Slide) =>
    countWords(title) + (titleOnly || hidesBody(design) ? 0 : countWords(body))
  const titles = later.map(({ title }) => countWords(title))
  const limits =
    later.length === 0
      ? { hook: { hookWords, slideWords }, body: { slideWords, titleWords } }
      : {
          hook: { hookWords: scaled(1.4, [countWords(hook?.title)], 4, hookWords), slideWords },
          body: {
            slideWords: scaled(1.4, later.map(wordsOf), titleOnly ? 5 : 8, slideWords),
            titleWords: scaled(1.5, titles, 4, titleWords),
          },
        }
  return {
    slides: slides
      .filter(({ design }, index) => index === 0 || !titleOnly || !isCard(design))
      .map(lookWithoutLayers),
    limits,
    rules: '',
    titleOnly,
    fillsCover: true,
  }
}

export function templateTextRules({ limits: { hook, body }, rules, titleOnly }: TemplateLook): string {
  const most = Math.min(prompt.slideWords, body.slideWords)
  return [
    rules,
    `Slide 1 is a short scroll-stopping hook (max ${Math.min(prompt.hookWords, hook.hookWords)} words).`,
    titleOnly
      ? `Every slide uses the title only (max ${most} words); body must be an empty string.`
      : `Every other slide: title max ${Math.min(prompt.titleWords, body.titleWords)} words, never more than ${most} words per slide in total.`,
  ]
    .filter(Boolean)
    .join(' ')
}

interface NewDeck {
  look: TemplateLook
  /** As an AI wrote them. */
  texts: readonly JsonRecord[]
  /** In the order of the slides; they start over where there are fewer. */
  photos: readonly string[]
  language: string
  /** The words of one more slide at the end. */
  closing?: string
}

export function templateSlides({ look, texts, photos, language, closing }: NewDeck): Slide[] {
  const { titleOnly } = look
  const withNextPhoto = dealPhotos(photos)
  const short = budgetDeckText(
    texts.map(({ title, body }) => ({
      title: lineOf(title),
      body: titleOnly ? '' : clipText(inOwnLines(body), LONGEST_TEXT),
    })),
    { language, titleOnly },
  )
  const contents = looksOfContents(look, short.at(-1)?.body, closing)
  const lastTip = short.length - (look.ending && !closing ? 2 : 1)
  const slides = short.map(({ body }, index): Slide => {
    const { design, image } = withNextPhoto(lookOf(contents, index, short.length))
    const isTip = index > 0 && index <= lastTip
    return {
      // A title that is longer than asked for is set smaller: cut, it would say something else.
      title: clipTextSpans(lineOf(texts[index]?.title), 150, 150),
      body: hidesBody(design) && !isTip ? '' : clipTextSpans(body, 600, 600),
      image,
      imagePrompt: '',
      design: design && { ...design },
      layers: [],
    }
  })
  if (closing) {
    const { design, image } = withNextPhoto(look.slides.at(-1) ?? { design: null, image: '' })
    slides.push({
      title: clipTextSpans(lineOf(closing), 150, 150),
      body: '',
      image,
      imagePrompt: '',
      design: { ...design, titleVisible: true, bodyVisible: false },
      layers: [],
    })
  }
  return inLanguage(language, () =>
    unifyTextStyles(slides)
      .map(withClearLetters)
      .map(withBodyShown)
      .map((slide, index) =>
        index === 0 && look.fillsCover && slide.design?.titleVisible !== false
          ? withBalancedLines(withCoverTitle(slide))
          : withBodyUnderTitle(
              fitDesignToSafeArea(withRoomForWords(slide), { hug: true, minSize: SMALLEST_NEW_TEXT }),
            ),
      ),
  )
}

const LONGEST_TEXT = 2000
const lineOf = (text: unknown) => clipText(oneLine(text), LONGEST_TEXT)

/** A last slide that shows a title alone asks its readers for something. A tip there would lose its explanation. */
function looksOfContents(
  { slides, ending }: TemplateLook,
  lastBody = '',
  closing = '',
): readonly LookSlide[] {
  const isAskedFor = ending && !closing
  const isCut = lastBody && hidesBody(slides.at(-1)?.design) && !hidesBody(slides[1]?.design)
  return isCut && !isAskedFor ? slides.slice(0, -1) : slides
}

/** Where a template's slide had a title alone, a tip would lose its explanation. */
function withBodyShown(slide: Slide): Slide {
  const { body, design } = slide
  if (!body || !hidesBody(design)) return slide
  return { ...slide, design: { bodyFontSize: SMALLEST_NEW_TEXT, ...design, bodyVisible: true } }
}

/** The first and the last look stay at the ends; those between them take turns. */
function lookOf(look: readonly LookSlide[], index: number, count: number): LookSlide {
  const [first = { design: null, image: '' }, ...rest] = look
  const last = rest.at(-1)
  if (index === 0 || !last) return first
  if (index === count - 1) return last
  const middle = rest.length > 1 ? rest.slice(0, -1) : rest
  return middle[(index - 1) % middle.length] ?? first
}

/**
 * After the cover, all titles on photos look alike, and so do all bodies: as most of those do that show. On other
 * grounds, texts keep what was chosen for these.
 */
function unifyTextStyles(slides: Slide[]): Slide[] {
  if (slides.length < 3) return slides
  return (['title', 'body'] as const).reduce(unifyRole, slides)
}

function unifyRole(slides: Slide[], role: TextRole): Slide[] {
  const signature = (design: SlideDesign) =>
    JSON.stringify([
      design[`${role}FontStyle`] ?? null,
      design[`${role}FontWeight`] ?? null,
      design[`${role}TextLook`] ?? null,
    ])
  const alikeSlides = new Set(slides.slice(1).filter(hasWholePhoto))
  const designs = [...alikeSlides].flatMap(({ design }) => design ?? [])
  const shown = designs.filter((design) => design[`${role}Visible`] !== false)
  const bySignature = Map.groupBy(shown.length > 0 ? shown : designs, signature)
  const [alike] = [...bySignature.values()].sort((a, b) => b.length - a.length)
  const model = alike?.[0]
  if (!model) return slides
  return slides.map((slide) => {
    const { design } = slide
    if (!alikeSlides.has(slide) || !design || signature(design) === signature(model)) return slide
    return { ...slide, design: withStyleOf([model, role], design, role) }
  })
}

/** A dark shadow gains dark letters nothing. Without it, they are made readable on whichever photo they got. */
function withClearLetters(slide: Slide): Slide {
  const { design } = slide
  if (!design || !hasWholePhoto(slide)) return slide
  const blurred = TEXT_ROLES.filter(
    (role) =>
      design[`${role}TextLook`] === 'tiktok-plain' && isDarkInk(relativeLuminance(textColor(design, role))),
  )
  const clear = { ...design }
  for (const role of blurred) delete clear[`${role}TextLook`]
  return { ...slide, design: clear }
}
