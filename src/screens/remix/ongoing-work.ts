import { useSyncExternalStore } from 'react'
import type { failureFields } from '../../models/ai/recovery.ts'

/** What was begun for an own version or its original, and what came of it. */
export interface OngoingWork {
  busy: '' | 'rewrite' | 'variant' | 'explanation'
  /** Slides whose pictures are being made anew. */
  regenerating: ReadonlySet<number>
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

export const useOngoingWork = (jobId: string): OngoingWork =>
  useSyncExternalStore(subscribe, () => workOn(jobId))
