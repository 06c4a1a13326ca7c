/*
 * Maps a status record to what the interface shows and where it files the entry. One deep-frozen
 * table holds label, icon and tone per state; the predicates read just the record's `state`, and
 * `activitySection` combines them into a section name.
 */
import { deepFreeze } from '../core/deep-freeze.ts'
import type { StatusRecord, StatusState } from './status-types.ts'

export interface StatusMeta {
  readonly label: string
  /** Name of a Lucide icon. */
  readonly icon: string
  readonly tone: 'waiting' | 'running' | 'attention' | 'neutral' | 'error' | 'uncertain' | 'success'
}

export const STATUS_META = deepFreeze<Record<StatusState, StatusMeta>>({
  waiting: { label: 'Wartet', icon: 'Clock', tone: 'waiting' },
  running: { label: 'Läuft', icon: 'Loader2', tone: 'running' },
  'needs-you': { label: 'Braucht dich', icon: 'Hand', tone: 'attention' },
  cancelled: { label: 'Von dir gestoppt', icon: 'CircleSlash', tone: 'neutral' },
  failed: { label: 'Fehlgeschlagen', icon: 'CircleX', tone: 'error' },
  uncertain: { label: 'Unklar · bitte prüfen', icon: 'CircleQuestionMark', tone: 'uncertain' },
  succeeded: { label: 'Fertig', icon: 'CircleCheck', tone: 'success' },
})

/**
 * Keeps the order of the keys in `STATUS_META`. The cast is needed because `Object.keys` returns
 * plain `string[]`.
 */
export const STATUS_STATES = Object.freeze(Object.keys(STATUS_META)) as readonly StatusState[]

export function isActiveState(status: StatusRecord | null | undefined): boolean {
  return status?.state === 'running' || status?.state === 'waiting'
}

export function needsAttention(status: StatusRecord | null | undefined): boolean {
  return status?.state === 'needs-you' || status?.state === 'failed' || status?.state === 'uncertain'
}

/**
 * `cancelled` and `succeeded` match neither predicate and land in `recent`. So does a missing
 * record, because `status?.state` is then `undefined`.
 */
export function activitySection(status: StatusRecord | null | undefined): 'running' | 'attention' | 'recent' {
  if (isActiveState(status)) return 'running'
  return needsAttention(status) ? 'attention' : 'recent'
}

/** A search that goes on by itself as soon as it is its turn. */
export const waitsForTurn = ({ reason }: StatusRecord): boolean =>
  ['creation', 'search', 'post'].includes(reason)
