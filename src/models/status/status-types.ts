import type { Recovery } from '../ai/recovery.ts'

export type StatusState =
  'waiting' | 'running' | 'needs-you' | 'cancelled' | 'failed' | 'uncertain' | 'succeeded'

/** What the user sees of a piece of long-running work. Texts are German and translated where they are shown. */
export interface StatusRecord {
  state: StatusState
  label: string
  /** Values for the placeholders of `label` and `detail`. */
  values: Record<string, string | number>
  detail: string
  /** The one action offered to the user. */
  next: string
  reason: string
  step: number | null
  steps: number | null
  count: number | null
  total: number | null
  /** 0 to 1. */
  progress: number | null
  /** The published post that proves success. */
  evidenceUrl: string
  /** A success that is not final yet. */
  outline: boolean
  action: '' | 'reconnect' | 'link'
  /** Of AI work that failed: what helps. */
  recovery?: Recovery
  /** Publications only: channels live and channels not cancelled. */
  summary?: { live: number; total: number } | null
}
