import type {
  AiRequest,
  GenerateSelected,
  StructuredTaskModule,
} from '../../src/models/ai/structured-task.ts'
import { AppError } from '../../src/models/core/app-error.ts'
import { type JsonRecord, recordOf, recordsOf } from '../../src/models/core/json.ts'
import { textForm } from '../../src/models/core/text.ts'
import { draftTopic } from '../../src/models/drafts/draft-presentation.ts'
import type { Draft } from '../../src/models/drafts/draft-types.ts'
import {
  type ContentLanguage,
  contentLanguageInstruction,
  contentLanguageName,
} from '../../src/models/language/content-language.ts'
import { type ContentLanguageCheck, contentLanguageCheck } from '../../src/models/language/detect-language.ts'
import type { Slide } from '../../src/models/slide/slide-types.ts'
import { plainText } from '../../src/models/slide/text-spans.ts'

/** One visible text of a draft. The key says where it stands: `caption`, `s0.title`, `s0.l2`. */
interface TranslationField {
  key: string
  text: string
}

type TranslatedTexts = {
  texts: Record<string, string>
  /** Texts that stayed as they were, since their translation lost lines, colours or emoji. */
  kept: number
}

export interface DraftTranslation {
  /** A copy in the new language. */
  draft: Draft
  /** Texts that stayed as they were. */
  kept: number
  languageCheck: ContentLanguageCheck
  /** Who translated; null when there was nothing to translate. */
  engine: string | null
  /** The new texts by the old ones. */
  texts: ReadonlyMap<string, string>
}

interface TranslationRequest {
  draft: Draft
  to: ContentLanguage
  from: ContentLanguage
  workspaceId: string
  /** Texts that an earlier try has translated. */
  known?: ReadonlyMap<string, string>
}

export type TranslateDraft = (request: TranslationRequest) => Promise<DraftTranslation>

const TASK = 'content-translation'
const MAX_TRANSLATION_FIELDS = 200

/** Translates all texts of a draft in one AI call; nothing is stored. */
export function createTranslateDraft(generate: GenerateSelected): TranslateDraft {
  return async ({ draft, to, from, workspaceId, known = new Map() }) => {
    const all = translationFields(draft)
    const fields = all.filter(({ text }) => !known.has(text))
    const translated = (answered: TranslatedTexts['texts']) => {
      const texts = all.map(({ key, text }) => ({ key, text, now: answered[key] ?? known.get(text) ?? text }))
      return {
        draft: applyTranslation(draft, Object.fromEntries(texts.map(({ key, now }) => [key, now])), to),
        texts: new Map(texts.filter(({ text, now }) => now !== text).map(({ text, now }) => [text, now])),
      }
    }
    if (fields.length === 0) {
      const languageCheck = { ok: true, detected: null }
      return { ...translated({}), kept: 0, languageCheck, engine: null }
    }
    if (process.env.RADAREZ_TRANSLATE_STUB === '1') {
      const { texts, kept } = validateTranslation(stubTranslation(fields, to), fields)
      const languageCheck = { ok: true, detected: to }
      return { ...translated(texts), kept, languageCheck, engine: 'stub' }
    }
    // The dispatch has passed the answer through the task below.
    const isRest = fields.length < all.length
    const answer = (await generate({
      task: TASK,
      workspaceId,
      from,
      to,
      fields,
      isRest,
    })) as TranslatedTexts & JsonRecord
    return {
      ...translated(answer.texts),
      kept: answer.kept,
      languageCheck: contentLanguageCheck(Object.values(answer.texts).map(plainText), to),
      engine: textForm(answer.engine) || null,
    }
  }
}

/** Translates texts one by one and gives each back under its key. */
export const structuredTranslationTask: StructuredTaskModule = (request) => {
  if (request.task !== TASK) return null
  const fields = request.fields as TranslationField[]
  return {
    prompt: translationPrompt(request, fields),
    schema: translationSchema(fields.length),
    validate: (answer) => validateTranslation(answer, fields, request.isRest === true),
  }
}

/** The texts of a slideshow, as far as there is a word in them. Hidden ones may be shown again. */
function translationFields({ title, caption, slides }: Draft): TranslationField[] {
  const fields = [
    // What a version is called for want of a name would come back as one.
    { key: 'title', text: draftTopic({ title }) && title },
    { key: 'caption', text: caption },
    ...slides.flatMap((slide, index) => [
      { key: `s${index}.title`, text: slide.title },
      { key: `s${index}.body`, text: slide.body },
      ...(slide.layers ?? []).flatMap((layer, layerIndex) =>
        layer.type === 'text' ? [{ key: `s${index}.l${layerIndex}`, text: layer.text }] : [],
      ),
    ]),
  ]
  return fields
    .filter(({ text }) => typeof text === 'string' && hasLetter(text))
    .slice(0, MAX_TRANSLATION_FIELDS)
}

