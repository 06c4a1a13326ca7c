import { getCurrentLocale } from '../locales/translate.ts'
import { AppError } from '../models/core/app-error.ts'
import { isRecord, type JsonRecord, recordOf } from '../models/core/json.ts'
import { randomUuid } from '../models/core/random-uuid.ts'
import { UNREACHABLE } from '../models/core/unreachable.ts'
import { LEGACY_WORKSPACE_ID, WORKSPACE_HEADER, type Workspace } from '../models/workspace/workspaces.ts'

/** The brand as the service publishes it; before the brands are loaded, no more than the id. */
export type ActiveWorkspace = Partial<Workspace> & Pick<Workspace, 'id' | 'name'>

export interface WorkspaceChange {
  previousId: string
  workspaceId: string
}

export const WORKSPACE_CHANGED = 'dividaro:workspace-changed'

const SERVICE_ORIGIN = 'http://127.0.0.1:4318'
const VIEW_KEY = 'dividaro:workspace-view'

let active: ActiveWorkspace = { id: LEGACY_WORKSPACE_ID, name: '' }
const inFlight = new Set<{ workspaceId: string; handle: AbortController }>()

export function activeWorkspaceId(): string {
  return active.id || LEGACY_WORKSPACE_ID
}

export function getActiveWorkspace(): ActiveWorkspace {
  return active
}

/** A change of brand ends the requests of the brand that is left, then tells the page. */
export function setActiveWorkspace(workspace?: ActiveWorkspace | null): void {
  const previousId = activeWorkspaceId()
  active = workspace ?? { id: LEGACY_WORKSPACE_ID, name: '' }
  const workspaceId = activeWorkspaceId()
  if (workspaceId === previousId) return
  for (const request of [...inFlight]) {
    if (request.workspaceId === previousId) request.handle.abort()
  }
  if (typeof window === 'undefined') return
  const detail: WorkspaceChange = { previousId, workspaceId }
  window.dispatchEvent(new CustomEvent(WORKSPACE_CHANGED, { detail }))
}

export function workspaceKey(key: string, id: string = activeWorkspaceId()): string {
  return id === LEGACY_WORKSPACE_ID ? key : `${key}:workspace:${id}`
}

export type ScopedStorage = Pick<Storage, 'getItem' | 'setItem' | 'removeItem'>

/** Bound to the brand at the time of the call, so that late writes never land with another brand. */
export function scopedStorage(storage: ScopedStorage, id: string = activeWorkspaceId()): ScopedStorage {
  return {
    getItem: (key) => storage.getItem(workspaceKey(key, id)),
    setItem: (key, value) => storage.setItem(workspaceKey(key, id), value),
    removeItem: (key) => storage.removeItem(workspaceKey(key, id)),
  }
}

/** The one road to the local service: names the brand and the language, and ends with the brand. */
export function workspaceFetch(
  input: string | URL | Request,
  options: RequestInit = {},
  workspaceId: string = activeWorkspaceId(),
): Promise<Response> {
  return reach(input, options, { workspaceId, endsWithBrand: true })
}

/** The same road for what a slideshow waits for: its answer has its place, whatever brand is open by then. */
export const lastingFetch: typeof workspaceFetch = (input, options = {}, workspaceId = activeWorkspaceId()) =>
  reach(input, options, { workspaceId, endsWithBrand: false })

export interface BrandRoad {
  workspaceId: string
  fetchImpl: typeof workspaceFetch
}

/** For work of several requests: each reaches the brand that is open now, whatever is opened meanwhile. */
export const roadToBrand = (): BrandRoad => ({ workspaceId: activeWorkspaceId(), fetchImpl: lastingFetch })

async function reach(
  input: string | URL | Request,
  options: RequestInit,
  { workspaceId, endsWithBrand }: { workspaceId: string; endsWithBrand: boolean },
): Promise<Response> {
  const origin = typeof location === 'undefined' ? SERVICE_ORIGIN : location.origin
  const address = new URL(input instanceof Request ? input.url : input, origin)
  if (address.origin !== origin || !address.pathname.startsWith('/api/')) return fetch(input, options)

  const headers = new Headers(options.headers)
  const brand = headers.get(WORKSPACE_HEADER) || workspaceId
  headers.set(WORKSPACE_HEADER, brand)
  headers.set('X-Radarez-Locale', getCurrentLocale())

  const request = { workspaceId: brand, handle: new AbortController() }
  const ownSignal = request.handle.signal
  // The caller's handle also covers reading the body, after the request has left the registry.
  const signal = options.signal ? AbortSignal.any([options.signal, ownSignal]) : ownSignal
  if (endsWithBrand) inFlight.add(request)
  try {
    const target = typeof location === 'undefined' && !(input instanceof Request) ? address : input
    return await fetch(target, { ...options, headers, signal })
  } catch (error) {
    // The browser's own words for it mean nothing to the user; an ended request stays what it is.
    if (error instanceof TypeError) throw new AppError(UNREACHABLE, { cause: error })
    throw error
  } finally {
    inFlight.delete(request)
  }
}

/** Where the user was in a brand; kept for the life of the window. */
export interface WorkspaceView extends JsonRecord {
  page?: string
  keyword?: string
  filters?: JsonRecord
  draftId?: string | null
  brief?: JsonRecord
  storyboard?: LeftStoryboard
}

/** One that was on the screen. Until it is planned, it has no id. */
export interface LeftStoryboard extends JsonRecord {
  id?: string
  kind: string
  brief: JsonRecord
  options: JsonRecord
}

export function readWorkspaceView(id: string = activeWorkspaceId()): WorkspaceView {
  try {
    const view: unknown = JSON.parse(sessionStorage.getItem(workspaceKey(VIEW_KEY, id)) ?? 'null')
    return recordOf(view)
  } catch {
    return {}
  }
}

export function saveWorkspaceView(view: WorkspaceView, id: string = activeWorkspaceId()): void {
  try {
    sessionStorage.setItem(workspaceKey(VIEW_KEY, id), JSON.stringify(view))
  } catch {
    // Losing the view costs the screen position only.
  }
}

/** A random id that a retried action repeats, so that the service knows it again. */
export function requestId(): string {
  return randomUuid()
}

export function isValidRequestId(value: unknown): value is string {
  return (
    typeof value === 'string' &&
    /^[0-9a-f]{8}-[0-9a-f]{4}-[1-5][0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/i.test(value)
  )
}

export const WORKSPACE_UPDATED = 'dividaro:workspace-updated'

/** Hands a saved brand, as the service answered with it, to everyone who shows a copy. */
export function announceWorkspaceUpdate(answer: unknown): void {
  if (!isRecord(answer) || !isRecord(answer.workspace) || !answer.workspace.id) return
  window.dispatchEvent(new CustomEvent(WORKSPACE_UPDATED, { detail: answer.workspace }))
}
