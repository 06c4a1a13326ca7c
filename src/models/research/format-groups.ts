import type { JsonRecord } from '../core/json.ts'
import { isFiniteNumber } from '../core/numbers.ts'
import { textForm } from '../core/text.ts'

/** The posts of one format, and how far they usually reach. */
export type FormatGroup = {
  name: string
  /** Post ids. */
  posts: string[]
  views: number
  /** Posts whose views are known. */
  measured: number
  average: number | null
}

/** Groups posts by their format, the one that reaches furthest first. */
export function strategy(posts: readonly JsonRecord[]): FormatGroup[] {
  const groups = new Map<string, FormatGroup>()
  for (const post of posts) {
    const name = textForm(post.format) || 'Unsortiert'
    const group = groups.get(name) ?? { name, posts: [], views: 0, measured: 0, average: null }
    group.posts.push(textForm(post.id))
    if (isFiniteNumber(post.views)) {
      group.views += post.views
      group.measured++
      group.average = Math.round(group.views / group.measured)
    }
    groups.set(name, group)
  }
  return [...groups.values()].sort((a, b) => (b.average ?? -1) - (a.average ?? -1))
}
