import { AppError } from '../core/app-error.ts'
import { clipText } from '../core/clip-text.ts'
import { isRecord, type JsonRecord, recordOf, recordsOf } from '../core/json.ts'
import { clamp } from '../core/numbers.ts'
import { oneLine, textForm } from '../core/text.ts'
import { localImage } from '../drafts/source-snapshot.ts'
import { type ContentLanguage, normalizeContentLanguage } from '../language/content-language.ts'
import { isOriginalImage } from '../references/reference-files.ts'
import { repairDesign } from '../slide/design-contract.ts'
import { showsPhoto } from '../slide/photo-crop.ts'
import type { SlideDesign } from '../slide/slide-types.ts'
import { clipTextSpans, plainText } from '../slide/text-spans.ts'

// A saved format is the look of one slideshow, kept to make others like it.

/** How many words a generated text gets. */
export const WORD_RANGES = Object.freeze(['1-5', '5-10', '10-20', '20-30'] as const)
export type WordRange = (typeof WORD_RANGES)[number]

export const MAX_FORMATS = 80
const SLIDES = { min: 3, max: 10 }
const BODY_DESIGNS = 6
const PREVIEWED = 4

type Design = SlideDesign | null

/** What steers the generated texts of a kind of slide. */
interface TextDirection {
  direction: string
  words: WordRange
}

interface RoleTexts extends TextDirection {
  /** The slides hide their body. */
  titleOnly: boolean
  sample: string
}

export interface FormatRoles {
  hook: RoleTexts & { design: Design }
  body: RoleTexts & { designs: Design[] }
  /** Null when the format has no closing slide of its own. */
  cta: { design: Design; titleOnly: boolean; text: string } | null
}

export interface FormatPreviewSlide {
  title: string
  body: string
  image: string
  design: Design
}

export interface FormatContent {
  name: string
  language: ContentLanguage
  source: { kind: 'draft' | 'starter'; id: string }
  roles: FormatRoles
  /** Of the slideshows made from it. */
  slideCount: number
  preview: FormatPreviewSlide[]
}

/** A format as it is stored. */
export interface SlideFormat extends FormatContent {
  id: string
  workspaceId: string
  /** By slide of the slideshow that it was saved from, which may be deleted since. */
  photos?: ShownPhoto[]
  deletedAt?: string
  createdAt: string
  updatedAt: string
}

const plainLine = (value: unknown, length: number) => clipText(oneLine(value), length)
/** Slide texts keep their colours, and are never cut inside a colour mark. */
const slideLine = (value: unknown, length: number) => clipTextSpans(oneLine(value), length, length)

/** The look of a slide for others, which don't take its layers over: the first photo among these shows in their place. */
export function lookWithoutLayers(slide: { design?: Design; image?: unknown; layers?: unknown }): {
  design: Design
  image: string
} {
  const { design = null, layers } = slide
  const photo = recordsOf(layers)
    .map(({ type, src }) => (type === 'image' ? textForm(src) : ''))
    .find((src) => src && !/\.png$/i.test(src))
  if (design?.imagePlacement !== 'none' || !photo) return { design, image: textForm(slide.image) }
  return { design: { ...design, imagePlacement: (design.titleY ?? 0) > 0.5 ? 'top' : 'full' }, image: photo }
}

/** Empty where a slide has none yet, null where it shows none. */
export type ShownPhoto = string | null

export const shownPhotos = (slides: unknown): ShownPhoto[] =>
  recordsOf(slides).map(({ design, image, layers }) => {
    const look = lookWithoutLayers({ design: isRecord(design) ? design : null, image, layers })
    return showsPhoto(look) ? localImage(look.image) : null
  })

const lookOf = ({ design, image, layers }: JsonRecord) =>
  lookWithoutLayers({ design: repairDesign(design), image, layers })
const designOf = (slide: JsonRecord): Design => lookOf(slide).design
const hidesBody = ({ design }: JsonRecord) => isRecord(design) && design.bodyVisible === false

interface FormatOptions {
  name?: unknown
  /** The last slide is a call to action with a look of its own. */
  ctaLast?: boolean
  source: FormatContent['source']
  language?: unknown
}

