import { type JsonRecord, recordOf } from '../core/json.ts'
import { oneLine, textForm } from '../core/text.ts'
import type { PreparedSlide } from '../creation/creation-job.ts'
import { topicTitle } from '../creator/topic-title.ts'
import { plainText } from '../slide/text-spans.ts'
import { cardText } from './card-text.ts'
import {
  cardTexts,
  hasOwnImageIdea,
  IMAGE_IDEA_LENGTH,
  keepsPhotos,
  type Storyboard,
  type StoryboardCard,
} from './storyboard-cards.ts'

// What a creation builds from an approved storyboard: exactly the texts, order and image ideas that people saw.

const builtRoles = { hook: 'hook', body: 'insight', cta: 'close' }

/** The plan that a creation would otherwise ask an AI for. */
export function approvedCreatorPlan({ slides, plannerState }: Storyboard): JsonRecord {
  return {
    slides: slides.map((card) => ({
      ...card.raw,
      title: card.title,
      body: card.body,
      ...approvedPicture(card),
      role: card.raw?.role || builtRoles[card.role],
    })),
    visualDirection: plannerState?.visualDirection ?? null,
    musicMood: plannerState?.musicMood ?? null,
    characters: plannerState?.characters ?? '',
  }
}

/**
 * A card shows the start of a long image prompt. Left as it was, the whole prompt stands, with the words that it was
 * thought of for where others have taken their place.
 */
function approvedPicture({ imageIdea, raw, ...card }: StoryboardCard): Partial<PreparedSlide> {
  const planned = textForm(raw?.imagePrompt)
  // Where it was cut at a blank, that goes with the next edit.
  const shown = cardText(planned, IMAGE_IDEA_LENGTH).trimEnd()
  if (imageIdea && imageIdea.trimEnd() !== shown) return { imagePrompt: imageIdea }
  const { title, body } = cardTexts(recordOf(raw))
  const isReworded = card.title !== title || card.body !== body
  return { imagePrompt: planned, ...(isReworded && { sceneWords: { title, body } }) }
}

/** The fields of a remix creation that make it build these cards and write no texts of its own. */
export function approvedRemixFields(storyboard: Storyboard): JsonRecord {
  const { slides, plannerState, brief } = storyboard
  const { audience, hook, tone } = brief
  const textSlides = slides
    .filter(({ insert }) => !insert)
    .map(({ title, body, imageIdea }) => ({ title, body, imageSubject: imageIdea }))
  const { musicMood, remixInstructions } = plannerState ?? {}
  return {
    remixBrief: { audience, hook, tone },
    remixDeck: slides.map((card) => {
      const { insert, title, body, imageIdea, sourceIndex, raw } = card
      if (insert) return { ...insert, title, body, imageDirection: imageIdea, approved: true }
      // A photo that is made after the original's has no other place for a wish of its own.
      const wish = keepsPhotos(storyboard) && hasOwnImageIdea(card) ? imageIdea : ''
      const imageDirection = [textForm(raw?.imageDirection), wish].filter(Boolean).join(' ')
      return { kind: 'source', sourceIndex, imageDirection }
    }),
    textVariants: [{ slides: textSlides }],
    textSlides,
    textGenerationStatus: 'complete',
    textGuard: { status: 'complete' },
    similarity: null,
    ...(musicMood ? { musicMood } : {}),
    ...(remixInstructions ? { remixInstructions } : {}),
  }
}

export function storyboardTitle({ slides }: Storyboard, idea: unknown): string {
  const hook = oneLine(plainText(slides[0]?.title))
  return topicTitle(hook, 70) || topicTitle(idea, 60)
}
