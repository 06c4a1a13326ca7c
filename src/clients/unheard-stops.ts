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

export function unheardStops(): UnheardStop[] {
  try {
    return recordsOf(JSON.parse(localStorage.getItem(KEY) ?? '[]')) as UnheardStop[]
  } catch {
    return []
  }
}

export function keepStop(stop: UnheardStop): void {
  write([...without(stop.jobId), stop])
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
