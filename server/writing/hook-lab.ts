import { bareText } from '../../src/models/ai/bare-text.ts'
import { EARLIER_TOPIC } from '../../src/models/ai/earlier-topic.ts'
import type { AiRequest, DescribedAiTask, GenerateSelected } from '../../src/models/ai/structured-task.ts'
import { AppError } from '../../src/models/core/app-error.ts'
import { type JsonRecord, listOf, recordOf, recordsOf } from '../../src/models/core/json.ts'
import { oneLine, textForm } from '../../src/models/core/text.ts'
import {
  type ContentLanguage,
  contentLanguageInstruction,
  normalizeContentLanguage,
} from '../../src/models/language/content-language.ts'
import { type ContentLanguageCheck, contentLanguageCheck } from '../../src/models/language/detect-language.ts'
import { offlineHooks } from './offline-texts.ts'

const HOOK_TASK = 'hook-variants'
const HOOK_TYPES = [
  'question',
  'number',
  'contrarian',
  'pov',
  'mistake',
  'curiosity',
  'before-after',
  'promise',
] as const
export type HookType = (typeof HOOK_TYPES)[number]

const HOOK_VARIANT_COUNT = 5
export const MAX_HOOK = 120

export interface HookVariant {
  type: HookType
  text: string
}

export interface HookInput {
  /** The first slide's title as it is. */
  hook: string
  body: string
  topic: string
  format: string
  brand: string
  language: ContentLanguage
  /** Titles of the slides that follow. */
  slides: string[]
  /** What was proposed before: whoever asks again wants others. */
  avoid?: string[]
}

export interface HookLabResult {
  variants: HookVariant[]
  language: ContentLanguage
  languageCheck?: ContentLanguageCheck
  engine: string | null
  model: string | null
}

const clean = (value: unknown, limit: number) => oneLine(value).slice(0, limit)
const cleanList = (texts: unknown, limit: number) =>
  listOf(texts)
    .map((text) => clean(text, limit))
    .filter(Boolean)

/** Proposes other texts for the first slide. Nothing is stored. */
export async function handleHookLab(
  body: JsonRecord,
  { workspaceId, generate }: { workspaceId: string; generate: GenerateSelected },
): Promise<HookLabResult> {
  const input = hookLabInput(body)
  const { language } = input
  if (process.env.RADAREZ_HOOK_LAB_STUB === '1') {
    const variants = validateHookVariants({ variants: offlineHooks(input) }, input.hook)
    return { variants, language, engine: 'stub', model: null }
  }
  const answer = await generate({ task: HOOK_TASK, workspaceId, ...input })
  const variants = validateHookVariants(answer, input.hook)
  return {
    variants,
    language,
    languageCheck: contentLanguageCheck(
      variants.map(({ text }) => text),
      language,
    ),
    engine: textForm(answer.engine) || null,
    model: textForm(answer.model) || null,
  }
}

export const hookVariantsTask: DescribedAiTask = {
  describe: hookVariantsPrompt,
  schema: () => ({
    type: 'object',
    properties: {
      variants: {
        type: 'array',
        minItems: HOOK_VARIANT_COUNT,
        maxItems: HOOK_VARIANT_COUNT,
        items: {
          type: 'object',
          properties: { type: { type: 'string', enum: [...HOOK_TYPES] }, text: { type: 'string' } },
          required: ['type', 'text'],
          additionalProperties: false,
        },
      },
    },
    required: ['variants'],
    additionalProperties: false,
  }),
}

function hookLabInput(body: JsonRecord): HookInput {
  const hook = clean(body.hook, 300)
  if (!hook) throw new AppError('Slide 1 braucht einen Text für Hook-Varianten.')
  const avoid = cleanList(body.avoid, MAX_HOOK)
  return {
    hook,
    body: clean(body.body, 600),
    topic: clean(body.topic, 500),
    format: clean(body.format, 100),
    brand: clean(body.brand, 100),
    language: normalizeContentLanguage(body.language) ?? 'de',
    slides: cleanList(listOf(body.slides).slice(0, 7), 200),
    ...(avoid.length > 0 && { avoid }),
  }
}

function hookVariantsPrompt(request: AiRequest): string {
  return [
    `Write exactly ${HOOK_VARIANT_COUNT} alternative hooks for the FIRST slide of a TikTok/Instagram photo carousel.`,
    `${contentLanguageInstruction(request.language)} Each hook: at most 12 words, at most ${MAX_HOOK} characters, no hashtags, no emoji, no quotation marks.`,
    `Use ${HOOK_VARIANT_COUNT} different hook types from this fixed list: ${HOOK_TYPES.join(', ')}.`,
    'Keep the promise of the carousel: the hook must be answered by the following slides. Do not invent numbers, results, studies or testimonials that are not in the input.',
    EARLIER_TOPIC,
    ...(request.avoid
      ? ['Those under avoid in the input were proposed before: write others, not the same in other words.']
      : []),
    'Return JSON: {"variants":[{"type":"<type>","text":"<hook>"}]}.',
    `Input: ${JSON.stringify(request)}`,
  ].join('\n')
}

/** The usable variants: short enough, each once, and none that says what stands there already. */
export function validateHookVariants(answer: unknown, currentHook: string): HookVariant[] {
  const seen = new Set([clean(currentHook, 300).toLowerCase()])
  const kept: HookVariant[] = []
  for (const { type, text: given } of recordsOf(recordOf(answer).variants)) {
    const text = bareText(clean(given, 300))
    if (!text || text.length > MAX_HOOK || seen.has(text.toLowerCase())) continue
    seen.add(text.toLowerCase())
    kept.push({ type: HOOK_TYPES.find((each) => each === type) ?? 'curiosity', text })
    if (kept.length === HOOK_VARIANT_COUNT) break
  }
  if (kept.length < 2) {
    throw new AppError('Die KI lieferte keine brauchbaren Hook-Varianten. Versuche es noch einmal.')
  }
  return kept
}
