import { AppError } from '../../src/models/core/app-error.ts'
import { type JsonRecord, listOf, recordOf } from '../../src/models/core/json.ts'
import { mergeReference } from '../../src/models/references/capture-merge.ts'
import { mergeAccountCapture } from '../../src/models/research/account-merge.ts'
import { normalizeAccount, normalizePost } from '../../src/models/research/captured-records.ts'
import { addWorkspaceMembership } from '../../src/models/workspace/workspaces.ts'
import type { DocumentStore } from '../core/document-store.ts'

const maxAccounts = 500
const maxPosts = 1000
const rememberedResearchJobs = 20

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
      const stored = store.get('account', account.id)
      const merged = mergeAccountCapture(stored, stored ? account : { ...account, workspaceId })
      store.put('account', addWorkspaceMembership(merged, workspaceId))
    }
    for (const post of posts) {
      const stored = store.get('post', post.id)
      const noted = { ...post, raw: withResearchJobs(post.raw, stored?.raw) }
      const merged = stored ? mergeReference(stored, noted) : { ...noted, workspaceId }
      store.put('post', addWorkspaceMembership(merged, workspaceId))
    }
  })
  return { accounts: accounts.length, posts: posts.length }
}

function entries(value: unknown, limit: number): JsonRecord[] {
  return listOf(value).slice(0, limit).map(recordOf)
}

/** A post remembers the searches that found it. */
function withResearchJobs(raw: JsonRecord, stored: unknown): JsonRecord {
  if (!raw.researchJobId) return raw
  const { researchJobIds, researchJobId } = recordOf(stored)
  const earlier = Array.isArray(researchJobIds) ? researchJobIds : researchJobId ? [researchJobId] : []
  const ids = [...new Set([...earlier, raw.researchJobId])]
  return { ...raw, researchJobIds: ids.slice(-rememberedResearchJobs) }
}
