import { AppError } from '../../src/models/core/app-error.ts'
import { type JsonRecord, listOf, recordOf } from '../../src/models/core/json.ts'
import { normalizeAccount, normalizePost } from '../../src/models/research/captured-records.ts'
import { withAccountCapture, withPostCapture } from '../../src/models/research/stored-captures.ts'
import type { DocumentStore } from '../core/document-store.ts'

const maxAccounts = 500
const maxPosts = 1000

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
  const accounts = entries(input.accounts, maxAccounts).map((account) => normalizeAccount(account, { now }))
  const posts = entries(input.posts, maxPosts).map((post) => normalizePost(post, { now }))
  if (accounts.length + posts.length === 0) {
    throw new AppError('Keine Konten oder Beiträge in der Datei.')
  }
  store.transaction(() => {
    for (const account of accounts) {
      store.put('account', withAccountCapture(store.get('account', account.id), account, workspaceId))
    }
    for (const post of posts) {
      store.put('post', withPostCapture(store.get('post', post.id), post, workspaceId))
    }
  })
  return { accounts: accounts.length, posts: posts.length }
}

function entries(value: unknown, limit: number): JsonRecord[] {
  return listOf(value).slice(0, limit).map(recordOf)
}
