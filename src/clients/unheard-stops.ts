import { type JsonRecord, recordsOf } from '../models/core/json.ts'
import type { LocalJobKind } from './local-jobs.ts'

const KEY = 'radarez:unheard-stops:v1'

/** A stop of any brand that the service has not answered. It outlasts the window, for the work goes on and costs. */
export interface UnheardStop extends JsonRecord {
  kind: LocalJobKind
  workspaceId: string
  jobId: string
  body: JsonRecord
}

/** Each says how long ago it was pressed: its work may have been continued since, on another device. */
export function unheardStops(): UnheardStop[] {
  try {
    const stops = recordsOf(JSON.parse(localStorage.getItem(KEY) ?? '[]')) as UnheardStop[]
    return stops.map((stop) => ({ ...stop, body: { ...stop.body, ageMs: ageOf(stop) } }))
  } catch {
    return []
  }
}

const ageOf = ({ pressedAt }: UnheardStop) => Date.now() - (Number(pressedAt) || Date.now())

export function keepStop(stop: UnheardStop): void {
  // One that is repeated stays as old as it is.
  const pressedAt = Date.now() - (Number(stop.body.ageMs) || 0)
  write([...without(stop.jobId), { ...stop, pressedAt }])
}

/** It was heard, or its work shall go on after all. */
export function dropStop(jobId: string): void {
  const others = without(jobId)
  if (others.length < unheardStops().length) write(others)
}

const without = (jobId: string) => unheardStops().filter((stop) => stop.jobId !== jobId)

function write(stops: UnheardStop[]): void {
  try {
    if (stops.length > 0) localStorage.setItem(KEY, JSON.stringify(stops))
    else localStorage.removeItem(KEY)
  } catch {
    // A browser without a store forgets it; the button can be pressed again.
  }
}
