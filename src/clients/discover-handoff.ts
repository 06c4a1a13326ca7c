import type { JsonRecord } from '../models/core/json.ts'
import { oneLine } from '../models/core/text.ts'
import { postTopic } from '../models/drafts/post-topic.ts'

/** A search that a post or a result hands to the Discover page. */
export interface DiscoverHandoff {
  query: string
  /** A hook filter of the Discover page. */
  hook: string | null
}

const QUERY_LENGTH = { min: 3, max: 80 }

/** The search for more posts like this one; null when there is no usable topic. */
export function discoverHandoffFor(post: JsonRecord, draft?: object): DiscoverHandoff | null {
  const query = oneLine(postTopic(post, draft).replace(/#\S*/g, ' ')).slice(0, QUERY_LENGTH.max)
  if (query.length < QUERY_LENGTH.min) return null
  const hooks: Record<string, string> = { question: 'question', number: 'list' }
  return { query, hook: hooks[String(post.hookKind)] ?? null }
}
