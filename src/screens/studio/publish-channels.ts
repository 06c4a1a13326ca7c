import { scopedStorage } from '../../clients/workspace-scope.ts'
import type { PublishChannel } from './editor-state.ts'

const STORAGE_KEY = 'dividaro:publish-channels'
export const PUBLISH_CHANNELS: readonly PublishChannel[] = ['tiktok', 'instagram', 'youtube']

/** Known channels only, always in the same order. */
export function knownChannels(ids: readonly unknown[]): PublishChannel[] {
  return PUBLISH_CHANNELS.filter((channel) => ids.includes(channel))
}

/** The brand's last choice; all channels before the first. */
export function readPublishChannels(): PublishChannel[] {
  try {
    const stored: unknown = JSON.parse(scopedStorage(localStorage).getItem(STORAGE_KEY) ?? '')
    if (Array.isArray(stored)) return knownChannels(stored)
  } catch {
    // Nothing was chosen yet.
  }
  return [...PUBLISH_CHANNELS]
}

export function savePublishChannels(channels: readonly PublishChannel[]): void {
  try {
    scopedStorage(localStorage).setItem(STORAGE_KEY, JSON.stringify(channels))
  } catch {
    // The choice then lasts until the editor is closed.
  }
}
