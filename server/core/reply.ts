import { createHash } from 'node:crypto'
import type { IncomingMessage, ServerResponse } from 'node:http'
// A build divides the English texts by the code that says them. What the service answers may stand in any of them.
import '../../src/locales/english-of-data.ts'
import '../../src/locales/english-of-later.ts'
import '../../src/locales/english-texts.ts'
import { type Locale, translate } from '../../src/locales/translate.ts'
import { withoutContinuing } from '../../src/models/ai/recovery.ts'
import { AppError } from '../../src/models/core/app-error.ts'
import { isRecord, type JsonRecord } from '../../src/models/core/json.ts'
import { type FilePlace, JSON_WITH_FILES } from '../../src/models/core/json-with-files.ts'
import { textForm } from '../../src/models/core/text.ts'
import { writeCompressibleBody } from './http-cache.ts'

const defaultBodyLimit = 18_000_000
/** How long a body that is too large is read to its end, so that its sender hears the refusal. */
const drainMs = 10_000
export const startLocale: Locale = process.env.RADAREZ_UI_LOCALE === 'de' ? 'de' : 'en'

/** The interface language that a request names, if it does. */
export function requestLocale(request: IncomingMessage): Locale | undefined {
  const locale = request.headers['x-radarez-locale']
  return locale === 'de' || locale === 'en' ? locale : undefined
}

export interface Reply {
  status: number
  value: unknown
}

const listeners = new WeakMap<ServerResponse, (reply: Reply) => void>()

/** Hears the reply even when nobody is there to receive it. */
export function hearReply(response: ServerResponse, hear: (reply: Reply) => void): void {
  listeners.set(response, hear)
}

/**
 * Writes every JSON reply of the service. `error` and `message` at the top are translated into the language of
 * the request; everything else is the user's own and passes unchanged. The desktop program asks for German without
 * naming an interface language: that is the page's to choose.
 */
export function json(response: ServerResponse, status: number, value: unknown): void {
  listeners.get(response)?.({ status, value })
  if (response.destroyed) return
  const { req: request } = response
  // A refusal may come before the body has: closing now would cut its sender off before it hears why.
  if (request.headers['content-type'] && !request.complete) response.shouldKeepAlive = true
  const locale = requestLocale(request) ?? (request.headers['accept-language'] === 'de' ? 'de' : startLocale)
  writeCompressibleBody(
    request,
    response,
    status,
    {
      'Content-Type': 'application/json; charset=utf-8',
      'Cache-Control': 'no-store',
      'Content-Language': locale,
    },
    JSON.stringify(isRecord(value) ? translated(value, locale, status >= 400) : value),
  )
}

function translated(value: JsonRecord, locale: Locale, isRefusal: boolean): JsonRecord {
  const copy = { ...value }
  for (const field of ['error', 'message']) {
    const text = copy[field]
    if (typeof text === 'string') copy[field] = translate(locale, isRefusal ? withoutContinuing(text) : text)
  }
  return copy
}

/** Reads a JSON request body of at most `limit` bytes. An empty body is an empty object; files in it are buffers. */
export async function body(
  request: IncomingMessage,
  limit = defaultBodyLimit,
  tooLarge?: string,
): Promise<JsonRecord> {
  const bytes = await readBody(request, limit, tooLarge)
  if (request.headers['content-type'] !== JSON_WITH_FILES) return parseBody(bytes)
  const end = bytes.indexOf('\n')
  const files = bytes.subarray(end + 1)
  return parseBody(bytes.subarray(0, end), (_name, value) =>
    isFilePlace(value) ? namedFile(files.subarray(...value.file)) : value,
  )
}

/** Whoever compares requests writes them as text. By itself, a buffer becomes a list of its bytes: gigabytes for a post. */
function namedFile(bytes: Buffer): Buffer {
  return Object.assign(bytes, { toJSON: () => createHash('sha256').update(bytes).digest('hex') })
}

/** A file that `body` has read. Pages of earlier versions send it as Base64. */
export const fileBytes = (file: unknown): Buffer =>
  Buffer.isBuffer(file) ? file : Buffer.from(textForm(file), 'base64')

const isFilePlace = (value: unknown): value is FilePlace => isRecord(value) && Array.isArray(value.file)

type Revive = (name: string, value: unknown) => unknown

export function parseBody(bytes: Buffer, revive?: Revive): JsonRecord {
  const text = bytes.toString('utf8')
  if (text === '') return {}
  const value: unknown = parseJson(text, revive)
  if (!isRecord(value)) throw new AppError('Die Anfrage ist kein JSON-Objekt.')
  return value
}

function parseJson(text: string, revive?: Revive): unknown {
  try {
    return JSON.parse(text, revive)
  } catch (cause) {
    throw new AppError('Die Anfrage ist kein gültiges JSON.', { cause })
  }
}

export async function readBody(
  request: IncomingMessage,
  limit = defaultBodyLimit,
  tooLarge = limit < 1_000_000
    ? 'Die Anfrage ist zu groß.'
    : `Datei zu groß (max. ${Math.round(limit / 1_000_000)} MB).`,
): Promise<Buffer> {
  const chunks: Buffer[] = []
  let total = 0
  let drainUntil = Number.POSITIVE_INFINITY
  for await (const chunk of request as AsyncIterable<Buffer>) {
    total += chunk.length
    if (total <= limit) {
      chunks.push(chunk)
      continue
    }
    chunks.length = 0
    drainUntil = Math.min(drainUntil, performance.now() + drainMs)
    if (performance.now() > drainUntil) break
  }
  if (total > limit) throw new AppError(tooLarge)
  return Buffer.concat(chunks)
}
