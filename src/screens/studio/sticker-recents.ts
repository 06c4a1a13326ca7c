import { workspaceKey } from '../../clients/workspace-scope.ts'
import { isRecord, listOf } from '../../models/core/json.ts'
import { isIconName } from '../../models/slide/icons.ts'
import type { StickerPayload } from '../../models/slide/stickers.ts'

const KEY = 'radarez:sticker-recent:v1'
const KEPT = 12

export function stickerKey(item: StickerPayload): string {
  return item.kind === 'icon' ? `icon:${item.name}` : `image:${item.url}`
}

function isUsable(item: unknown): item is StickerPayload {
  if (!isRecord(item)) return false
  return item.kind === 'icon' ? isIconName(item.name) : item.kind === 'image' && typeof item.url === 'string'
}

/** The stickers that the brand used last, the newest first. */
export function readRecentStickers(): StickerPayload[] {
  try {
    return listOf(JSON.parse(localStorage.getItem(workspaceKey(KEY)) ?? '[]'))
      .filter(isUsable)
      .slice(0, KEPT)
  } catch {
    return []
  }
}

export function rememberSticker(item: StickerPayload): void {
  const others = readRecentStickers().filter((other) => stickerKey(other) !== stickerKey(item))
  try {
    localStorage.setItem(workspaceKey(KEY), JSON.stringify([item, ...others].slice(0, KEPT)))
  } catch {
    // Then they are found among all others.
  }
}
