import { type JsonRecord, recordOf } from '../../src/models/core/json.ts'
import { PRODUCT_LINKS } from '../../src/models/product/product-info.ts'

export type FetchImpl = (url: string, init: RequestInit) => Promise<Response>

/** The product's own relay adds what Google wants to know of the application itself. */
const relayPath = '/api/youtube/oauth/token'
export const TOKEN_RELAY = PRODUCT_LINKS.website + relayPath

export interface Answer {
  ok: boolean
  status: number
  /** Empty when it isn't a JSON object. */
  json: JsonRecord
}

interface RequestOptions {
  fetchImpl: FetchImpl
  timeoutMs: number
}

/** Asks Google or the relay, each answer and its body with a time limit of their own. */
export async function askBounded(
  url: string,
  init: RequestInit,
  { fetchImpl, timeoutMs }: RequestOptions,
): Promise<Answer> {
  const limit = new AbortController()
  let timer = setTimeout(() => limit.abort(), timeoutMs)
  try {
    const response = await fetchImpl(url, { ...init, redirect: 'error', signal: limit.signal })
    clearTimeout(timer)
    timer = setTimeout(() => limit.abort(), timeoutMs)
    const text = await response.text()
    return { ok: response.ok, status: response.status, json: parsed(text) }
  } catch (cause) {
    throw limit.signal.aborted ? new Error('response timeout', { cause }) : cause
  } finally {
    clearTimeout(timer)
  }
}

function parsed(text: string): JsonRecord {
  try {
    return recordOf(JSON.parse(text))
  } catch {
    return {}
  }
}

/** Exchanges the code of a sign-in, or renews one. */
export function requestToken(
  endpoint: string,
  grant: Readonly<Record<string, string>>,
  clientId: string,
  options: RequestOptions,
): Promise<Answer> {
  const isRelay = URL.parse(endpoint)?.pathname === relayPath
  const init = isRelay
    ? { headers: { 'Content-Type': 'application/json' }, body: JSON.stringify(grant) }
    : {
        headers: { 'Content-Type': 'application/x-www-form-urlencoded' },
        body: new URLSearchParams({ ...grant, client_id: clientId }).toString(),
      }
  return askBounded(endpoint, { method: 'POST', ...init }, options)
}
