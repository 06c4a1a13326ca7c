import { setTimeout as wait } from 'node:timers/promises'
import { AppError } from '../../../src/models/core/app-error.ts'
import { isRecord, type JsonRecord, recordOf, recordsOf } from '../../../src/models/core/json.ts'
import { strictJson } from '../strict-json.ts'
import { type AiProvider, type ProviderId, providerFor, resolveModel, type TextRouting } from './catalog.ts'
import { extractStructuredJson } from './json-answer.ts'
import {
  anthropicHeaders,
  bearer,
  geminiHeaders,
  MAX_PROMPT_LENGTH,
  type ProviderCallOptions,
  ProviderHttpError,
  readReply,
  refuseCancelled,
  refusedError,
  requireKey,
  responseError,
  withTimeLimit,
} from './provider-request.ts'
import { strictSchema } from './strict-schema.ts'

/** Models think before they write, some of them for minutes. Node itself waits for five. */
const REQUEST_TIMEOUT_MS = 290_000
/** Room for a long slideshow and what the model thinks before it writes. */
const MAX_ANSWER_TOKENS = 64_000
const maxImages = 8
const maxImageLength = 16_000_000
const imageStart = /^data:(image\/[a-z0-9.+-]+);base64,/i

export interface StructuredRequest extends ProviderCallOptions {
  provider: string
  model?: string
  prompt: string
  /** Only OpenAI is held to it; everyone's answer is checked by the task itself. */
  responseSchema?: JsonRecord
  /** Data addresses. */
  images?: readonly string[]
  apiKey?: string | null
}

/** Asks a provider with the user's own key and returns the JSON in its answer. */
export async function requestStructured(request: StructuredRequest): Promise<unknown> {
  const { prompt, responseSchema, images = [], fetchImpl, signal } = request
  const provider = providerFor(request.provider)
  const model = resolveModel(provider, request.model)
  const apiKey = requireKey(provider, request.apiKey)
  checkInputs(provider, prompt, images)
  refuseCancelled(signal)

  const family = families[provider.routing as TextRouting]
  const address = (provider.endpoint ?? '').replace('{model}', encodeURIComponent(model))
  const texts = {
    aborted: 'AI-Anfrage wurde wegen Timeout oder Abbruch beendet.',
    failed: 'KI-Anfrage konnte nicht abgeschlossen werden.',
  }
  const { timeoutMs = REQUEST_TIMEOUT_MS } = request
  const limits = { signal, timeoutMs, fetchImpl, prefix: 'AI_', texts } as const
  const givenUpAt = Date.now() + timeoutMs
  return withTimeLimit(limits, async (ask, ended) => {
    const write = async (question: string): Promise<string> => {
      const content = {
        method: 'POST',
        headers: { 'content-type': 'application/json', ...family.headers(apiKey) },
        body: strictJson(
          family.body({ provider: provider.id, model, prompt: question, images, schema: responseSchema }),
        ),
      }
      const reply = await whenTaken(async () => readReply(await ask(address, content), provider), {
        givenUpAt,
        ended,
      })
      const ending = family.ending(reply)
      if (cutShort.has(ending)) {
        throw responseError('Die KI-Antwort wurde zu lang und brach ab. Versuche es mit weniger Slides.')
      }
      // Google takes an answer for somebody else's words now and then, and seldom the next one.
      if (ending === 'RECITATION' && question === prompt) return ''
      if (refused.has(ending)) throw refusedError(provider)
      return family.answer(reply)
    }
    const answer = await write(prompt)
    try {
      return extractStructuredJson(answer)
    } catch {
      // Claude answers a chat as one chats, and the others at times say nothing at all.
      const last = await write(`${prompt}\n\n${JSON_ONLY}`)
      try {
        return extractStructuredJson(last)
      } catch (cause) {
        // No lost connection: both answers are paid for.
        throw new AppError(texts.failed, { code: 'AI_NO_JSON', cause, details: { recovery: 'retry' } })
      }
    }
  })
}

const pausesMs = [2000, 8000]

/**
 * Asks again when the provider has no room just now, as long as the caller would still hear the answer. Where it names
 * the time, several may wait for the same one, and only the first of them is taken then.
 */
async function whenTaken<T>(
  request: () => Promise<T>,
  { givenUpAt, ended }: { givenUpAt: number; ended: AbortSignal },
): Promise<T> {
  for (let tries = 0; ; tries++) {
    try {
      return await request()
    } catch (error) {
      if (!(error instanceof ProviderHttpError) || !error.isPassing) throw error
      const askedMs = error.retryAfterMs ?? pausesMs[tries]
      if (askedMs === undefined) throw error
      // One that says "in a moment" each time isn't asked all the time.
      const waitMs = Math.max(askedMs, (tries + 1) * 1000)
      if (Date.now() + waitMs >= givenUpAt) throw error
      await wait(waitMs, undefined, { signal: ended })
    }
  }
}

function checkInputs(provider: AiProvider, prompt: unknown, images: readonly unknown[]): void {
  if (images.length && !provider.capabilities.vision) {
    const message = `${provider.name} unterstützt in diesem Workflow keine Bildanalyse.`
    throw new AppError(message, { details: { recovery: 'settings' } })
  }
  if (typeof prompt !== 'string' || !prompt.trim() || prompt.length > MAX_PROMPT_LENGTH) {
    throw new AppError('Prompt fehlt oder ist zu groß.')
  }
  const isImage = (image: unknown) =>
    typeof image === 'string' && image.length <= maxImageLength && imageStart.test(image)
  if (images.length > maxImages || !images.every(isImage)) {
    throw new AppError('Ungültige oder zu große Bilddaten.')
  }
}