function applyTranslation(draft: Draft, texts: TranslatedTexts['texts'], language: ContentLanguage): Draft {
  return {
    ...draft,
    language,
    title: texts.title ?? draft.title,
    caption: texts.caption ?? draft.caption,
    slides: draft.slides.map((slide, index): Slide => {
      const { layers } = slide
      return {
        ...slide,
        title: texts[`s${index}.title`] ?? slide.title,
        body: texts[`s${index}.body`] ?? slide.body,
        ...(layers && {
          layers: layers.map((layer, layerIndex) =>
            layer.type === 'text'
              ? { ...layer, text: texts[`s${index}.l${layerIndex}`] ?? layer.text }
              : layer,
          ),
        }),
      }
    }),
  }
}

function translationPrompt({ to, from }: AiRequest, fields: readonly TranslationField[]): string {
  return [
    `Translate these social-media carousel texts from ${contentLanguageName(from)} into ${contentLanguageName(to)}.`,
    contentLanguageInstruction(to),
    'Translate naturally for social media, the way a native creator would write it; keep the tone, length and meaning.',
    'Keep every line break (\\n) exactly: the same number of lines, each line translated in place.',
    'Keep every emoji exactly where it is.',
    'Coloured words use the markup [[#hex|words]] or [[#hex/#hex|words]]: keep the brackets, the colour codes and the "|" exactly, translate only the words inside, and keep the markup around the translated words.',
    'Keep names, brands, numbers, @handles and #hashtags unchanged unless a hashtag is a plain word with a common translation.',
    `Return JSON {"items":[{"key","text"}]} with exactly ${fields.length} items, the same keys in the same order.`,
    `Items: ${JSON.stringify(fields)}`,
  ].join('\n')
}

function translationSchema(count: number): JsonRecord {
  const text = { type: 'string' }
  const item = {
    type: 'object',
    properties: { key: text, text },
    required: ['key', 'text'],
    additionalProperties: false,
  }
  return {
    type: 'object',
    properties: { items: { type: 'array', minItems: count, maxItems: count, items: item } },
    required: ['items'],
    additionalProperties: false,
  }
}

/** Takes every text that kept its form; the others stay as they were. All of them may, where others are translated already. */
function validateTranslation(
  answer: unknown,
  fields: readonly TranslationField[],
  isRest = false,
): TranslatedTexts {
  const items = recordsOf(recordOf(answer).items)
  const answered = new Map(items.map(({ key, text }) => [key, text]))
  let kept = 0
  const texts = fields.map(({ key, text }) => {
    const candidate = answered.get(key)
    const translation = typeof candidate === 'string' ? candidate.replace(/\r\n?/g, '\n') : ''
    if (preservesFormatting(text, translation)) return [key, translation]
    kept += 1
    return [key, text]
  })
  if (!isRest && kept > 0 && kept === fields.length) {
    throw new AppError('Die KI lieferte keine brauchbare Übersetzung. Versuche es noch einmal.')
  }
  return { texts: Object.fromEntries(texts), kept }
}

const spanStart = /\[\[#[0-9a-f]{6}(?:\/#[0-9a-f]{6})?\|/gi
const wholeSpan = /(\[\[#[0-9a-f]{6}(?:\/#[0-9a-f]{6})?\|)([^\]\n]+)\]\]/gi
const emoji =
  /\p{Extended_Pictographic}(?:\u{FE0F}|\u{200D}\p{Extended_Pictographic}|[\u{1F3FB}-\u{1F3FF}])*/gu

/** Whether a translation has the lines, the coloured words and the emoji of the text, in the same order. */
function preservesFormatting(text: string, translation: string): boolean {
  const spans = found(spanStart, translation.toLowerCase())
  return (
    translation.trim() !== '' &&
    translation.split('\n').length === text.split('\n').length &&
    spans.join() === found(spanStart, text.toLowerCase()).join() &&
    found(wholeSpan, translation).length === spans.length &&
    found(emoji, translation).join() === found(emoji, text).join()
  )
}

function found(pattern: RegExp, text: string): string[] {
  return text.match(pattern) ?? []
}

function hasLetter(text: string): boolean {
  return /\p{L}/u.test(text)
}

/** The answer for tests and demonstrations: every line and every coloured span marked with the language. */
function stubTranslation(fields: readonly TranslationField[], to: ContentLanguage): JsonRecord {
  const mark = `(${to.toUpperCase()})`
  const markLine = (line: string) =>
    hasLetter(line) ? `${mark} ${line.replace(wholeSpan, `$1$2 ${mark}]]`)}` : line
  return { items: fields.map(({ key, text }) => ({ key, text: text.split('\n').map(markLine).join('\n') })) }
}
