import type { JsonRecord } from '../../src/models/core/json.ts'
import { LEGACY_WORKSPACE_ID } from '../../src/models/workspace/workspaces.ts'

/** Something still goes on, or will by itself. */
export const activePublicationStatuses: readonly string[] = [
  'preparing',
  'scheduled',
  'publishing',
  'running',
  'rendering',
  'uploading',
  'submitting',
]
const openChannelStatuses = ['ready', 'submitting', 'publishing']

interface PurgeRequest {
  publications: readonly JsonRecord[]
  /** What is to be removed for good. */
  ids: readonly string[]
  workspaceId: string
}

/** A newer publication that was made from one of these and may still send: its origin has to stay. */
export function purgeLineageBlocker({ publications, ids, workspaceId }: PurgeRequest): JsonRecord | null {
  const blocks = (publication: JsonRecord) => {
    const { id, status, republishOf, channels } = publication
    const brand = String(publication.workspaceId ?? LEGACY_WORKSPACE_ID)
    if (brand !== workspaceId || ids.includes(String(id)) || !ids.includes(String(republishOf))) return false
    const channelStatuses = Object.values(channels ?? {}).map((channel) => String(channel?.status))
    return (
      activePublicationStatuses.includes(String(status)) ||
      channelStatuses.some((channelStatus) => openChannelStatuses.includes(channelStatus))
    )
  }
  return publications.find(blocks) ?? null
}
