import { useEffect, useState, useSyncExternalStore } from 'react'
import { askOnce } from '../../../clients/ask-once.ts'
import { type FollowedWork, followWork } from '../../../clients/follow-work.ts'
import { apiRequest } from '../../../clients/json-request.ts'
import { activeWorkspaceId, lastingFetch } from '../../../clients/workspace-scope.ts'
import type { Recovery } from '../../../models/ai/recovery.ts'
import { messageOf } from '../../../models/core/app-error.ts'
import type { EditorContext } from '../../../models/editor/slide-operations.ts'
import type { StickerPayload } from '../../../models/slide/stickers.ts'

export interface StickerAsset {
  id: string
  url: string
  name?: string
  width?: number
  height?: number
}

export interface StickerJob {
  id: string
  status: 'pending' | 'running' | 'completed' | 'failed' | 'cancelled'
  prompt?: string
  asset?: StickerAsset | null
  error?: string | null
  errorDetail?: string
  recovery?: Recovery | null
  /** A slideshow is being made first. */
  waitsForCreation?: boolean
}

interface StickersAnswer {
  job?: StickerJob | null
  assets?: StickerAsset[]
}

/** Gets null when there is none. */
export type TakeSticker = (asset: StickerAsset | null) => void

const POLL_MS = 2500
const FAILURE = 'Sticker konnte nicht geladen werden.'

export function stickerOf({ url, width = 0, height = 0, name = '' }: StickerAsset): StickerPayload {
  return { kind: 'image', url, width, height, name }
}

interface StickerState {
  job: StickerJob | null
  /** A start or stop is on its way. */
  isBusy: boolean
  /** Why the last start or stop was refused. */
  refusal: string
  /** Why the stickers can't be read at the moment. */
  lost: string
  /** The brand's own stickers, the newest first. */
  assets: readonly StickerAsset[]
}

/**
 * The stickers of a brand, as a slideshow sees them. One in the making is followed while its panel, its slideshow or
 * the brand itself is closed.
 */
function createStickerWork(workspaceId: string, draftId: string | null) {
  const listeners = new Set<() => void>()
  let state: StickerState = { job: null, isBusy: false, refusal: '', lost: '', assets: [] }
  /** Takes the sticker that was started last; after a reload, none goes on a slide by itself. */
  let place: TakeSticker | null = null
  let followed: FollowedWork | null = null
  /** What was started or stopped here, until it is over; else the last of the slideshow counts, in any window. */
  let askedId = ''

  function update(patch: Partial<StickerState>): void {
    state = { ...state, ...patch }
    for (const listener of [...listeners]) listener()
  }

  const road = { failure: FAILURE, workspaceId, fetchImpl: lastingFetch }

  function follow(): void {
    const job = askedId ? `?jobId=${encodeURIComponent(askedId)}` : ''
    const last = draftId ? `?draftId=${encodeURIComponent(draftId)}` : ''
    followed?.end()
    followed = followWork({
      read: (signal) => apiRequest<StickersAnswer>(`stickers${job || last}`, undefined, { ...road, signal }),
      take({ job = null, assets = [] }) {
        update({ job, assets, lost: '' })
        if (isWorking(job)) return 'again'
        askedId = ''
        const placeIt = place
        place = null
        // A stop that was refused no longer matters.
        if (placeIt) update({ refusal: '' })
        placeIt?.(job?.status === 'completed' && job.asset?.url ? job.asset : null)
        return 'over'
      },
      lost: (failure) => update({ lost: messageOf(failure) || FAILURE }),
      everyMs: POLL_MS,
      wakes: ['sticker-job'],
    })
  }

  async function send(body: object): Promise<boolean> {
    if (state.isBusy) return false
    update({ isBusy: true, refusal: '' })
    try {
      const { job = null } = await askOnce<StickersAnswer>('stickers', body, road)
      update({ job })
      askedId = job?.id ?? ''
      return true
    } catch (failure) {
      update({ refusal: messageOf(failure) || FAILURE })
      return false
    } finally {
      update({ isBusy: false })
      follow()
    }
  }

  return {
    getState: () => state,
    subscribe(listener: () => void) {
      listeners.add(listener)
      return () => listeners.delete(listener)
    },
    follow,
    addAsset: (asset: StickerAsset) =>
      update({ assets: [asset, ...state.assets.filter(({ id }) => id !== asset.id)] }),
    async start(prompt: string, onDone: TakeSticker) {
      if (await send({ prompt: prompt.trim(), draftId })) place = onDone
      else onDone(null)
    },
    async stop() {
      const { job } = state
      const wanted = place
      // Whatever still arrives stays off the slide.
      place = null
      if (job && !(await send({ action: 'cancel', jobId: job.id }))) place = wanted
      else wanted?.(null)
    },
  }
}

function isWorking(job: StickerJob | null): boolean {
  return job?.status === 'pending' || job?.status === 'running'
}

const works = new Map<string, ReturnType<typeof createStickerWork>>()

function stickerWork(brand: string, { draftId, key }: EditorContext): ReturnType<typeof createStickerWork> {
  const name = `${brand} ${draftId ?? key}`
  const work = works.get(name) ?? createStickerWork(brand, draftId)
  works.set(name, work)
  return work
}

export interface StickerJobControl extends Pick<StickerState, 'job' | 'isBusy' | 'refusal' | 'assets'> {
  isWorking: boolean
  error: string
  addAsset(asset: StickerAsset): void
  start(prompt: string): Promise<void>
  stop(): Promise<void>
}

/**
 * Stickers that AI makes from words for a slideshow, and the brand's own. `prepare` answers who takes the one that is
 * started now.
 */
export function useStickerJob(editor: EditorContext, prepare: () => TakeSticker): StickerJobControl {
  const [work] = useState(() => stickerWork(activeWorkspaceId(), editor))
  const state = useSyncExternalStore(work.subscribe, work.getState)
  useEffect(() => work.follow(), [work])
  return {
    ...state,
    isWorking: isWorking(state.job),
    error: state.refusal || state.lost,
    addAsset: work.addAsset,
    start: (prompt) => work.start(prompt, prepare()),
    stop: work.stop,
  }
}
