import type { AiRequest, StructuredAiTask } from '../../src/models/ai/structured-task.ts'
import { AppError } from '../../src/models/core/app-error.ts'
import { listOf, recordOf } from '../../src/models/core/json.ts'
import { textForm } from '../../src/models/core/text.ts'
import {
  contentLanguageInstruction,
  normalizeContentLanguage,
} from '../../src/models/language/content-language.ts'
import {
  countWords,
  faithfulTextBudget,
  READABLE_HOOK_WORDS,
  type TextBudget,
} from '../../src/models/slide/text-budget.ts'
import { cardTexts, type StoryboardCardTexts } from '../../src/models/storyboard/storyboard-cards.ts'

const text = { type: 'string' }
const schema = {
  type: 'object',
  properties: { title: text, body: text, imageIdea: text },
  required: ['title', 'body', 'imageIdea'],
  additionalProperties: false,
}

/** About as long as what it replaces: a person may have wanted a long slide. Whatever is longer is cut. */
export function rewrittenCardBudget({ title, body }: { title?: unknown; body?: unknown }): TextBudget {
  const budget = faithfulTextBudget(countWords(title) + countWords(body))
  return { ...budget, hookWords: Math.max(READABLE_HOOK_WORDS, budget.hookWords) }
}

/** Rewrites one slide of a storyboard so that it still fits between its neighbours. */
export function storyboardCardTask(request: AiRequest): StructuredAiTask<StoryboardCardTexts> {
  // What a model leaves out isn't meant to go, but a new title is what it was asked for.
  const validate = (answer: unknown) =>
    validateStoryboardCard({ ...recordOf(request.current), title: '', ...recordOf(answer) })
  return { prompt: storyboardCardPrompt(request), schema, validate }
}

function storyboardCardPrompt(request: AiRequest): string {
  const { index, count, role, topic, brand, audience, tone, hook, current, before, after } = request
  const wishes = listOf(request.wishes)
  const language = normalizeContentLanguage(request.language) ?? 'de'
  const { title, body } = recordOf(current)
  const { slideWords } = rewrittenCardBudget({ title, body })
  // An own version of a long slide stays as long.
  const titleWords = Math.max(10, countWords(title))
  const bodyWords = Math.max(30, countWords(body))
  return [
    `Rewrite slide ${Number(index) + 1} of ${count} of a TikTok/Instagram photo carousel. Its role is "${role}": hook stops the scroll in under 2 seconds; body makes one concrete point; cta is a natural last step.`,
    `${contentLanguageInstruction(language)} Write a new title of at most ${titleWords} words and a body of at most ${bodyWords} words, together never more than ${slideWords} words, that fit between the neighbouring slides, and a short English image idea for the background photo without text, logos or screens.`,
    'Keep facts and names. Invent no results, studies, testimonials or promises. No hashtags, no emoji.',
    ...(wishes.length > 0
      ? [`The user's wishes for the texts, which the current ones follow already: ${JSON.stringify(wishes)}.`]
      : []),
    'Answer with a JSON object of title, body and imageIdea.',
    `Input: ${JSON.stringify({ topic, brand, audience, tone: tone || undefined, hook: hook || undefined, current, before, after })}`,
  ].join('\n')
}

export function validateStoryboardCard(answer: unknown): StoryboardCardTexts {
  const texts = cardTexts(recordOf(answer))
  if (!texts.title) throw new AppError('Die KI lieferte keine neue Slide. Versuche es noch einmal.')
  return texts
}

/** The same card with a mark that shows it was rewritten. */
export function stubStoryboardCard({ current, language }: AiRequest): StoryboardCardTexts {
  const { title, body, imageIdea } = recordOf(current)
  return validateStoryboardCard({
    title: `${language === 'de' ? 'Neu' : 'New'}: ${textForm(title) || 'Slide'}`,
    body,
    imageIdea: imageIdea || 'A calm everyday scene in soft light',
  })
}
