import type { AiRequest, StructuredTaskModule } from '../../src/models/ai/structured-task.ts'
import type { JsonRecord } from '../../src/models/core/json.ts'
import { clamp } from '../../src/models/core/numbers.ts'
import { textForm } from '../../src/models/core/text.ts'
import { MAX_SLIDES } from '../../src/models/drafts/slide-mapping.ts'
import {
  CTA_TYPES,
  type CtaType,
  FORMATS,
  HOOK_TYPES,
  type HookType,
  type PostFormat,
  SLIDE_ROLES,
  type SlideRole,
  TIP_COUNT,
} from '../../src/models/references/breakdown-taxonomy.ts'
import { breakdownLanguage, repairBreakdown, SLIDE_TEXT_LENGTH } from './breakdown-repair.ts'

const roleMeanings: Readonly<Record<SlideRole, string>> = {
  hook: 'stops the scroll and promises something',
  setup: 'context, situation or problem before the value',
  value: 'a tip, step, item or insight the viewer came for',
  proof: 'evidence: result, number, screenshot, testimonial, before/after',
  twist: 'surprise, reversal or unexpected turn',
  payoff: 'resolution, conclusion or summary',
  cta: 'asks for an action (follow, save, comment, link, product)',
}

const hookMeanings: Readonly<Record<HookType, string>> = {
  'relatable-pov': 'POV or everyday scenario the viewer recognises',
  'story-tease': 'starts a personal story and withholds the ending',
  'bold-claim': 'strong confident statement',
  contrarian: 'goes against common belief or busts a myth',
  mistake: 'warns about a mistake or what to stop doing',
  'numbered-list': 'promises N items, tips or steps',
  question: 'asks the viewer a direct question',
  'before-after': 'teases a transformation or reveal',
  'curiosity-gap': 'withholds key information to create curiosity',
  'result-proof': 'leads with a result, number or social proof',
}

const formatMeanings: Readonly<Record<PostFormat, string>> = {
  listicle: 'numbered list or tips',
  storytime: 'personal story told across slides',
  transformation: 'before/after or transformation',
  comparison: 'compares options, "this vs that"',
  tutorial: 'step-by-step how-to',
  lessons: 'lessons learned or things I wish I knew',
  'pov-meme': 'POV, meme or joke format',
  'product-reveal': 'reveals a product or app in the middle of the deck',
  'choice-poll': 'asks viewers to pick, "help me choose"',
  moodboard: 'aesthetic or mood board with little text',
}

const ctaMeanings: Readonly<Record<CtaType, string>> = {
  none: 'no call to action',
  follow: 'asks to follow',
  comment: 'asks for a comment or reply',
  save: 'asks to save or share',
  'soft-product': 'mentions a product or app in passing',
  'hard-cta': 'dedicated CTA slide or link in bio',
}

export const structuredBreakdownTask: StructuredTaskModule = (request) => {
  if (request.task !== 'template-breakdown') return null
  const slideCount = slideCountOf(request)
  const { slideTexts, language } = request
  return {
    prompt: breakdownPrompt(request),
    schema: breakdownSchema(slideCount),
    validate: (answer) => ({ breakdown: repairBreakdown(answer, { slideCount, slideTexts, language }) }),
    fast: true,
    effort: 'low',
  }
}

function slideCountOf({ slideCount }: AiRequest): number {
  return clamp(Math.trunc(Number(slideCount)) || 1, 1, MAX_SLIDES)
}

function breakdownSchema(slideCount: number): JsonRecord {
  const text = { type: 'string' }
  const slide = record({
    role: { type: 'string', enum: SLIDE_ROLES },
    job: text,
    text,
    mentionsProduct: { type: 'boolean' },
  })
  const breakdown = record({
    slides: { type: 'array', minItems: slideCount, maxItems: slideCount, items: slide },
    hookType: { type: 'string', enum: HOOK_TYPES },
    hookFormula: text,
    format: { type: 'string', enum: FORMATS },
    ctaType: { type: 'string', enum: CTA_TYPES },
    tips: { type: 'array', minItems: TIP_COUNT, maxItems: TIP_COUNT, items: text },
  })
  return record({ breakdown })
}

function record(properties: JsonRecord): JsonRecord {
  return { type: 'object', additionalProperties: false, required: Object.keys(properties), properties }
}

function breakdownPrompt(request: AiRequest): string {
  const count = slideCountOf(request)
  const language = breakdownLanguage(request.language) === 'de' ? 'German' : 'English'
  const caption = textForm(request.caption).slice(0, 600)
  return [
    `Return ONLY valid JSON matching this exact schema: ${JSON.stringify(breakdownSchema(count))}`,
    `Explain why this carousel of ${count} slides (a TikTok or Instagram photo carousel) works, slide by slide, using only the fixed categories below.`,
    slideTextsPart(request.slideTexts, count),
    ...(caption ? [`The caption, as context only: ${JSON.stringify(caption)}.`] : []),
    `For every slide give its role (${meanings(roleMeanings)}) and its job: one short line in ${language}, at most 80 characters, saying what the slide does for the viewer, not what it shows.`,
    'mentionsProduct is true only when the slide names or shows a product, app, brand or offer.',
    `hookType classifies slide 1: ${meanings(hookMeanings)}.`,
    `hookFormula: the hook of slide 1 rewritten in ${language} as a reusable formula, with a placeholder in [square brackets] for every specific part (topic, number, result, time). Never keep names, handles or distinctive wording.`,
    `format: ${meanings(formatMeanings)}.`,
    `ctaType: ${meanings(ctaMeanings)}.`,
    `tips: exactly ${TIP_COUNT} short imperative tips in ${language} on how to adapt this carousel, at most 90 characters each, concrete to its structure.`,
    'Do not invent views, results or facts. No extra fields.',
  ].join('\n')
}

function slideTextsPart(slideTexts: unknown, count: number): string {
  if (!Array.isArray(slideTexts) || slideTexts.length !== count) {
    return 'The attached images are contact sheets of the slides in order; each tile is numbered in its top-left corner. Transcribe the visible text of each slide into its field text (an empty string when there is none).'
  }
  const known = slideTexts.map((text, index) => ({
    slide: index + 1,
    text: textForm(text).slice(0, SLIDE_TEXT_LENGTH),
  }))
  return `The visible text of each slide is already known, in order: ${JSON.stringify(known)}. Copy it unchanged into the field text.`
}

function meanings(labels: Readonly<Record<string, string>>): string {
  return Object.entries(labels)
    .map(([label, meaning]) => `${label} = ${meaning}`)
    .join('; ')
}
