import { type JsonRecord, recordOf } from '../models/core/json.ts'
import { runsInDesktop } from './desktop-bridge.ts'
import { activeWorkspaceId, WORKSPACE_CHANGED } from './workspace-scope.ts'

/** `hello` opens every connection; `change` names the kinds of documents that were written. */
export type LiveFrame = 'hello' | 'change'
export type LiveListener = (frame: LiveFrame, data: JsonRecord) => void

/** Of the six connections that a browser opens to the service, two are left for everything else. */
const PLACES = 4
const NEXT_LOOK_MS = 60_000
/** The service lets more time pass between two frames. */
const SAME_FRAME_MS = 200
/** `EventSource.OPEN` */
const OPEN = 1

const listeners = new Set<LiveListener>()
let stream: { source: EventSource; workspaceId: string } | null = null
let connected = false
/** Leaves the place of this window to another one. */
let leavePlace: (() => void) | null = null
/** Set while this window does without a connection. */
let nextLook: ReturnType<typeof setTimeout> | undefined
/** The connection for which a place is being looked for. */
let seeker: EventSource | null = null
/** Whoever has a connection tells the windows that have none. */
let windows: BroadcastChannel | undefined
let lastTold = { text: '', at: 0 }
let news: JsonRecord = {}

/** One stream per page serves all listeners and follows the active brand. */
export function subscribeChanges(listener: LiveListener): () => void {
  listeners.add(listener)
  // Without a place, whoever waits for a greeting would be greeted at once, again and again.
  if (!nextLook) ensureStream()
  return () => {
    listeners.delete(listener)
    if (listeners.size === 0) closeStream()
  }
}

/** Calls once when the service greets everyone, as it does when it is back. Answers how to wait no longer. */
export function whenGreeted(goOn: () => void): () => void {
  const end = subscribeChanges((frame) => {
    if (frame !== 'hello') return
    end()
    goOn()
  })
  return end
}

/** While this is false, changes are noticed by polling only. */
export function changesConnected(): boolean {
  return connected
}

/** What the service said last, for whoever begins to listen after its greeting. */
export const lastNews = (): JsonRecord => news

function ensureStream(): void {
  if (typeof EventSource === 'undefined' || listeners.size === 0 || isSetAside()) return
  const workspaceId = activeWorkspaceId()
  if (stream?.workspaceId === workspaceId) return
  closeStream()
  endWait()
  const source = new EventSource(`/api/events?workspaceId=${encodeURIComponent(workspaceId)}`)
  stream = { source, workspaceId }
  const isCurrent = () => stream?.source === source
  for (const frame of ['hello', 'change'] as const) {
    source.addEventListener(frame, (event: MessageEvent<string>) => {
      if (!isCurrent()) return
      connected = true
      take(frame, event.data)
      if (leavePlace) windows?.postMessage([workspaceId, frame, event.data])
      else void findPlace(source)
    })
  }
  source.addEventListener('error', () => {
    if (isCurrent()) connected = false
  })
}

function take(frame: LiveFrame, text: string): void {
  news = parseData(text)
  tellListeners(frame, news)
}

function hearOthers({ data }: MessageEvent<[workspaceId: string, frame: LiveFrame, text: string]>): void {
  const [workspaceId, frame, text] = data
  // The service is back for all brands.
  const isMeant = frame === 'hello' || workspaceId === activeWorkspaceId()
  if (stream || isSetAside() || !isMeant) return
  // Several windows tell it at once.
  const isRepeated = text === lastTold.text && Date.now() - lastTold.at < SAME_FRAME_MS
  lastTold = { text, at: Date.now() }
  if (!isRepeated) take(frame, text)
}

/**
 * A browser opens six connections to the service for all its tabs together. Were each tab to keep one, the seventh
 * would never load, so only those that are looked at do; the others go on polling.
 */
function isSetAside(): boolean {
  return typeof document !== 'undefined' && document.hidden && !runsInDesktop()
}

/** Windows that lie side by side are all looked at. Only some of them may keep a connection, too. */
async function findPlace(source: EventSource): Promise<void> {
  const isOpen = () => stream?.source === source && source.readyState === OPEN
  // Pages on a phone have no locks, and few windows.
  if (seeker === source || !isOpen() || !('locks' in navigator)) return
  seeker = source
  const hasPlace = await takePlace(isOpen)
  if (seeker === source) seeker = null
  if (hasPlace || !isOpen()) return
  closeStream()
  nextLook = setTimeout(() => {
    endWait()
    ensureStream()
  }, NEXT_LOOK_MS)
}

function endWait(): void {
  clearTimeout(nextLook)
  nextLook = undefined
}

async function takePlace(isWanted: () => boolean): Promise<boolean> {
  for (let place = 1; place <= PLACES; place++) {
    const isFree = await new Promise<boolean>((settle) => {
      void navigator.locks.request(`radarez:live:${place}`, { ifAvailable: true }, (lock) => {
        settle(lock !== null)
        if (lock && isWanted()) return new Promise<void>((leave) => (leavePlace = leave))
      })
    })
    if (isFree) return true
  }
  return false
}

function closeStream(): void {
  leavePlace?.()
  leavePlace = null
  stream?.source.close()
  stream = null
  connected = false
}

function tellListeners(frame: LiveFrame, data: JsonRecord): void {
  for (const listener of [...listeners]) {
    try {
      listener(frame, data)
    } catch (error) {
      // One broken view must not keep the others from hearing of the change.
      console.warn('A listener to live changes failed', error)
    }
  }
}

function parseData(text: string): JsonRecord {
  try {
    const data: unknown = JSON.parse(text)
    return recordOf(data)
  } catch {
    return {}
  }
}

function reopenStream(): void {
  closeStream()
  ensureStream()
}

if (typeof window !== 'undefined') {
  if (typeof BroadcastChannel !== 'undefined') windows = new BroadcastChannel('radarez:live')
  windows?.addEventListener('message', hearOthers)
  window.addEventListener(WORKSPACE_CHANGED, reopenStream)
  // The stream may have outlived a gap in which everything else failed, and whoever tries again waits for its greeting.
  window.addEventListener('online', reopenStream)
  window.document?.addEventListener('visibilitychange', () => {
    if (isSetAside()) closeStream()
    else ensureStream()
  })
}
