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
  const found = { ...post, raw: withSearches(post.raw, stored?.raw) }
  const merged = stored ? mergeReference(stored, found) : { ...found, workspaceId }
  return addWorkspaceMembership(merged, workspaceId)
}

function withSearches(raw: JsonRecord, stored: unknown): JsonRecord {
  if (!raw.researchJobId) return raw
  const { researchJobIds, researchJobId } = recordOf(stored)
  const earlier = Array.isArray(researchJobIds) ? researchJobIds : researchJobId ? [researchJobId] : []
  const ids = [...earlier.filter((id) => id !== raw.researchJobId), raw.researchJobId]
  return { ...raw, researchJobIds: ids.slice(-rememberedSearches) }
}
