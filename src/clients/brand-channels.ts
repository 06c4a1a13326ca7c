import type { Workspace, WorkspaceChannels } from '../models/workspace/workspaces.ts'
import { apiRequest } from './json-request.ts'
import { announceWorkspaceUpdate } from './workspace-scope.ts'

/** Which account a brand posts with on a channel; null clears the choice. */
export async function saveWorkspaceChannel(
  channel: keyof WorkspaceChannels,
  accountId: string | null,
  workspaceId: string,
): Promise<void> {
  const saved = await apiRequest(
    'workspaces',
    { id: workspaceId, channels: { [channel]: accountId } },
    { workspaceId, failure: 'Markenauswahl konnte nicht gespeichert werden.' },
  )
  announceWorkspaceUpdate(saved)
}

/** What the service has stored for a brand; undefined when it doesn't answer. */
export async function readWorkspace(workspaceId: string): Promise<Workspace | undefined> {
  const { workspaces = [] } = await apiRequest<{ workspaces?: Workspace[] }>('workspaces', undefined, {
    workspaceId,
    timeoutMs: 15_000,
  }).catch(() => ({ workspaces: [] }))
  return workspaces.find(({ id }) => id === workspaceId)
}

export const readWorkspaceChannels = async (
  workspaceId: string,
): Promise<Workspace['channels'] | undefined> => (await readWorkspace(workspaceId))?.channels

/** An account that is gone is no choice any more. */
export async function forgetChannelAccount(
  channel: keyof WorkspaceChannels,
  accountId: string,
  workspaceId: string,
): Promise<void> {
  const channels = await readWorkspaceChannels(workspaceId)
  if (channels?.[channel] === accountId) await saveWorkspaceChannel(channel, null, workspaceId)
}
