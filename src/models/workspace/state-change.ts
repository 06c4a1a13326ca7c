import type { JsonRecord } from '../core/json.ts'

/** What became of a state since its reader last asked. */
export interface StateChange {
  /** Names the state that it leads to. */
  tag: string
  /** The state that it goes on from; null when it is whole. */
  since: string | null
  fields: JsonRecord
  /** Lists are ordered by id. */
  lists: Record<string, { put: JsonRecord[]; gone: string[] }>
}

/** The state after a change; the same object when nothing in it is another. */
export function applyStateChange(state: JsonRecord, { fields, lists }: StateChange): JsonRecord {
  if (Object.keys(fields).length === 0 && Object.keys(lists).length === 0) return state
  const next = { ...state, ...fields }
  for (const [name, { put, gone }] of Object.entries(lists)) {
    const left = new Map(((state[name] ?? []) as JsonRecord[]).map((record) => [String(record.id), record]))
    for (const id of gone) left.delete(id)
    for (const record of put) left.set(String(record.id), record)
    next[name] = [...left.values()].sort(byId)
  }
  return next
}

function byId(a: JsonRecord, b: JsonRecord): number {
  const [left, right] = [String(a.id), String(b.id)]
  return left < right ? -1 : left > right ? 1 : 0
}
