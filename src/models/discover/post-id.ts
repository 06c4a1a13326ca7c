import type { JsonRecord } from '../core/json.ts'
import { textForm } from '../core/text.ts'

/** The platform's own id of a captured post. */
export function postIdOf(post: JsonRecord): string {
  return /\/(?:photo|video)\/(\d+)/.exec(textForm(post.url))?.[1] ?? textForm(post.id)
}
