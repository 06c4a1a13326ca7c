import type { AiRequest, DescribedAiTask } from '../../src/models/ai/structured-task.ts'
import { AppError } from '../../src/models/core/app-error.ts'
import { isRecord, type JsonRecord, recordOf, recordsOf } from '../../src/models/core/json.ts'
import { textForm } from '../../src/models/core/text.ts'
import { isTextList } from '../../src/models/drafts/slide-mapping.ts'
import {
  contentLanguageInstruction,
  normalizeContentLanguage,
} from '../../src/models/language/content-language.ts'

/** What an analysis says of the look of each original: nothing for words, and for 35 slides more than a prompt may hold. */
const LOOKS = new Set(['imageBrief', 'imageStyle', 'visual', 'decorations'])

/** The prompt around a described task. The request itself is part of it, without its pictures. */
export function aiPrompt(description: string, { images: _pictures, ...input }: AiRequest): string {
  const language = normalizeContentLanguage(input.language)
    ? contentLanguageInstruction(input.language)
    : 'Follow the requested language.'
  return (
    `Return ONLY valid JSON. Task: ${description}. ${language} ` +
    'Preserve verified facts. Do not invent claims, features, metrics, testimonials, citations or platform ' +
    `receipts. Input: ${JSON.stringify(input, (name, value) => (LOOKS.has(name) ? undefined : value))}`
  )
}

/** Who uses a slideshow again for another idea writes that one. A cover that stands in for it may name no subject. */
export const REWRITE_TOPIC =
  'Where topic names another subject than currentSlides and source, the new slides are about that one'

/** What a template says beside title and body would go on about its own subject. */
export const REWRITE_TEXTS =
  'Where a slide of currentSlides has texts, which stand on it between title and body, its new slide has texts, too: as many, in the same order, none longer than before. Keep names, and labels that still fit'

export const rewritesTexts = ({ currentSlides }: AiRequest): boolean =>
  recordsOf(currentSlides).some(({ texts }) => texts)

/** Also what a request asks for that names no task. */
const slidesTask: DescribedAiTask = {
  // Where a slideshow shows titles alone, other texts would be written, and paid for, unseen.
  describe: (request) =>
    `slides with a slides array; each slide must have string title and body${request.rewrite ? `, the body empty where currentSlides has a title alone. ${REWRITE_TOPIC}` : ''}${rewritesTexts(request) ? `. ${REWRITE_TEXTS}` : ''}`,
  validate(answer, request) {
    const { slideCount } = request
    // Many models say null where a slide has no text.
    const isText = (text: unknown) => typeof text === 'string' || text === null
    const isSlide = (slide: unknown): slide is JsonRecord =>
      isRecord(slide) && isText(slide.title) && isText(slide.body)
    const says = (slide: JsonRecord = {}) => `${slide.title ?? ''}${slide.body ?? ''}`.trim() !== ''
    // New words replace the old ones, and nobody asks for none.
    const had = recordsOf(request.currentSlides)
    if (
      !isRecord(answer) ||
      !hasEntries(answer.slides, slideCount) ||
      !answer.slides.every(isSlide) ||
      answer.slides.some((slide, index) => says(had[index]) && !says(slide))
    ) {
      throw new AppError('Der Anbieter lieferte keinen gültigen Slide-Entwurf.')
    }
    // Words are asked for. A picture or a layer in the answer would end up on the slide.
    const slides = answer.slides.map(({ title, body, icon, texts }) => ({
      title: title ?? '',
      body: body ?? '',
      ...(icon ? { icon } : {}),
      ...(rewritesTexts(request) && isTextList(texts) ? { texts } : {}),
    }))
    return { slides, musicMood: textForm(answer.musicMood) }
  },
}

/** What the dispatch knows of tasks by itself. The domain that owns a task adds the rest. */
export const knownTasks: Readonly<Record<string, Partial<DescribedAiTask>>> = {
  slides: slidesTask,
  campaign: {
    describe: () =>
      'campaign brief with keys campaign.brand, campaign.keyword, campaign.benefit, campaign.audience and campaign.uncertainty',
    validate(answer) {
      if (isRecord(answer) && answer.campaign) return answer
      throw new AppError('Der Anbieter lieferte kein gültiges Kampagnenbriefing.')
    },
  },
  'native-review': {
    describe: () =>
      'native visual review with checks: one object containing exactly checks, one per supplied source/output image pair, each with index, pass, medium, palette, composition, textFree booleans and issues string array',
    validate: asRecord,
  },
  reference: {
    validate(answer, { imageCount }) {
      const blueprint = isRecord(answer) ? answer.blueprint : null
      if (isRecord(blueprint) && hasEntries(blueprint.slides, imageCount)) return answer as JsonRecord
      throw new AppError('Der Anbieter lieferte keine gültige Referenzanalyse.')
    },
  },
}

export function asRecord(answer: unknown): JsonRecord {
  return recordOf(answer)
}

function hasEntries(value: unknown, count: number | undefined): value is unknown[] {
  return Array.isArray(value) && value.length === count
}
