import type { JsonRecord } from '../models/core/json.ts'
import type { DraftCard } from '../models/drafts/draft-card.ts'
import { applyStateChange, type StateChange } from '../models/workspace/state-change.ts'
import { type ActiveWorkspace, workspaceFetch } from './workspace-scope.ts'

/**
 * What the service tells of the active brand: what every page shows, and the parts that a page has asked for. Whole
 * slideshows and captured posts are read one by one when they are opened.
 */
export interface BrandState extends BrandParts, JsonRecord {
  workspace: ActiveWorkspace
  workspaces: ActiveWorkspace[]
  settings: JsonRecord
  /** Research jobs, newest first. */
  jobs: JsonRecord[]
  bridge: { connected?: boolean; updateRequired?: boolean }
  /** Those edited last; every one, with those in the trash, once `allDrafts` was asked for. */
  drafts: DraftCard[]
  /** What became of the library when it was last damaged or put back; null when it never was. */
  repair: LibraryRepair | null
  deployment?: { mode?: string }
}

/** Whether the service only shows a copy of the library: nothing can be saved there. */
export function isSnapshot(state: BrandState | null): boolean {
  return state?.deployment?.mode === 'snapshot'
}

export type LostThing = 'drafts' | 'publications' | 'pictures' | 'settings' | 'automations' | 'other'

/** A damage, a library that may be a copy, or both at once; or a new one where only the pictures were left. */
export interface LibraryRepair {
  id: string
  damage?: {
    /** The name of the damaged file, beside the library. */
    kept: string
    /** How many of each could not be read any more. */
    lost: Partial<Record<LostThing, number>>
    /** So much of the file is gone that nobody knows what else was lost. */
    isCut?: true
  }
  /** Its plans wait for their owner. */
  isOlderCopy?: true
  /** The file of the new one, in whose place a backup belongs. */
  begunAt?: string
}

/** Missing until a page asks for them with `useBrandPart`; from then on they stay up to date. */
export interface BrandParts {
  allDrafts?: boolean
  /** The brand's own pictures. */
  vault?: JsonRecord[]
  /** Creators of captured posts. */
  accounts?: JsonRecord[]
  /** Cards of captured posts. */
  posts?: JsonRecord[]
  /** Groups of captured posts, without the posts. */
  formats?: JsonRecord[]
  /** Example creators and posts for a brand that has none. */
  demo?: { accounts: JsonRecord[]; posts: JsonRecord[] }
}

export type BrandPart = keyof BrandParts

export interface StateReadOptions {
  signal?: AbortSignal
  parts?: Iterable<BrandPart>
}

export type StateReader = (options?: StateReadOptions) => Promise<{ state: BrandState; changed: boolean }>

const RELOAD_NEEDED = 'Die Marke muss neu geladen werden.'

/**
 * Reads the brand's state. After the first time only changes travel, an unchanged state keeps its identity, and of
 * overlapping reads the newest answer stands.
 */
export function createStateReader(fetchImpl: typeof workspaceFetch = workspaceFetch): StateReader {
  let current: { state: BrandState; tag: string } | undefined
  let issued = 0
  let accepted = 0

  return async ({ signal, parts = [] } = {}) => {
    const known = current
    issued += 1
    const number = issued
    const query = new URLSearchParams({ parts: [...parts].sort().join(), ...(known && { since: known.tag }) })
    const response = await fetchImpl(`/api/state?${query}`, { signal })
    const answer = (await response.json()) as StateChange & JsonRecord
    throwIfAborted(signal)
    if (!response.ok) throw new Error(errorText(answer) || 'Die Marke konnte nicht geladen werden.')
    if (number < accepted) return { state: current!.state, changed: false }
    const last = current?.state
    const base = answer.since === null ? {} : known?.state
    if (!base) throw new Error(RELOAD_NEEDED)
    accepted = number
    const state = applyStateChange(base, answer) as BrandState
    current = { state, tag: answer.tag }
    return { state, changed: state !== last }
  }
}

/** The state lists captured posts as small cards; this loads one whole, with slides and analysis. */
export async function readPost(
  id: unknown,
  { signal }: { signal?: AbortSignal } = {},
  fetchImpl: typeof workspaceFetch = workspaceFetch,
): Promise<JsonRecord> {
  const postId = String(id ?? '')
  if (!/^[\w-]{1,80}$/.test(postId)) throw new Error('Ungültige Vorlage.')
  const response = await fetchImpl(`/api/posts/${encodeURIComponent(postId)}`, { signal })
  const answer = (await response.json()) as JsonRecord
  if (!response.ok) throw new Error(errorText(answer) || 'Die Vorlage konnte nicht geladen werden.')
  return answer
}

function errorText(answer: JsonRecord | null): string {
  return typeof answer?.error === 'string' ? answer.error : ''
}

function throwIfAborted(signal: AbortSignal | undefined): void {
  if (signal?.aborted) throw signal.reason ?? new Error(RELOAD_NEEDED)
}
