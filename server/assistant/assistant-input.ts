import type { AiRequest } from '../../src/models/ai/structured-task.ts'
import {
  type AssistantMessage,
  TURN_MESSAGE_LENGTH,
  TURN_MESSAGES,
} from '../../src/models/assistant/assistant-actions.ts'
import { SHOWN_LETTERS } from '../../src/models/assistant/describe-slide.ts'
import { shownTopics, withShownTopics } from '../../src/models/assistant/shown-topics.ts'
import { AppError } from '../../src/models/core/app-error.ts'
import { type JsonRecord, listOf, recordOf, recordsOf } from '../../src/models/core/json.ts'
import { textForm } from '../../src/models/core/text.ts'

export const AGENT_TASK = 'app-agent'
const MAX_CONTEXT = 16_000
/** How much one answer may set off. */
export const MAX_ACTIONS = 8

/** What the dispatch gets for one turn. */
export interface AssistantRequest extends AiRequest {
  task: typeof AGENT_TASK
  messages: AssistantMessage[]
  /** What is on screen, as the interface describes it. */
  context: JsonRecord
  uiLanguage: 'de' | 'en'
  now: string
  timezone: string
}

/** Text from a page or a model, without what could break a prompt, cut to its room. */
export function clip(value: unknown, limit: number): string {
  return textForm(value).replaceAll('\0', '').trim().slice(0, limit)
}

/** Whether this computer answers without any AI, for tests and demonstrations. */
export function answersOffline(): boolean {
  return process.env.RADAREZ_AGENT_STUB === '1' || process.env.RADAREZ_AI_STUB === '1'
}

export function agentInput(request: JsonRecord): AssistantRequest {
  const messages = listOf(request.messages)
    .slice(-TURN_MESSAGES)
    .map(recordOf)
    .map(
      ({ role, text }): AssistantMessage => ({
        role: role === 'assistant' ? 'assistant' : 'user',
        text: clip(text, TURN_MESSAGE_LENGTH),
      }),
    )
    .filter(({ text }) => text)
  if (messages.at(-1)?.role !== 'user') throw new AppError('Schreib dem Assistenten eine Nachricht.')
  const context = recordOf(request.context)
  return {
    task: AGENT_TASK,
    kind: 'text',
    messages,
    context,
    // The dispatch tells models which name is only a placeholder.
    brand: clip(recordOf(context.brand).name, 100),
    uiLanguage: /^en/i.test(textForm(request.uiLanguage)) ? 'en' : 'de',
    now: clip(request.now, 40) || new Date().toISOString(),
    timezone: clip(request.timezone, 60),
  }
}

/** A slide with the beginning of its text, and whether there is more of it. */
function begun(slide: JsonRecord, length: number): JsonRecord {
  const body = clip(slide.body, length)
  return { ...slide, body, ...(body.length < textForm(slide.body).trim().length && { goesOn: true }) }
}

/** The context as JSON. What doesn't fit loses long slide texts, late templates and late topics first. */
export function compactContext(context: JsonRecord = {}): string {
  const whole = JSON.stringify(context)
  if (whole.length <= MAX_CONTEXT) return whole
  const { draft: open, storyboard: plan, ...short } = context
  if (Array.isArray(short.templates)) short.templates = short.templates.slice(0, 16)
  const cards = [...recordsOf(recordOf(plan).slides)]
  const slides = recordsOf(recordOf(open).slides).map((slide) => begun(slide, SHOWN_LETTERS.body))
  // At the end: where that is still too much, the last slides are missing, and no brand or automation.
  if (plan) short.storyboard = { ...recordOf(plan), slides: cards }
  if (open) short.draft = { ...recordOf(open), slides }
  if (short.automations !== undefined) {
    short.automations = withShownTopics(
      recordsOf(short.automations),
      (automations) => JSON.stringify({ ...short, automations }).length <= MAX_CONTEXT,
    )
  }
  // To the assistant, a slide that it doesn't see isn't there: what is elsewhere says less before that.
  const isTooLong = () => JSON.stringify(short).length > MAX_CONTEXT
  if (short.automations !== undefined && isTooLong()) {
    short.automations = recordsOf(short.automations).map((automation) => ({
      ...automation,
      topics: shownTopics(listOf(automation.topics), 0),
    }))
  }
  if (isTooLong()) delete short.recentDrafts
  for (let at = cards.length - 1; at >= 0 && isTooLong(); at--) {
    const idea = textForm(cards[at]?.imageIdea)
    if (idea.length > SHOWN_LETTERS.imageIdea)
      cards[at] = { ...cards[at], imageIdea: `${clip(idea, SHOWN_LETTERS.imageIdea)}…` }
  }
  for (let at = slides.length - 1; at >= 0 && isTooLong(); at--)
    slides[at] = begun(slides[at]!, SHOWN_LETTERS.lateBody)
  if (isTooLong()) delete short.templates
  return JSON.stringify(short).slice(0, MAX_CONTEXT)
}
