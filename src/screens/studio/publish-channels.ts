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

/** Remembers what was switched. The others may be those of an earlier post, which is no choice for the next slideshow. */
export function saveSwitchedChannels(
  before: readonly PublishChannel[],
  after: readonly PublishChannel[],
): void {
  const last = readPublishChannels()
  const isSwitched = (channel: PublishChannel) => before.includes(channel) !== after.includes(channel)
  savePublishChannels(
    PUBLISH_CHANNELS.filter((channel) => (isSwitched(channel) ? after : last).includes(channel)),
  )
}