interface FamilyInput {
  provider: ProviderId
  model: string
  prompt: string
  images: readonly string[]
  schema: JsonRecord | undefined
}

interface Family {
  headers(apiKey: string): Record<string, string>
  body(input: FamilyInput): JsonRecord
  /** Why the model stopped, in the provider's words. */
  ending(reply: JsonRecord): unknown
  /** The text of the answer, empty when there is none. */
  answer(reply: JsonRecord): string
}

/** The answer ends in the middle, and what can be read of it may look whole. */
const cutShort: ReadonlySet<unknown> = new Set([
  'incomplete',
  'max_tokens',
  'model_context_window_exceeded',
  'MAX_TOKENS',
  'length',
  // DeepSeek had no room to finish it.
  'insufficient_system_resource',
  'aborted',
])
const refused: ReadonlySet<unknown> = new Set([
  'refusal',
  'SAFETY',
  'PROHIBITED_CONTENT',
  'BLOCKLIST',
  'RECITATION',
  'SPII',
  'content_filter',
])

const families: Record<TextRouting, Family> = {
  responses: {
    headers: bearer,
    body: ({ model, prompt, images, schema }) => ({
      model,
      input: [
        {
          role: 'user',
          content: [
            { type: 'input_text', text: schema ? prompt : namingJson(prompt) },
            ...images.map((image) => ({ type: 'input_image', image_url: image })),
          ],
        },
      ],
      text: {
        format: schema
          ? { type: 'json_schema', name: 'creator_plan', strict: true, schema: strictSchema(schema) }
          : { type: 'json_object' },
      },
    }),
    ending(reply) {
      const { reason } = recordOf(reply.incomplete_details)
      if (reply.status === 'incomplete') return reason === 'content_filter' ? reason : reply.status
      return outputParts(reply).find(({ type }) => type === 'refusal')?.type
    },
    answer: (reply) =>
      joinTexts(outputParts(reply).filter(({ type }) => type === 'output_text')) || textOf(reply.output_text),
  },
  messages: {
    headers: anthropicHeaders,
    body: ({ model, prompt, images }) => ({
      model,
      max_tokens: MAX_ANSWER_TOKENS,
      messages: [
        {
          role: 'user',
          content: images.length
            ? [
                { type: 'text', text: prompt },
                ...images.map(splitImage).map(({ mimeType, data }) => ({
                  type: 'image',
                  source: { type: 'base64', media_type: mimeType, data },
                })),
              ]
            : prompt,
        },
      ],
    }),
    ending: ({ stop_reason }) => stop_reason,
    answer: ({ content }) => joinTexts(recordsOf(content).filter(({ type }) => type === 'text')),
  },
  'generate-content': {
    headers: geminiHeaders,
    body: ({ prompt, images }) => ({
      contents: [
        {
          role: 'user',
          parts: [{ text: prompt }, ...images.map((image) => ({ inlineData: splitImage(image) }))],
        },
      ],
      generationConfig: { responseMimeType: 'application/json' },
    }),
    // A question that is blocked gets no answer, for whatever reason.
    ending: ({ candidates, promptFeedback }) =>
      recordOf(promptFeedback).blockReason ? 'SAFETY' : recordsOf(candidates)[0]?.finishReason,
    answer({ candidates }) {
      const content = recordsOf(candidates)[0]?.content
      return isRecord(content) ? joinTexts(recordsOf(content.parts)) : ''
    },
  },
  'chat-completions': {
    headers: bearer,
    // No provider of this family looks at images.
    body: ({ provider, model, prompt }) => ({
      model,
      messages: [{ role: 'user', content: namingJson(prompt) }],
      response_format: { type: 'json_object' },
      // Both think unless told otherwise: DeepSeek for so long that a slideshow may not come in time, and Qwen refuses
      // to be held to JSON while it does. DeepSeek's own limit for an answer may be lower.
      ...(provider === 'deepseek' && { max_tokens: MAX_ANSWER_TOKENS, thinking: { type: 'disabled' } }),
      ...(provider === 'qwen' && { enable_thinking: false }),
    }),
    ending: ({ choices }) => recordsOf(choices)[0]?.finish_reason,
    answer({ choices }) {
      const message = recordsOf(choices)[0]?.message
      return isRecord(message) ? textOf(message.content) : ''
    },
  },
}

const JSON_ONLY = 'Return ONLY valid JSON.'

/** Without the word, providers refuse to be held to JSON. */
function namingJson(prompt: string): string {
  return /json/i.test(prompt) ? prompt : `${prompt}\n\n${JSON_ONLY}`
}

function outputParts({ output }: JsonRecord): JsonRecord[] {
  return recordsOf(output).flatMap(({ content }) => recordsOf(content))
}

function splitImage(image: string): { mimeType: string; data: string } {
  const [start = '', mimeType = ''] = imageStart.exec(image) ?? []
  return { mimeType, data: image.slice(start.length) }
}

function textOf(value: unknown): string {
  return typeof value === 'string' ? value : ''
}

function joinTexts(parts: JsonRecord[]): string {
  return parts.map(({ text }) => textOf(text)).join('')
}
