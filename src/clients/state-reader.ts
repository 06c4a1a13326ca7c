import type { JsonRecord } from '../models/core/json.ts'
import type { Draft } from '../models/drafts/draft-types.ts'
import { type ActiveWorkspace, workspaceFetch } from './workspace-scope.ts'

/** What the service tells of the active brand in one reply. */
export interface BrandState extends JsonRecord {
  workspace: ActiveWorkspace
  workspaces: ActiveWorkspace[]
  settings: JsonRecord
  drafts: Draft[]
  jobs: JsonRecord[]
  accounts: JsonRecord[]
  /** Cards of captured posts; empty in a light read. */
  posts: JsonRecord[]
  vault: JsonRecord[]
  bridge: { connected?: boolean; updateRequired?: boolean }
}

export interface StateReadOptions {
  signal?: AbortSignal
  /** Only `false` leaves the post library out. */
  includePosts?: boolean
}

export type StateReader = (options?: StateReadOptions) => Promise<{ state: BrandState; changed: boolean }>

const RELOAD_NEEDED = 'Die Marke muss neu geladen werden.'

/**
 * Reads the brand's state. An unchanged state costs no parsing and keeps its identity,
 * and of overlapping reads the newest answer stands.
 */
export function createStateReader(fetchImpl: typeof workspaceFetch = workspaceFetch): StateReader {
  const copies: Record<'full' | 'light', { state: BrandState; etag: string | null } | undefined> = {
    full: undefined,
    light: undefined,
  }
  let current: BrandState | undefined
  let issued = 0
  let accepted = 0

  return async ({ signal, includePosts } = {}) => {
    const mode = includePosts === false ? 'light' : 'full'
    const known = copies[mode]
    issued += 1
    const number = issued
    const response = await fetchImpl(mode === 'light' ? '/api/state?includePosts=0' : '/api/state', {
      signal,
      headers: known?.etag ? { 'If-None-Match': known.etag } : {},
    })
    throwIfAborted(signal)

    if (response.status === 304) {
      if (!known) throw new Error(RELOAD_NEEDED)
      if (number < accepted) return { state: current!, changed: false }
      const changed = known.state !== current
      accepted = number
      current = known.state
      return { state: current, changed }
    }

    const answer = (await response.json()) as BrandState
    throwIfAborted(signal)
    if (!response.ok) throw new Error(errorText(answer) || 'Die Marke konnte nicht geladen werden.')
    if (number < accepted) return { state: current!, changed: false }
    accepted = number
    current = answer
    copies[mode] = { state: answer, etag: response.headers.get('ETag') }
    return { state: answer, changed: true }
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
