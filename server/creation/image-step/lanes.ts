import type { CreationJob } from '../../../src/models/creation/creation-job.ts'
import type { NativeImage } from '../../../src/models/creation/native-images.ts'
import type { CreationRecords } from '../creation-records.ts'
import type { ImageLimiter, ImagePool } from '../creation-services.ts'
import type { StickerLane, StickerTools } from '../remix-services.ts'

/** What is being drawn for one creation in this process: by its early start, later by its run. */
export interface Lane {
  limiter: ImageLimiter
  stickers: StickerLane | null
  /** Ends everything that was started early. */
  controller: AbortController
  hasBegun: boolean
  /** False once no further picture is worth asking for. */
  mayAsk: boolean
  /** By the place of the slide. Fails for what was declined. */
  earlyImages: Map<number, Promise<NativeImage | null>>
}

export interface Lanes {
  find(jobId: string): Lane | undefined
  open(jobId: string): Lane
  /** Gives the lane its stickers, once there is a plan. */
  withStickers(job: CreationJob, plan: unknown): Lane
  drop(jobId: string): void
}

export function createLanes(pool: ImagePool, stickers: StickerTools, records: CreationRecords): Lanes {
  const lanes = new Map<string, Lane>()

  function noteDrawing(jobId: string, isDrawing: boolean): void {
    if ((records.find(jobId)?.isDrawing ?? false) !== isDrawing) records.note(jobId, { isDrawing })
  }

  /** Whatever is paid for takes a place here, so the creation can tell after a crash that something was on its way. */
  function createLimiter(jobId: string): ImageLimiter {
    const limiter = pool.createLimiter(pool.concurrency)
    return {
      throttle: limiter.throttle,
      pause: limiter.pause,
      get limit() {
        return limiter.limit
      },
      get active() {
        return limiter.active
      },
      async acquire(signal) {
        const release = await limiter.acquire(signal)
        try {
          noteDrawing(jobId, true)
        } catch (error) {
          release()
          throw error
        }
        return () => {
          release()
          if (limiter.active > 0) return
          try {
            noteDrawing(jobId, false)
          } catch {
            // No picture is lost for want of a note.
          }
        }
      },
    }
  }

  function open(jobId: string): Lane {
    const known = lanes.get(jobId)
    if (known) return known
    const lane: Lane = {
      limiter: createLimiter(jobId),
      stickers: null,
      controller: new AbortController(),
      hasBegun: false,
      mayAsk: true,
      earlyImages: new Map(),
    }
    lanes.set(jobId, lane)
    return lane
  }

  return {
    find: (jobId) => lanes.get(jobId),
    open,
    withStickers(job, plan) {
      const lane = open(job.id)
      if (!lane.stickers && plan) {
        const { limiter } = lane
        const { makeSticker, createStickerLane } = stickers
        const made = createStickerLane({
          plan,
          saved: job.remixStickers,
          makeSticker,
          inTurn: (order) => pool.request({ ...order, limiter }),
        })
        if (made.plan) lane.stickers = made
      }
      return lane
    },
    drop(jobId) {
      lanes.get(jobId)?.controller.abort()
      lanes.delete(jobId)
    },
  }
}
