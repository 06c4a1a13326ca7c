import { isRecord, type JsonRecord } from '../models/core/json.ts'
import type { Draft } from '../models/drafts/draft-types.ts'
import type { ScopedStorage } from './workspace-scope.ts'

/** A draft as it is sent to be saved. */
export interface DraftPayload extends JsonRecord {
  id?: string | null
  /** Tells apart drafts that were never saved: random, since it must outlive the page. */
  localKey?: string
  /** Kept while it was on its way to a service that answered until then. */
  sent?: boolean
  slides?: unknown
}

export interface UnsavedDraft {
  key: string
  payload: DraftPayload
  at: number
}

const KEY = 'radarez:unsaved-drafts:v1'
const MAX_ENTRIES = 20
/** The clocks of a phone and its computer may differ a little. */
const CLOCK_TOLERANCE_MS = 5000

type MaybeStorage = ScopedStorage | null | undefined

/** Edits that the service could not take yet, newest first. They survive a restart of the page. */
export function unsavedDrafts(storage: MaybeStorage): UnsavedDraft[] {
  try {
    const list: unknown = JSON.parse(storage?.getItem(KEY) ?? '[]')
    if (!Array.isArray(list)) return []
    return list.filter((entry) => isRecord(entry) && isRecord(entry.payload) && typeof entry.key === 'string')
  } catch {
    return []
  }
}

/** False when there is nothing to keep or the browser refuses to keep it. */
export function stashUnsavedDraft(storage: MaybeStorage, payload: DraftPayload, at = Date.now()): boolean {
  if (!Array.isArray(payload.slides) || payload.slides.length === 0) return false
  const key = payload.id ? draftKey(payload.id) : `local:${payload.localKey ?? ''}`
  const others = unsavedDrafts(storage).filter((entry) => entry.key !== key)
  return write(storage, [{ key, payload, at }, ...others].slice(0, MAX_ENTRIES))
}

/** The edits kept for a draft, unless `stored`, the service's copy, was worked on since. */
export function unsavedFor(
  storage: MaybeStorage,
  draftId: string | null | undefined,
  stored?: Pick<Draft, 'updatedAt'>,
): DraftPayload | null {
  if (!draftId) return null
  const kept = unsavedDrafts(storage).find(({ key }) => key === draftKey(draftId))
  return kept && !isOutdated(kept.at, stored) ? kept.payload : null
}

/** Whether a draft was saved elsewhere after edits of it were kept here. */
export function isOutdated(keptAt: number, stored: Pick<Draft, 'updatedAt'> | undefined): boolean {
  return stored !== undefined && Date.parse(stored.updatedAt) > keptAt + CLOCK_TOLERANCE_MS
}

/** With a time, edits that were kept after it stay. */
export function dropUnsaved(
  storage: MaybeStorage,
  draftId: string | null | undefined,
  keptUntil = Number.POSITIVE_INFINITY,
): void {
  if (!draftId) return
  remove(storage, ({ key, at }) => key === draftKey(draftId) && at <= keptUntil)
}

/** Saves what was kept, oldest first, and answers with the drafts that the service took. */
export async function retryUnsavedDrafts(
  storage: MaybeStorage,
  persist: (payload: DraftPayload, keptAt: number) => Promise<Draft>,
): Promise<Draft[]> {
  const saved: Draft[] = []
  for (const entry of unsavedDrafts(storage).reverse()) {
    const isEntry = ({ key, at }: UnsavedDraft) => key === entry.key && at === entry.at
    // Saved or kept again meanwhile: an older copy must not overwrite newer work.
    if (!unsavedDrafts(storage).some(isEntry)) continue
    try {
      saved.push(await persist(entry.payload, entry.at))
      remove(storage, isEntry)
    } catch {
      // Stays for the next pass.
    }
  }
  return saved
}

function draftKey(id: string): string {
  return `draft:${id}`
}

function remove(storage: MaybeStorage, isGone: (entry: UnsavedDraft) => boolean): void {
  const entries = unsavedDrafts(storage)
  const left = entries.filter((entry) => !isGone(entry))
  if (left.length < entries.length) write(storage, left)
}

function write(storage: MaybeStorage, entries: UnsavedDraft[]): boolean {
  if (!storage) return false
  try {
    storage.setItem(KEY, JSON.stringify(entries))
    return true
  } catch {
    return false
  }
}
