import { openWindows, THIS_WINDOW } from '../../clients/open-windows.ts'
import type { ScopedStorage } from '../../clients/workspace-scope.ts'
import { textCode } from '../../locales/english-pack.ts'
import { isRecord, type JsonRecord } from '../../models/core/json.ts'
import { draftSignature, type SignedDraft } from '../../models/drafts/draft-signature.ts'
import type { Draft } from '../../models/drafts/draft-types.ts'
import { joinEdits } from '../../models/drafts/join-edits.ts'

/** A draft as it is sent to be saved. */
export interface DraftPayload extends JsonRecord {
  id?: string | null
  /** Tells apart drafts that were never saved: random, since it must outlive the page. */
  localKey?: string
  /** `updatedAt` of the stored draft that was edited, null for a new one; the service refuses to replace any other. */
  basedOn?: string | null
  /** That stored draft, to join these edits with others. */
  base?: Draft | null
  /** Versions that were sent since then and may have arrived, although no answer came. */
  unanswered?: string[]
  slides?: unknown
}

export interface UnsavedDraft {
  key: string
  payload: DraftPayload
  at: number
  /** The window that edited the draft; each of several keeps its own edits. */
  keptBy?: string
}

const KEY = 'radarez:unsaved-drafts:v1'
const MAX_ENTRIES = 20

const listeners = new Set<() => void>()

/** Calls back when this window or another one keeps or drops edits. */
export function subscribeUnsaved(listener: () => void): () => void {
  const follow = ({ key }: StorageEvent) => key?.startsWith(KEY) && listener()
  listeners.add(listener)
  window.addEventListener('storage', follow)
  return () => {
    listeners.delete(listener)
    window.removeEventListener('storage', follow)
  }
}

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

/** Of any brand. Asked with each letter that is typed, so it reads none of them. */
export const hasUnsavedDrafts = (device: Storage | Record<string, string>): boolean =>
  Object.keys(device).some((key) => key.startsWith(KEY) && device[key] !== '[]')

/** False when there is nothing to keep or the browser refuses to keep it. */
export function stashUnsavedDraft(storage: MaybeStorage, payload: DraftPayload, at = Date.now()): boolean {
  if (!Array.isArray(payload.slides) || payload.slides.length === 0) return false
  const key = payload.id ? draftKey(payload.id) : `local:${payload.localKey ?? ''}`
  const others = unsavedDrafts(storage).filter((entry) => entry.key !== key || !isOwn(entry))
  // It may be on its way at this moment, and arrive.
  const unanswered = [...(payload.unanswered ?? []), draftVersion(payload)]
  const keep = (kept: DraftPayload) =>
    write(storage, [{ key, payload: kept, at, keptBy: THIS_WINDOW }, ...others].slice(0, MAX_ENTRIES))
  return keep({ ...payload, unanswered }) || keep({ ...payload, unanswered, base: null })
}

/** An answer for a slideshow that was left: what was typed on a later visit, and waits here as well, stays. */
export function stashAnswer(storage: MaybeStorage, left: DraftPayload, answered: DraftPayload): boolean {
  const kept = unsavedDrafts(storage).find((entry) => entry.payload.id === answered.id && isOwn(entry))
  const joined = kept && joinEdits({ base: left, mine: kept.payload, theirs: answered, mineWins: true })
  return stashUnsavedDraft(storage, joined ?? answered)
}

function isOwn({ keptBy = THIS_WINDOW }: UnsavedDraft): boolean {
  return keptBy === THIS_WINDOW
}

/** What this window kept itself, else the newest. */
function entryToOpen(entries: UnsavedDraft[], draftId: string): UnsavedDraft | undefined {
  const ofDraft = entries.filter(({ key }) => key === draftKey(draftId))
  return ofDraft.find(isOwn) ?? ofDraft[0]
}

/** Under this id, edits that can't go into their draft any more become one of their own: the same one each time. */
export function besideId(payload: DraftPayload): string {
  return `${payload.id}-${draftVersion(payload)}`
}

