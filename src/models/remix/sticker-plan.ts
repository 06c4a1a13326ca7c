import type { Decoration, DecorationKind } from '../references/decorations.ts'

export const STICKER_PLAN_VERSION = 1

type Box = Pick<Decoration, 'x' | 'y' | 'w' | 'h'>

/** One sticker to make, however often it is placed. */
export interface StickerItem {
  key: string
  kind: DecorationKind
  description: string
  color: string | null
  /** Drawn on this computer. */
  local: boolean
  /** Position of the template's slide that it stands on; a wished sticker has none. */
  sourceIndex: number | null
  /** Where it stands there. */
  crop: Box
  priority: number
  wished?: true
}

export interface StickerPlacement extends Box {
  /** Position in the new slideshow, from 0. */
  slide: number
  key: string
  rotation: number
  placement: Decoration['placement'] | 'over'
}

export interface StickerPlan {
  version: typeof STICKER_PLAN_VERSION
  /** The most visible first. */
  items: StickerItem[]
  placements: StickerPlacement[]
}

export interface MadeSticker {
  assetURL: string
  assetId: string | null
  width: number
  height: number
  generator: string | null
}

export interface DoneSticker extends MadeSticker {
  status: 'done'
  /** What its person asked for; none for one of the template's. */
  wish?: string
}

export type StickerResult = DoneSticker | { status: 'failed'; error: string }

/** What a creation keeps about its stickers. */
export interface StickerRecord {
  total: number
  done: number
  failed: number
  items: Record<string, StickerResult>
}
