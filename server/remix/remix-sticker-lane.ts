import { isImageLimitError } from '../../src/models/ai/image-limit.ts'
import { AppError, messageOf } from '../../src/models/core/app-error.ts'
import { clipText } from '../../src/models/core/clip-text.ts'
import { isRecord, type JsonRecord, recordOf } from '../../src/models/core/json.ts'
import type {
  DoneSticker,
  StickerItem,
  StickerPlan,
  StickerRecord,
  StickerResult,
} from '../../src/models/remix/sticker-plan.ts'
import { normalizeStickerPlan, stickerProgress } from './remix-stickers.ts'
import type { MakeSticker, StickerContext } from './sticker-maker.ts'

/** What the one who runs a sticker knows about its creation. */
export interface LaneContext extends Omit<StickerContext, 'imageStyle'> {
  /** Prepared slides, by whose look the sticker goes. */
  slides: readonly { sourceIndex?: number | null; design?: object | null }[]
  /** Whether this run may still write to the creation. */
  canWrite(): boolean
  /** Adds an event to the creation and stores the fields. Also told of what was drawn when that had ended. */
  write(text: string, fields: { remixStickers: StickerRecord }): void
}

/** The stickers of one own version. The early start and the image step take from it, and none is made twice. */
export interface StickerLane {
  readonly plan: StickerPlan | null
  /** What became of each sticker. */
  readonly state: { readonly items: Readonly<Record<string, StickerResult>> }
  record(): StickerRecord
  /** The next sticker that needs the image provider. An early start gets none once it was closed. */
  claim(options?: { prefetch?: boolean }): StickerItem | undefined
  /** The plain shapes, handed out once. */
  takeLocal(): StickerItem[]
  /** Leaves the stickers that wait to the image step. */
  closePrefetch(): void
  /** For another try of its creation: what has failed, or was given up when the last one ended, is made after all. */
  reopen(): void
  /** Makes one sticker. A failed one is noted and left out; this never rejects. */
  run(item: StickerItem, context: LaneContext): Promise<void>
  /** Waits for everything that was started, also meanwhile. */
  drain(): Promise<void>
  readonly remaining: number
  readonly inflight: number
}

interface StickerLaneOptions {
  plan: unknown
  /** What the creation has of an earlier run. */
  saved?: unknown
  makeSticker: MakeSticker
  /** Of the creation: its pictures and stickers together keep to its limit. Whoever is refused may ask again. */
  inTurn<Made>(order: {
    signal?: AbortSignal
    request(): Promise<Made>
    canRetry(error: unknown): boolean
  }): Promise<Made>
}

/** Nothing was drawn: the account takes few pictures a minute. */
function isTooSoon(error: unknown): boolean {
  const limit = isImageLimitError(error)
  return limit.limited && limit.kind === 'rate'
}

export function createStickerLane({
  plan: stored,
  saved,
  makeSticker,
  inTurn,
}: StickerLaneOptions): StickerLane {
  const plan = normalizeStickerPlan(stored)
  const planned = plan?.items ?? []
  let items: Record<string, StickerResult> = {}
  let waiting: StickerItem[] = []
  let shapes: StickerItem[] = []
  /** By the key of the sticker. */
  const running = new Map<string, Promise<void>>()
  let isPrefetchOpen = true
  /** Once the allowance is used up, the others would wait for the same refusal. */
  let usedUp: { error: unknown } | null = null

  function open(results: unknown): void {
    items = finishedOf(results, planned)
    const missing = planned.filter(({ key }) => !items[key] && !running.has(key))
    waiting = missing.filter(({ local }) => !local)
    shapes = missing.filter(({ local }) => local)
    usedUp = null
  }
  open(saved)

  const record = (): StickerRecord => ({ ...stickerProgress(items, plan), items: { ...items } })

  async function make(item: StickerItem, context: LaneContext): Promise<StickerResult> {
    const { job, workspaceId, slides, signal, canWrite } = context
    const slide = slides.find(({ sourceIndex = null }) => sourceIndex === item.sourceIndex)
    const { imageStyle } = recordOf(slide?.design)
    const style = isRecord(imageStyle) ? (imageStyle as JsonRecord) : null
    const request = () => makeSticker(item, { job, workspaceId, signal, imageStyle: style })
    const order = async () => {
      // It may have waited long for its turn.
      if (!canWrite()) throw new AppError('Der Sticker-Auftrag wurde abgebrochen.')
      if (usedUp) throw usedUp.error
      try {
        return await request()
      } catch (error) {
        const limit = isImageLimitError(error)
        if (limit.limited && limit.kind === 'plan') usedUp ??= { error }
        throw error
      }
    }
    const canRetry = (error: unknown) => isTooSoon(error) && canWrite()
    const sticker = await (item.local ? request() : inTurn({ signal, request: order, canRetry }))
    if (!sticker.assetURL) throw new AppError('Der Sticker wurde nicht gespeichert.')
    return { status: 'done', ...sticker, ...(item.wished && { wish: item.description }) }
  }

  async function run(item: StickerItem, context: LaneContext): Promise<void> {
    const { signal, canWrite, write } = context
    if (signal?.aborted || !canWrite()) return
    const result = await make(item, context).catch(
      (error): StickerResult => ({ status: 'failed', error: clipText(messageOf(error), 200) }),
    )
    if (signal?.aborted || (result.status === 'failed' && !canWrite())) return
    items[item.key] = result
    const remixStickers = record()
    const total = planned.length
    if (result.status === 'done') {
      write(`Sticker ${remixStickers.done} von ${total} ist gespeichert.`, { remixStickers })
    } else {
      const position = planned.indexOf(item) + 1
      const reason = clipText(result.error, 160)
      write(`Sticker ${position} von ${total} wurde übersprungen: ${reason}`, { remixStickers })
    }
  }

  return {
    plan,
    state: {
      get items() {
        return items
      },
    },
    record,
    claim: ({ prefetch = false } = {}) => (prefetch && !isPrefetchOpen ? undefined : waiting.shift()),
    takeLocal() {
      const taken = shapes
      shapes = []
      return taken
    },
    closePrefetch() {
      isPrefetchOpen = false
    },
    reopen: () => open({ items }),
    run(item, context) {
      const work = run(item, context)
        // Its event could not be written: the creation has more to say about that than a sticker.
        .catch((error) => console.error('Sticker not recorded:', messageOf(error)))
        .finally(() => running.delete(item.key))
      running.set(item.key, work)
      return work
    },
    async drain() {
      while (running.size > 0) await Promise.all(running.values())
    },
    get remaining() {
      return waiting.length
    },
    get inflight() {
      return running.size
    },
  }
}

/** Failed ones get another chance. Wished ones are named by their places, and their slides may have moved since. */
function finishedOf(saved: unknown, planned: readonly StickerItem[]): Record<string, StickerResult> {
  const entries = Object.entries(recordOf(recordOf(saved).items))
  // Written by this module.
  const done = entries.filter(([, result]) => recordOf(result).status === 'done') as [string, DoneSticker][]
  const wished = planned.flatMap(({ key, description, wished }) => {
    const made = wished && done.find(([, { wish }]) => wish === description)
    return made ? [[key, made[1]] as const] : []
  })
  return Object.fromEntries([...done.filter(([, { wish }]) => wish === undefined), ...wished])
}
