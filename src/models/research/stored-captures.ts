import { type JsonRecord, recordOf } from '../core/json.ts'
import { mergeReference } from '../references/capture-merge.ts'
import { addWorkspaceMembership } from '../workspace/workspaces.ts'
import { mergeAccountCapture } from './account-merge.ts'
import type { CapturedPost, CreatorAccount } from './captured-records.ts'

const rememberedSearches = 20

/** What is stored when a brand captures a creator: everything known before, with the new numbers. */
export function withAccountCapture(
  stored: JsonRecord | null,
  account: CreatorAccount,
  workspaceId: string,
): CreatorAccount {
  const merged = mergeAccountCapture(stored, stored ? account : { ...account, workspaceId })
  return addWorkspaceMembership(merged, workspaceId)
}

/** The same for a post, which also remembers the searches that found it. */
export function withPostCapture(
  stored: JsonRecord | null,
  post: CapturedPost,
  workspaceId: string,
): CapturedPost {
  const merged = stored ? mergeReference(stored, post) : { ...post, workspaceId }
  // A search that only saw its card has found it, too, though the merge keeps all that was known in detail.
  const raw = { ...merged.raw, ...searchesOf(post.raw, stored?.raw) }
  return addWorkspaceMembership({ ...merged, raw }, workspaceId)
}

function searchesOf({ researchJobId }: JsonRecord, stored: unknown): JsonRecord {
  if (!researchJobId) return {}
  const known = recordOf(stored)
  const earlier = Array.isArray(known.researchJobIds)
    ? known.researchJobIds
    : known.researchJobId
      ? [known.researchJobId]
      : []
  const ids = [...earlier.filter((id) => id !== researchJobId), researchJobId]
  return { researchJobId, researchJobIds: ids.slice(-rememberedSearches) }
}
