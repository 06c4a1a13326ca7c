import { AppError, messageOf } from '../../src/models/core/app-error.ts'
import { type JsonRecord, listOf, recordOf } from '../../src/models/core/json.ts'
import { textForm } from '../../src/models/core/text.ts'
import {
  type CapturedPost,
  type CreatorAccount,
  normalizeAccount,
  normalizePost,
} from '../../src/models/research/captured-records.ts'
import { withAccountCapture, withPostCapture } from '../../src/models/research/stored-captures.ts'
import type { DocumentStore } from '../core/document-store.ts'

const maxAccounts = 500
const maxPosts = 1000

type Normalize<Taken> = (entry: JsonRecord, options: { now: () => string }) => Taken

interface ImportOptions {
  workspaceId: string
  now: () => string
}

/** Takes in the accounts and posts of an exported library, all of them or none. */
export function importLibrary(
  store: DocumentStore,
  input: JsonRecord,
  { workspaceId, now }: ImportOptions,
): { accounts: number; posts: number } {
  function taken<Taken>(list: 'accounts' | 'posts', limit: number, normalize: Normalize<Taken>): Taken[] {
    return listOf(input[list])
      .slice(0, limit)
      .map((value, index) => {
        const entry = recordOf(value)
        try {
          return normalize(entry, { now: () => observationTime(entry, now()) })
        } catch (cause) {
          // Among thousands, nobody would find it.
          throw new AppError(messageOf(cause), { cause, details: { refused: { list, index } } })
        }
      })
  }
  const accounts = taken('accounts', maxAccounts, normalizeAccount)
  const posts = taken('posts', maxPosts, normalizePost)
  if (accounts.length + posts.length === 0) {
    throw new AppError('Keine Konten oder Beiträge in der Datei.')
  }
  store.transaction(() => {
    for (const account of accounts) {
      const stored = store.get<CreatorAccount>('account', account.id)
      const [older, newer] = stored && isNewer(stored, account) ? [account, stored] : [stored, account]
      store.put('account', withAccountCapture(older, newer, workspaceId))
    }
    for (const post of posts) {
      const stored = store.get<CapturedPost>('post', post.id)
      const merged = withPostCapture(stored, post, workspaceId)
      const { observedAt } = stored && isNewer(stored, post) ? stored : post
      store.put('post', { ...merged, observedAt })
    }
  })
  return { accounts: accounts.length, posts: posts.length }
}

/** An export says when its numbers were read. They may be older than those that are stored. */
function observationTime({ observedAt }: JsonRecord, now: string): string {
  const ms = Date.parse(textForm(observedAt))
  return ms < Date.parse(now) ? new Date(ms).toISOString() : now
}

function isNewer(stored: { observedAt?: string }, taken: { observedAt: string }): boolean {
  return Date.parse(textForm(stored.observedAt)) > Date.parse(taken.observedAt)
}
