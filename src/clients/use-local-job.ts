import { useEffect, useState, useSyncExternalStore } from 'react'
import type { Draft } from '../models/drafts/draft-types.ts'
import {
  createJobFollower,
  type JobFollower,
  type LocalJobKind,
  type LocalJobState,
  terminal,
} from './local-jobs.ts'

export interface LocalJobTask
  extends LocalJobState,
    Pick<JobFollower, 'start' | 'clear' | 'adopt' | 'cancel' | 'retry'> {
  /** A job is followed and has not ended. */
  active: boolean
  /** A job is remembered, but the service has not answered for it yet. */
  checking: boolean
  /** Whether there is a job by now, for whoever has waited for an answer. */
  isFollowing: () => boolean
}

export function useLocalJob(kind: LocalJobKind, onComplete?: (draft: Draft) => void): LocalJobTask {
  const [follower] = useState(() => createJobFollower(kind))
  const state = useSyncExternalStore(follower.subscribe, follower.getState)
  useEffect(() => follower.setOnComplete(onComplete), [follower, onComplete])
  useEffect(() => follower.open(), [follower])
  return localJobTask(follower, state)
}

/** A follower's actions beside what it knows now, as screens take them. */
export function localJobTask(follower: JobFollower, state: LocalJobState): LocalJobTask {
  const { start, clear, adopt, cancel, retry } = follower
  return {
    ...state,
    start,
    clear,
    adopt,
    cancel,
    retry,
    active: state.job !== null && !terminal(state.job.status),
    checking: state.job !== null && state.result === null,
    isFollowing: () => follower.getState().job !== null,
  }
}