/** Goes on with edits that another window, or this one before it was loaded anew, has kept. */
export function adoptUnsaved(storage: MaybeStorage, draftId: string): void {
  const entries = unsavedDrafts(storage)
  const adopted = entryToOpen(entries, draftId)
  if (adopted && !isOwn(adopted)) {
    write(
      storage,
      entries.map((entry) => (entry === adopted ? { ...entry, keptBy: THIS_WINDOW } : entry)),
    )
  }
}

/** Edits that can't go into their draft any more wait to become one of their own: no save of that draft drops them. */
export function setAsideUnsaved(storage: MaybeStorage, draftId: string): void {
  const entries = unsavedDrafts(storage)
  const isMeant = (entry: UnsavedDraft) => entry.key === draftKey(draftId) && isOwn(entry)
  if (!entries.some(isMeant)) return
  write(
    storage,
    entries.map((entry) => (isMeant(entry) ? { ...entry, keptBy: '' } : entry)),
  )
}

/** The edits kept for a draft, joined with those in `stored`, the service's copy. */
export function unsavedFor(
  storage: MaybeStorage,
  draftId: string | null | undefined,
  stored?: Draft,
): DraftPayload | null {
  if (!draftId) return null
  const kept = entryToOpen(unsavedDrafts(storage), draftId)?.payload
  return kept && stored ? joinStored(stored, kept) : (kept ?? null)
}

/** Edits together with what was stored since they began; null when both changed the same. */
export function joinStored(stored: Draft, edits: DraftPayload): DraftPayload | null {
  const { basedOn, unanswered = [] } = edits
  if (basedOn === undefined || basedOn === stored.updatedAt) return edits
  const sent = stored.saves?.includes(saveName(edits)) ? edits : edits.base
  const base = unanswered.includes(draftVersion(stored)) ? stored : sent
  const versions = base && { base, mine: edits, theirs: stored }
  // What was typed while its slideshow was translated stays as it is.
  const isTranslated = base?.pendingTranslation && !stored.pendingTranslation
  const joined = versions && (isTranslated ? joinEdits({ ...versions, mineWins: true }) : joinEdits(versions))
  return joined ? { ...joined, basedOn: stored.updatedAt } : null
}

/** Short, and the same for a draft before and after it is saved. */
export function draftVersion(draft: SignedDraft): string {
  const signature = draftSignature(draft)
  return `${signature.length}-${textCode(signature)}`
}

/** The same for the same edits of the same stored draft, however often they are sent. */
export const saveName = (edits: DraftPayload): string =>
  textCode(`${edits.basedOn} ${draftVersion(edits)}`).toString(36)

/** With a time, edits that were kept after it or by another window stay. */
export function dropUnsaved(
  storage: MaybeStorage,
  draftId: string | null | undefined,
  keptUntil?: number,
): void {
  if (!draftId) return
  const isSaved = (entry: UnsavedDraft) => keptUntil === undefined || (entry.at <= keptUntil && isOwn(entry))
  remove(storage, (entry) => entry.key === draftKey(draftId) && isSaved(entry))
}

/**
 * Saves what was kept, oldest first, and answers with the drafts that the service took. Other windows that are still
 * open save their edits themselves, joined with those of others.
 */
export async function retryUnsavedDrafts(
  storage: MaybeStorage,
  persist: (payload: DraftPayload) => Promise<Draft>,
): Promise<Draft[]> {
  const saved: Draft[] = []
  const open = await openWindows()
  for (const entry of unsavedDrafts(storage).reverse()) {
    if (!isOwn(entry) && open.has(entry.keptBy)) continue
    const isEntry = ({ key, at, keptBy }: UnsavedDraft) =>
      key === entry.key && at === entry.at && keptBy === entry.keptBy
    // Saved or kept again meanwhile: an older copy must not overwrite newer work.
    if (!unsavedDrafts(storage).some(isEntry)) continue
    try {
      saved.push(await persist(entry.payload))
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
  } catch {
    return false
  }
  for (const listener of listeners) listener()
  return true
}
