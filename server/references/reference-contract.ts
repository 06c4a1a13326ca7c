import { inWords } from '../../src/models/ai/in-words.ts'
import type { AiRequest, DescribedAiTask } from '../../src/models/ai/structured-task.ts'
import { AppError } from '../../src/models/core/app-error.ts'
import { clipText } from '../../src/models/core/clip-text.ts'
import { isRecord, type JsonRecord, listOf, recordOf } from '../../src/models/core/json.ts'
import { clamp } from '../../src/models/core/numbers.ts'
import { textForm } from '../../src/models/core/text.ts'
import { MAX_SLIDES, MIN_SLIDES } from '../../src/models/drafts/slide-mapping.ts'
import { type BlueprintSlide, checkBlueprintSlide } from '../../src/models/references/blueprint.ts'
import { MAX_DECORATIONS_PER_ANALYSED_SLIDE } from '../../src/models/references/decorations.ts'
import { isColor } from '../../src/models/slide/colors.ts'
import {
  MEANING_LENGTH,
  needsContentReanalysis,
  needsStyleReanalysis,
} from '../../src/models/slide/source-analysis.ts'
import schemaFile from './reference-schema.json' with { type: 'json' }

const { $defs: definitions, ...blueprintSchema } = schemaFile as JsonRecord & { $defs: JsonRecord }

const decorationRules = `Decoration contract: for every slide return decorations, a list of at most ${MAX_DECORATIONS_PER_ANALYSED_SLIDE} (possibly empty) of the decorative elements that are neither the main photo nor the main text: stickers, emoji art, icons, hand-drawn arrows, circles or underlines, torn-paper notes, small diagrams and badges. kind is one of sticker, emoji-art, icon, arrow, circle, underline, torn-paper, diagram, badge. description is a short English brief for drawing a new element in the same style (shape, colours, line quality, material), never the words written on it. x, y, w, h are the bounding box as fractions of the slide with the origin at the top left. rotation is in degrees from -180 to 180. placement is front when the element sits on top of the text, otherwise behind. color is the dominant stroke or fill colour as #rrggbb for arrows, circles and underlines, else null. Never include logos, brand marks, watermarks, usernames or handles, platform buttons, progress indicators or other interface chrome, nor real people.`

/** Reads a few originals of a captured post. */
export const referenceTask: DescribedAiTask = {
  describe: referencePrompt,
  schema: ({ imageCount }) => referenceResponseSchema(imageCount),
  validate(answer, { imageCount }) {
    const slides = listOf(fitAnswer(recordOf(answer).blueprint).slides)
    if (slides.length !== imageCount) {
      throw new AppError('Der Anbieter lieferte keine gültige Referenzanalyse.')
    }
    slides.forEach(readSlide)
    return recordOf(answer)
  },
}

/** Asks for exactly one entry per picture. */
export function referenceResponseSchema(imageCount = 0): JsonRecord {
  const count = clamp(imageCount || MIN_SLIDES, MIN_SLIDES, MAX_SLIDES)
  const properties = recordOf(blueprintSchema.properties)
  const slides = { ...recordOf(properties.slides), minItems: count, maxItems: count }
  return strict({
    type: 'object',
    properties: { blueprint: { ...blueprintSchema, properties: { ...properties, slides } } },
    // At the top, because that is where references look for them.
    $defs: definitions,
  }) as JsonRecord
}

/** Providers take a schema only when every field is required and no other is allowed. */
function strict(node: unknown): unknown {
  if (Array.isArray(node)) return node.map(strict)
  if (!isRecord(node)) return node
  const copy = Object.fromEntries(Object.entries(node).map(([key, part]) => [key, strict(part)]))
  return node.type === 'object' && isRecord(node.properties)
    ? { ...copy, additionalProperties: false, required: Object.keys(node.properties) }
    : copy
}

function referencePrompt({ imageCount = 0, sourcePositions }: AiRequest): string {
  const positions = Array.isArray(sourcePositions)
    ? ` Analyze only source positions ${sourcePositions.join(', ')} in the supplied order.`
    : ''
  return (
    'Analyze the attached original carousel images and return ONLY JSON matching this exact schema: ' +
    `${JSON.stringify(referenceResponseSchema(imageCount))} ` +
    `Return a blueprint with exactly ${imageCount} slide entries.${positions} ` +
    "Preserve each slide's observed meaning, scene role, medium, technique, texture, edge treatment, lighting, contrast, detail level and composition. " +
    'imageStyle.palette is a list of observed colour descriptors: six-digit hex only when exact sampling is reliable, otherwise concise observed names such as "warm ivory". ' +
    'Never invent a fallback medium, palette, scene or text. ' +
    'Text-only or flat-field slides still need an explicit observed style description, a subject and an imageBrief. ' +
    "Image briefs are original: keep only the abstract scene role and information hierarchy, and never copy the creator's imagery, wording, logos or identity. " +
    `Return complete content and visual objects for every slide, with no additional fields. ${decorationRules}`
  )
}

