import { EARLIER_TOPIC } from '../../src/models/ai/earlier-topic.ts'
import type { AiRequest, StructuredAiTask } from '../../src/models/ai/structured-task.ts'
import { AppError } from '../../src/models/core/app-error.ts'
import { recordOf } from '../../src/models/core/json.ts'
import { clamp } from '../../src/models/core/numbers.ts'
import {
  contentLanguageInstruction,
  normalizeContentLanguage,
} from '../../src/models/language/content-language.ts'
import { cardText } from '../../src/models/storyboard/card-text.ts'
import type { CriticNote, CriticReview } from '../../src/models/storyboard/critic-review.ts'

const reviewKeys = ['hook', 'variety', 'brand'] as const

const noteSchema = {
  type: 'object',
  properties: { score: { type: 'number' }, note: { type: 'string' }, slide: { type: 'number' } },
  required: ['score', 'note', 'slide'],
  additionalProperties: false,
}
const schema = {
  type: 'object',
  properties: {
    ...Object.fromEntries(reviewKeys.map((key) => [key, noteSchema])),
    summary: { type: 'string' },
  },
  required: [...reviewKeys, 'summary'],
  additionalProperties: false,
}

/** Judges a finished slideshow before it is posted. */
export function criticReviewTask(request: AiRequest): StructuredAiTask<CriticReview> {
  return {
    prompt: criticReviewPrompt(request),
    schema,
    validate: (answer) => validateCriticReview(answer, slideCountOf(request)),
  }
}

function slideCountOf({ slides }: AiRequest): number {
  return Array.isArray(slides) ? Math.max(1, slides.length) : 1
}

function criticReviewPrompt({ brand, benefit, topic, slides, language }: AiRequest): string {
  const spoken = contentLanguageInstruction(normalizeContentLanguage(language) ?? 'de')
  return [
    'Review a finished TikTok/Instagram photo carousel before it is posted. Score honestly from 0 to 10 and name one concrete fix per score.',
    'hook: does slide 1 stop the scroll within 2 seconds (short, specific, with curiosity or a clear use)? variety: do the slides move the idea forward instead of repeating it? brand: does it sound like the brand and fit its audience?',
    `${spoken} Each note has at most 160 characters; slide is the one-based slide that the fix belongs to, or 0 for the whole post.`,
    'Answer with a JSON object of hook, variety and brand, each {score, note, slide}, and summary.',
    EARLIER_TOPIC,
    `Input: ${JSON.stringify({ brand, benefit, topic, slides })}`,
  ].join('\n')
}

function validateCriticReview(answer: unknown, slideCount: number): CriticReview {
  const given = recordOf(answer)
  const [hook, variety, brand] = reviewKeys.map((key) => readNote(given[key], slideCount)) as [
    CriticNote,
    CriticNote,
    CriticNote,
  ]
  return { hook, variety, brand, summary: cardText(given.summary, 300) }
}

function readNote(value: unknown, slideCount: number): CriticNote {
  const { score, note, slide } = recordOf(value)
  const points = Math.round(Number(score ?? Number.NaN))
  if (!Number.isFinite(points)) throw new AppError('Die KI-Bewertung war unvollständig.')
  const position = Math.round(Number(slide))
  return {
    score: clamp(points, 0, 10),
    note: cardText(note, 200),
    slide: position >= 1 && position <= slideCount ? position : 0,
  }
}

const stubNotes = {
  de: {
    hook: 'Der Hook ist klar. Ein konkretes Detail macht ihn stärker.',
    variety: 'Jede Slide bringt einen neuen Punkt.',
    brand: 'Nenne die Marke auf der letzten Slide.',
    summary: 'QA-Bewertung ohne KI-Aufruf.',
  },
  en: {
    hook: 'The hook is clear. One concrete detail makes it stronger.',
    variety: 'Every slide adds a new point.',
    brand: 'Name the brand on the last slide.',
    summary: 'QA review without an AI call.',
  },
}

export function stubCriticReview(request: AiRequest): CriticReview {
  const notes = request.language === 'de' ? stubNotes.de : stubNotes.en
  const slideCount = slideCountOf(request)
  return validateCriticReview(
    {
      hook: { score: 7, note: notes.hook, slide: 1 },
      variety: { score: 8, note: notes.variety, slide: 0 },
      brand: { score: 6, note: notes.brand, slide: slideCount },
      summary: notes.summary,
    },
    slideCount,
  )
}
