import { bareText } from '../../src/models/ai/bare-text.ts'
import { EARLIER_TOPIC } from '../../src/models/ai/earlier-topic.ts'
import type {
  AiRequest,
  GenerateSelected,
  StructuredTaskModule,
} from '../../src/models/ai/structured-task.ts'
import { AppError } from '../../src/models/core/app-error.ts'
import { type JsonRecord, listOf, recordOf } from '../../src/models/core/json.ts'
import { clamp } from '../../src/models/core/numbers.ts'
import {
  type ContentLanguage,
  contentLanguageInstruction,
  normalizeContentLanguage,
} from '../../src/models/language/content-language.ts'
import { type ContentLanguageCheck, contentLanguageCheck } from '../../src/models/language/detect-language.ts'
import { SLIDE_TEXT_LENGTH } from '../../src/models/slide/stored-slide.ts'
import { countWords } from '../../src/models/slide/text-budget.ts'
import { plainText } from '../../src/models/slide/text-spans.ts'
import { offlineRewrites } from './offline-texts.ts'

const TEXT_ASSIST_TASK = 'text-assist'
const MAX_TEXT = SLIDE_TEXT_LENGTH.body
const MAX_OPTIONS = 3

/** What each rewrite is after. */
const GOALS = {
  shorter: 'Make it clearly shorter: about half the words, same meaning and voice.',
  stronger:
    'Make it more gripping and concrete for a scrolling viewer: active verbs, a clear payoff, no clickbait and no exaggeration.',
  rephrase: 'Say the same in different words, with the same length and tone.',
}
type TextAssistAction = keyof typeof GOALS

export interface TextAssistRequest extends AiRequest {
  task: typeof TEXT_ASSIST_TASK
  action: TextAssistAction
  part: 'title' | 'body'
  text: string
  slideIndex: number
  slideCount: number
  neighbours: string[]
  topic: string
  brand: string
  language: ContentLanguage
}

export interface TextAssistResult {
  options: string[]
  language?: ContentLanguage
  languageCheck?: ContentLanguageCheck
}

/** Without colours and doubled blanks; line breaks stay. */
function clean(value: unknown, limit: number): string {
  return plainText(value)
    .replace(/[ \t]+/g, ' ')
    .trim()
    .slice(0, limit)
}

/** Rewrites one text of a slide in up to three ways. Nothing is stored. */
export async function handleTextAssist(
  body: JsonRecord,
  { generate }: { generate: GenerateSelected },
): Promise<TextAssistResult> {
  const input = textAssistInput(body)
  if (process.env.RADAREZ_HOOK_LAB_STUB === '1') {
    return validateTextAssist({ options: offlineRewrites(input) }, input.text)
  }
  const { options } = validateTextAssist(await generate(input), input.text)
  const { language } = input
  return { options, language, languageCheck: contentLanguageCheck(options, language) }
}

export const structuredTextAssistTask: StructuredTaskModule = (request) => {
  if (request.task !== TEXT_ASSIST_TASK) return null
  const input = request as TextAssistRequest
  return {
    prompt: textAssistPrompt(input),
    schema: {
      type: 'object',
      properties: {
        options: { type: 'array', minItems: 1, maxItems: MAX_OPTIONS, items: { type: 'string' } },
      },
      required: ['options'],
      additionalProperties: false,
    },
    validate: (answer) => validateTextAssist(answer, input.text),
  }
}

function textAssistInput(body: JsonRecord): TextAssistRequest {
  const text = clean(body.text, MAX_TEXT)
  if (!text) throw new AppError('Dieser Text ist leer. Schreib zuerst etwas, dann hilft die KI.')
  const action = String(body.action)
  if (!Object.hasOwn(GOALS, action)) throw new AppError('Unbekannte Textaktion.')
  return {
    task: TEXT_ASSIST_TASK,
    action: action as TextAssistAction,
    // Not `kind`, which tells the dispatch what sort of model is asked.
    part: body.kind === 'title' ? 'title' : 'body',
    text,
    slideIndex: clamp(Number(body.slideIndex) || 0, 0, 34),
    slideCount: clamp(Number(body.slideCount) || 1, 1, 35),
    neighbours: listOf(body.neighbours)
      .slice(0, 4)
      .map((each) => clean(each, 200))
      .filter(Boolean),
    topic: clean(body.topic, 300),
    brand: clean(body.brand, 100),
    language: normalizeContentLanguage(body.language) ?? 'de',
  }
}

function textAssistPrompt(input: TextAssistRequest): string {
  const { action, part, text, slideIndex, slideCount, neighbours, topic, brand, language } = input
  const what = part === 'title' ? 'headline' : 'body text'
  // A recipe in other words has as many of them.
  const most = Math.max(part === 'title' ? 12 : 40, action === 'shorter' ? 0 : countWords(text))
  return [
    `Rewrite the ${what} of slide ${slideIndex + 1} of ${slideCount} of a TikTok/Instagram photo carousel. ${GOALS[action]}`,
    `${contentLanguageInstruction(language)} But a text that is written in another language stays in that one. Write ${MAX_OPTIONS} options, each at most ${most} words; no hashtags, no emoji, no quotation marks around the text.`,
    'Keep every fact, name and number of the original. Do not invent results, studies, testimonials or promises.',
    EARLIER_TOPIC,
    'Return JSON: {"options":["<text>","<text>","<text>"]}.',
    JSON.stringify({ text, topic, brand, otherSlides: neighbours }),
  ].join('\n')
}

/** The usable options: each once, and none that says what stands there already. */
export function validateTextAssist(answer: unknown, original: string): { options: string[] } {
  const seen = new Set([clean(original, MAX_TEXT).toLowerCase()])
  const options: string[] = []
  for (const given of listOf(recordOf(answer).options)) {
    const option = bareText(clean(given, MAX_TEXT))
    if (!option || seen.has(option.toLowerCase())) continue
    seen.add(option.toLowerCase())
    options.push(option)
    if (options.length === MAX_OPTIONS) break
  }
  if (options.length === 0) throw new AppError('Die KI lieferte keinen neuen Text. Versuche es noch einmal.')
  return { options }
}