/**
 * An answer in the form that was asked for: texts, lists and numbers within their limits, no other fields, and no detail
 * in words that nobody knows. Only some providers hold a model to a schema, and never to the length of a text, and a long
 * word about the light, or nothing where a text is empty, is no reason to pay for a slide twice.
 */
export function fitAnswer(answer: unknown): JsonRecord {
  return recordOf(fitted(answer, blueprintSchema))
}

function fitted(value: unknown, schema: JsonRecord): unknown {
  const reference = typeof schema.$ref === 'string' ? schema.$ref.split('/').at(-1) : undefined
  if (reference) return fitted(value, recordOf(definitions[reference]))
  if (Array.isArray(schema.anyOf)) {
    const wanted = recordOf(schema.anyOf[0])
    return isKnown(value, wanted) ? fitted(value, wanted) : null
  }
  const { type, minLength, maxLength, maxItems, minimum, maximum, pattern, enum: choices } = schema
  if (type === 'number' || type === 'integer') {
    const number = Number.parseFloat(textForm(value)) || 0
    const whole = type === 'integer' ? Math.round(number) : number
    return clamp(whole, Number(minimum ?? whole), Number(maximum ?? whole))
  }
  if (Array.isArray(choices) && !choices.includes(value)) {
    return choices.includes('unknown') ? 'unknown' : choices[0]
  }
  // Colours of the whole slideshow must be there, and are only ever stored.
  if (pattern && !isColor(value)) return '#ffffff'
  if (type === 'string') {
    const text = clipText(inWords(value), Number(maxLength ?? Number.POSITIVE_INFINITY))
    return text || !minLength ? text : undefined
  }
  if (type === 'array') {
    const entries = Array.isArray(value) ? value : value ? [value] : []
    const kept = entries.slice(0, Number(maxItems ?? entries.length))
    return kept.map((entry) => fitted(entry, recordOf(schema.items))).filter(Boolean)
  }
  if (!isRecord(value)) return undefined
  const fields = Object.entries(recordOf(schema.properties))
  return Object.fromEntries(fields.map(([key, field]) => [key, fitted(value[key], recordOf(field))]))
}

function isKnown(detail: unknown, { $ref, type, enum: choices }: JsonRecord): boolean {
  // Of those that may be missing, only colours are described elsewhere.
  if ($ref) return isColor(detail)
  if (Array.isArray(choices)) return choices.includes(detail)
  // The lines of a text may come as a list.
  if (type === 'string') return inWords(detail) !== ''
  return typeof detail === (type === 'integer' ? 'number' : type)
}

/** Many models leave empty what would say the same again, such as the translation of German words. */
function withMeaning(slide: JsonRecord): JsonRecord {
  const { content } = slide
  if (!isRecord(content)) return slide
  const said = (value: unknown) => clipText(textForm(value).trim(), MEANING_LENGTH)
  const words = said(content.visibleText)
  const meaning = said(content.meaning) || words || slide.subject
  const naturalTranslation = said(content.naturalTranslation) || words || meaning
  const sourceLanguage = said(content.sourceLanguage) || 'unknown'
  return { ...slide, content: { ...content, sourceLanguage, meaning, naturalTranslation } }
}

/** Stricter than what a stored analysis may lack: pictures are made from every slide that passes here. */
export function readSlide(given: unknown, place: number): BlueprintSlide {
  const slide = withMeaning(recordOf(given))
  checkBlueprintSlide(slide, place)
  const { imageStyle, content, visual } = slide
  if (needsStyleReanalysis({ imageStyle, slides: [slide] })) {
    throw new AppError('Jede Slide braucht einen vollständigen Bildstil.')
  }
  if (!content || needsContentReanalysis({ slides: [slide] })) {
    throw new AppError('Jede Slide braucht eine vollständige Inhaltsanalyse.')
  }
  if (!visual) throw new AppError('Jede Slide braucht eine vollständige visuelle Analyse.')
  return slide as unknown as BlueprintSlide
}
