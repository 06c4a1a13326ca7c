import { isRecord, type JsonRecord } from '../models/core/json.ts'
import { oneLine, textForm } from '../models/core/text.ts'

/** A search that a post or a result hands to the Discover page. */
export interface DiscoverHandoff {
  query: string
  /** A hook filter of the Discover page. */
  hook: string | null
}

const KEY = 'radarez:discover-handoff'
const MAX_AGE_MS = 120_000
const QUERY_LENGTH = { min: 3, max: 80 }

/** The search for more posts like this one; null when there is no usable topic. */
export function discoverHandoffFor(post: JsonRecord, draft?: JsonRecord | null): DiscoverHandoff | null {
  const automation = isRecord(draft?.automation) ? draft.automation : {}
  const topic = [draft?.idea, automation.topic, post.title, post.hook].find(Boolean)
  const query = oneLine(textForm(topic).replace(/#\S*/g, ' ')).slice(0, QUERY_LENGTH.max)
  if (query.length < QUERY_LENGTH.min) return null
  const hooks: Record<string, string> = { question: 'question', number: 'list' }
  return { query, hook: hooks[String(post.hookKind)] ?? null }
}

export function putDiscoverHandoff({ query, hook }: DiscoverHandoff): boolean {
  try {
    sessionStorage.setItem(KEY, JSON.stringify({ query, hook, at: Date.now() }))
    return true
  } catch {
    return false
  }
}

export function takeDiscoverHandoff(): DiscoverHandoff | null {
  try {
    const record: unknown = JSON.parse(sessionStorage.getItem(KEY) ?? 'null')
    sessionStorage.removeItem(KEY)
    if (!isRecord(record) || !record.query || Date.now() - Number(record.at) >= MAX_AGE_MS) return null
    const hook = typeof record.hook === 'string' && record.hook ? record.hook : null
    return { query: String(record.query).slice(0, QUERY_LENGTH.max), hook }
  } catch {
    return null
  }
}
