import { useSyncExternalStore } from 'react'
import { apiRequest } from '../../clients/json-request.ts'
import type { failureFields } from '../../models/ai/recovery.ts'

/** What was begun for an own version or its original, and what came of it. */
export interface OngoingWork {
  busy: '' | 'rewrite' | 'variant' | 'explanation'
  /** Slides whose pictures are being made anew. */
  regenerating: ReadonlySet<number>
  /** The slideshow that gets them. */
  draftId?: string
  /** Its person went on without them: they come among the brand's pictures alone. */
  isLeft?: boolean
  problem: ReturnType<typeof failureFields> | null
  /** By text version: the slides that stay as they are. */
  locks: Readonly<Record<number, ReadonlySet<number>>>
}

const IDLE: OngoingWork = { busy: '', regenerating: new Set(), problem: null, locks: {} }

/** By creation, or by the path of an original's explanation. It outlives the page: whoever looks elsewhere meanwhile comes back to it. */
const works = new Map<string, OngoingWork>()
const listeners = new Set<() => void>()

export function workOn(jobId: string): OngoingWork {
  return works.get(jobId) ?? IDLE
}

export function changeWork(jobId: string, change: Partial<OngoingWork>): void {
  works.set(jobId, { ...workOn(jobId), ...change })
  for (const listener of [...listeners]) listener()
}

function subscribe(listener: () => void): () => void {
  listeners.add(listener)
  return () => listeners.delete(listener)
}

const awaitedFor = (draftId: string | null) =>
  [...works].filter(([, work]) => work.draftId === draftId && work.regenerating.size > 0 && !work.isLeft)

/** Whether a slideshow still gets a picture that was ordered beside its original. */
export const useAwaitedPictures = (draftId: string | null): boolean =>
  useSyncExternalStore(subscribe, () => awaitedFor(draftId).length > 0)

export async function leaveAwaitedPictures(draftId: string | null): Promise<void> {
  for (const [jobId] of awaitedFor(draftId)) {
    await apiRequest('public-adapt', { action: 'leave-pictures', jobId })
    changeWork(jobId, { isLeft: true })
  }
}

export const useOngoingWork = (jobId: string): OngoingWork =>
  useSyncExternalStore(subscribe, () => workOn(jobId))