export function formatFromSlides(
  slides: unknown,
  { name, ctaLast = false, source, language }: FormatOptions,
): FormatContent {
  const deck = recordsOf(slides)
  const [hook, ...rest] = deck
  const last = rest.at(-1)
  if (!hook || !last) throw new AppError('Ein Format braucht mindestens zwei Slides.')
  const bodies = ctaLast ? rest.slice(0, -1) : rest
  if (bodies.length === 0) throw new AppError('Ein Format braucht mindestens eine Inhalts-Slide.')
  const isWordy = bodies.some(({ body }) => oneLine(plainText(body)).split(' ').length > 12)
  return {
    name: plainLine(name, 80) || 'Format',
    language: normalizeContentLanguage(language) ?? 'de',
    source,
    roles: {
      hook: {
        design: designOf(hook),
        titleOnly: hidesBody(hook),
        direction: '',
        words: '5-10',
        sample: slideLine(hook.title, 150),
      },
      body: {
        designs: bodies.slice(0, BODY_DESIGNS).map(designOf),
        titleOnly: bodies.every(hidesBody),
        direction: '',
        words: isWordy ? '20-30' : '10-20',
        sample: slideLine(bodies[0]?.title, 150),
      },
      cta: ctaLast
        ? { design: designOf(last), titleOnly: hidesBody(last), text: slideLine(last.title, 120) }
        : null,
    },
    slideCount: clamp(deck.length, SLIDES.min, SLIDES.max),
    preview: deck.slice(0, PREVIEWED).map((slide) => {
      const { design, image } = lookOf(slide)
      return {
        title: slideLine(slide.title, 150),
        body: slideLine(slide.body, 300),
        image: isOriginalImage(image) ? '' : image,
        design,
      }
    }),
  }
}

export interface FormatPatch {
  name?: string
  hook: Partial<TextDirection>
  body: Partial<TextDirection>
  ctaText?: string
  slideCount?: number
}

export function validateFormatPatch(edit: JsonRecord): FormatPatch {
  const roles = recordOf(edit.roles)
  const patch: FormatPatch = { hook: directionPatch(roles.hook), body: directionPatch(roles.body) }
  if ('name' in edit) {
    patch.name = plainLine(edit.name, 80)
    if (!patch.name) throw new AppError('Gib dem Format einen Namen.')
  }
  if ('ctaText' in roles) patch.ctaText = slideLine(roles.ctaText, 120)
  if ('slideCount' in edit) {
    const count = Number(edit.slideCount)
    if (!Number.isInteger(count) || count < SLIDES.min || count > SLIDES.max) {
      throw new AppError('Wähle 3 bis 10 Slides.')
    }
    patch.slideCount = count
  }
  return patch
}

function directionPatch(role: unknown): Partial<TextDirection> {
  if (!isRecord(role)) return {}
  return {
    ...('direction' in role ? { direction: plainLine(role.direction, 300) } : {}),
    ...('words' in role ? { words: WORD_RANGES.find((known) => known === role.words) ?? '10-20' } : {}),
  }
}

export function applyFormatPatch<Format extends FormatContent>(format: Format, patch: FormatPatch): Format {
  const { hook, body, cta } = format.roles
  return {
    ...format,
    name: patch.name ?? format.name,
    slideCount: patch.slideCount ?? format.slideCount,
    roles: {
      hook: { ...hook, ...patch.hook },
      body: { ...body, ...patch.body },
      cta: cta && { ...cta, text: patch.ctaText ?? cta.text },
    },
  }
}

/** The slides whose look a new slideshow takes, in turn: a first one, some for its contents and a last one. */
export function formatLook({ roles, preview }: FormatContent): { design: Design; image: string }[] {
  const { hook, body, cta } = roles
  const look = [hook.design, ...body.designs].map((design, index) => ({
    design,
    image: preview[index]?.image ?? '',
  }))
  if (cta) return [...look, { design: cta.design, image: preview.at(-1)?.image ?? '' }]
  return look.length < 3 ? [...look, { design: body.designs.at(-1) ?? null, image: '' }] : look
}

/** What its last slide says beside a title is no reason to explain all others. */
export const hasTitlesAlone = ({ body: { titleOnly, designs } }: FormatRoles): boolean =>
  titleOnly || (designs.length > 1 && designs.slice(0, -1).every((design) => hidesBody({ design })))

/** What a prompt says about the texts of a format, whose word ranges end at the caps. */
export function formatRules({ roles }: FormatContent, caps: { hook?: number; body?: number } = {}): string {
  const { hook, body } = roles
  const sentence = (direction: string) => (direction ? ` ${direction}.` : '')
  const place = hasTitlesAlone(roles) ? 'in the title, body empty' : 'per slide (title + body)'
  return (
    `Slide 1 (hook): ${cappedRange(hook.words, caps.hook)} words.${sentence(hook.direction)}${hook.titleOnly ? ' Title only.' : ''} ` +
    `Body slides: ${cappedRange(body.words, caps.body)} words ${place}.${sentence(body.direction)}`
  )
}

function cappedRange(range: WordRange, cap = Number.POSITIVE_INFINITY): string {
  const [low = 1, high = cap] = range.split('-').map(Number)
  return high <= cap ? range : `${Math.min(low, Math.max(1, cap - 6))}-${cap}`
}
