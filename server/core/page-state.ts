import { createHash } from 'node:crypto'
import type { JsonRecord } from '../../src/models/core/json.ts'
import type { StateChange } from '../../src/models/workspace/state-change.ts'

/** A state as a page has read it. */
interface PageState {
  /** The JSON text of each field. */
  fields: ReadonlyMap<string, string>
  lists: Readonly<Record<string, readonly JsonRecord[]>>
}

export interface PageStates {
  /**
   * What changed since the state named `since`; everything when that is no longer known. `build` is asked only for
   * states that nobody has read yet.
   */
  changeTo(
    key: string,
    since: string | null,
    build: () => { fields: JsonRecord; lists: PageState['lists'] },
  ): StateChange
}

/** Remembers what pages have read, so that each of them is told only what became of it. */
export function createPageStates({ limit = 32 } = {}): PageStates {
  const known = new Map<string, PageState>()

  function recall(tag: string): PageState | undefined {
    const state = known.get(tag)
    if (state) remember(tag, state)
    return state
  }

  function remember(tag: string, state: PageState): void {
    known.delete(tag)
    known.set(tag, state)
    for (const oldest of known.keys()) {
      if (known.size <= limit) break
      known.delete(oldest)
    }
  }

  return {
    changeTo(key, since, build) {
      const tag = createHash('sha256').update(key).digest('hex').slice(0, 24)
      const before = since === null ? undefined : recall(since)
      if (before && since === tag) return { tag, since, fields: {}, lists: {} }
      let after = recall(tag)
      if (!after) {
        const { fields, lists } = build()
        const texts = Object.entries(fields).map(([name, value]) => [name, JSON.stringify(value)] as const)
        after = { fields: new Map(texts), lists }
        remember(tag, after)
      }
      return { tag, since: before ? since : null, ...changeBetween(before, after) }
    },
  }
}

function changeBetween(
  before: PageState | undefined,
  after: PageState,
): Pick<StateChange, 'fields' | 'lists'> {
  const fields = [...after.fields].filter(([name, text]) => before?.fields.get(name) !== text)
  const lists = Object.entries(after.lists)
    .map(([name, records]) => [name, listChange(before?.lists[name], records)] as const)
    .filter(([name, { put, gone }]) => !before?.lists[name] || put.length > 0 || gone.length > 0)
  return {
    fields: Object.fromEntries(fields.map(([name, text]) => [name, JSON.parse(text)])),
    lists: Object.fromEntries(lists),
  }
}

function listChange(before: readonly JsonRecord[] = [], after: readonly JsonRecord[]) {
  const left = new Map(before.map((record) => [record.id, record]))
  const put = after.filter((record) => {
    const last = left.get(record.id)
    left.delete(record.id)
    return !last || !isSame(last, record)
  })
  return { put, gone: [...left.keys()].map(String) }
}

/** Records keep their identity until they are written, or another program wrote something. */
function isSame(a: JsonRecord, b: JsonRecord): boolean {
  return a === b || JSON.stringify(a) === JSON.stringify(b)
}
