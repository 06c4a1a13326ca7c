import { isRecord, type JsonRecord, recordOf } from '../models/core/json.ts'
import { textForm } from '../models/core/text.ts'
import { activeWorkspaceId } from './workspace-scope.ts'

// Every change of page is an entry of its own in the window's history; tabs, sections and other state
// within a page replace the current entry. Each entry carries its place among the app's own entries.

export const HISTORY_MARK = 'radarez-page'
const FURTHEST_KEY = 'radarez:history-max'
const AHEAD_KEY = 'radarez:history-ahead'
const STEP_GAP_MS = 500
const CATCHER = 'catchesBack'
/** Tells the address of a post's result from that of the page below it. */
const RESULT = '?result'

export type HistoryDirection = 'back' | 'forward'

interface Entry {
  state: JsonRecord
  hash: string
}

let lastIndex = 0
/** Rises whenever another page is shown. */
let visit = 0
/** What the entry that was taken in last looks like, the one before it, and those that lie ahead of it. */
let shown: Entry = { state: {}, hash: '' }
let before = shown
let ahead: Entry[] = []
/** How far down the window stood when each entry was left, by its place. */
export const leftAt: number[] = []
/** Where a button of the page has asked to go. */
let askedFor = -1
let lastStepAt = Number.NEGATIVE_INFINITY

/** "#settings?section=ai" gives "settings". */
export function routeOf(fragment = ''): string {
  return fragment.replace(/^#/, '').replace(/\?.*$/s, '')
}

function entryState(): JsonRecord {
  return recordOf(history.state)
}

function indexOf(state: JsonRecord): number {
  const index = Number(state.index)
  return Number.isFinite(index) ? index : 0
}

function readFurthest(): number {
  try {
    return Number(sessionStorage.getItem(FURTHEST_KEY)) || 0
  } catch {
    return 0
  }
}

function writeFurthest(index: number): void {
  try {
    sessionStorage.setItem(FURTHEST_KEY, String(index))
  } catch {
    // The entries' own places still tell whether there is a way back.
  }
}

export interface PageChange {
  /** The page that is left. */
  from?: string
  replace?: boolean
  hash?: string
  /** The post whose result lies over the page. */
  post?: string | null
}

/** Takes in the entry on which the window stands, and those ahead of it. */
function takeIn(index: number, later = ahead): void {
  if (routeOf(location.hash) !== routeOf(shown.hash)) visit += 1
  lastIndex = index
  before = shown
  shown = { state: entryState(), hash: location.hash }
  ahead = later
  try {
    sessionStorage.setItem(AHEAD_KEY, JSON.stringify({ at: placeNow(), ahead }))
  } catch {
    // After a reload, what lies ahead isn't known then.
  }
  tellPosition()
}

function placeNow(): string {
  return `${indexOf(entryState())} ${location.href.replace(/#.*/, '')}`
}

/** A reload keeps what lies ahead; an address that was opened anew in this tab has nothing there. */
function recallAhead(): void {
  if (!entryState()[HISTORY_MARK]) {
    writeFurthest(0)
    return
  }
  lastIndex = indexOf(entryState())
  try {
    const known = JSON.parse(sessionStorage.getItem(AHEAD_KEY) ?? '{}')
    if (known.at === placeNow()) ahead = known.ahead
  } catch {
    // Nothing is known of it.
  }
}

/** Notes a change of page; a move to the page already shown adds no entry. */
export function recordPage(
  page: string,
  { from = '', replace = false, post = null, hash = `#${page}${post ? RESULT : ''}` }: PageChange = {},
): 'push' | 'replace' | 'none' {
  if (!page) return 'none'
  const push = !replace && page !== from
  const isOnCatcher = standsOnCatcher()
  const index = indexOf(entryState()) + (push && !isOnCatcher ? 1 : 0)
  const state = {
    [HISTORY_MARK]: true,
    page,
    index,
    ...(post && { post: { id: post, workspaceId: activeWorkspaceId() } }),
    ...(isOnCatcher && !push && { [CATCHER]: true }),
  }
  try {
    if (push && !isOnCatcher) history.pushState(state, '', hash)
    else history.replaceState(state, '', hash)
  } catch {
    return 'none'
  }
  // Pushing drops every entry ahead, so the furthest place may also become a nearer one.
  if (push) {
    writeFurthest(index)
    ahead = []
    leftAt.length = Math.min(leftAt.length, index)
  }
  takeIn(index)
  return push ? 'push' : 'replace'
}

/** Names this look at a page: after going elsewhere and back, or to another brand, it is another one. */
export const currentVisit = (): string => `${activeWorkspaceId()} ${visit}`

/** Whether a page has shown since this window was loaded. Until then, the address says which one is wanted. */
export const hasOpened = (): boolean => shown.state[HISTORY_MARK] === true

/** The place of the entry that was taken in last. */
export function knownPlace(): number {
  return lastIndex
}

/** The post whose result this entry shows. One of another brand would say nothing here. */
export function postOfEntry(brandId = activeWorkspaceId()): string | null {
  const { id, workspaceId } = recordOf(entryState().post)
  return typeof id === 'string' && workspaceId === brandId ? id : null
}

/** Notes of the entry on which the window stands that it shows a creation's comparison, or a slideshow opened out of it. */
export function noteComparison(creationId: string | null): void {
  try {
    history.replaceState({ ...entryState(), comparison: { creationId } }, '')
  } catch {
    return
  }
  takeIn(indexOf(entryState()))
}

/** Undefined for an entry that has to do with no comparison. */
export function comparisonOfEntry(): string | null | undefined {
  const { comparison } = entryState()
  return isRecord(comparison) ? textForm(comparison.creationId) || null : undefined
}

/** Takes in an entry that a plain link or a changed address has made; answers with its place. */
export function syncHistoryEntry(): number {
  const state = entryState()
  if (state[HISTORY_MARK]) {
    const index = indexOf(state)
    const steps = index - lastIndex
    if (steps === -1) ahead = [shown, ...ahead]
    else if (steps !== 0) ahead = ahead.slice(steps > 0 ? steps : ahead.length)
    takeIn(index)
    return index
  }
  const index = lastIndex + 1
  try {
    history.replaceState({ ...state, [HISTORY_MARK]: true, page: routeOf(location.hash), index }, '')
  } catch {
    return lastIndex
  }
  writeFurthest(index)
  ahead = []
  leftAt.length = Math.min(leftAt.length, index)
  takeIn(index)
  return index
}

/** Makes the current entry the one of the page that a brand opens with; after a reload, it shows what it showed. */
export function markStartEntry(page: string): void {
  // The browser would also scroll when only a dialog's entry goes, a moment after it closed: a press then meets something
  // else than its person aimed at. The page itself knows where each entry was left.
  history.scrollRestoration = 'manual'
  recallAhead()
  const state = entryState()
  const post = state.page === page && postOfEntry() ? state.post : null
  const address = post ? location.hash : location.hash.replace(RESULT, '')
  const hash = routeOf(address) === page ? address : `#${page}`
  try {
    history.replaceState({ index: 0, ...state, [HISTORY_MARK]: true, page, post }, '', hash)
  } catch {
    return
  }
  syncHistoryEntry()
}

export interface HistoryPosition {
  index: number
  canBack: boolean
  canForward: boolean
}

let position: HistoryPosition = { index: 0, canBack: false, canForward: false }
const listeners = new Set<() => void>()

/** Where the window stands among the app's own entries; the same object until that changes. */
export function historyPosition(): HistoryPosition {
  const place = indexOf(entryState())
  const index = standsOnCatcher() ? place - 1 : place
  const next = { index, canBack: index > 0, canForward: place < readFurthest() }
  if (next.index !== position.index || next.canForward !== position.canForward) position = next
  return position
}

export function subscribeHistoryPosition(listener: () => void): () => void {
  listeners.add(listener)
  return () => listeners.delete(listener)
}

function tellPosition(): void {
  for (const listener of [...listeners]) listener()
}

/** Puts state within a page into the address without adding an entry; whoever reads the address is told. */
export function replaceHash(fragment: string): void {
  const hash = fragment.startsWith('#') ? fragment : `#${fragment}`
  const oldURL = location.href
  try {
    const state = { index: 0, ...entryState(), [HISTORY_MARK]: true, page: routeOf(hash) }
    history.replaceState(state, '', hash)
  } catch {
    location.hash = hash
    return
  }
  const newURL = location.href
  if (newURL !== oldURL) window.dispatchEvent(new HashChangeEvent('hashchange', { oldURL, newURL }))
}

/** For buttons of the page: they lead back whatever lies over it, unlike the browser's own "Back". */
function leadBack(): void {
  askedFor = indexOf(entryState()) - 1
  history.back()
}

/** Whether a button of the page led here. Asked once, on arrival. */
export function wasAskedFor(place: number): boolean {
  const was = place === askedFor
  askedFor = -1
  return was
}

/**
 * Where no page came before, "Back" would leave the app instead of closing what lies over the page. This entry looks
 * like the page and catches the step. A change of page takes its place.
 */
export function addCatcher(page: string): void {
  // What lies ahead is lost with a new entry, and must be known to be put back.
  if (historyPosition().canBack || standsOnCatcher() || readFurthest() > ahead.length) return
  const later = ahead
  recordPage(page, { hash: location.hash })
  history.replaceState({ ...entryState(), [CATCHER]: true }, '')
  takeIn(1, later)
}

export function standsOnCatcher(): boolean {
  return entryState()[CATCHER] === true
}

/**
 * Steps off the catcher, and puts back what lay ahead. The returned function is called on arrival. Who went to another
 * page on the way, by a button or an address, stays there.
 */
export function leaveCatcher(): () => void {
  const { [CATCHER]: _, ...state } = entryState()
  const { hash } = location
  const later = ahead.map((entry, place) => ({ ...entry, state: { ...entry.state, index: place + 1 } }))
  for (const [place, entry] of later.entries()) {
    if (place === 0) history.replaceState(entry.state, '', entry.hash)
    else history.pushState(entry.state, '', entry.hash)
  }
  history.go(-Math.max(1, later.length))
  return () => {
    const opened = before
    history.replaceState({ ...state, index: 0 }, '', hash)
    if (opened.state[CATCHER]) {
      writeFurthest(later.length)
      takeIn(0, later)
    } else {
      history.pushState({ ...opened.state, index: 1 }, '', opened.hash)
      writeFurthest(1)
      takeIn(1, [])
    }
  }
}

/** For buttons that lead back on a way of their own: a double click must not also press the one that takes their place. */
export function noteStep(): void {
  lastStepAt = performance.now()
}

/**
 * One step through the history. Steps that follow each other too closely are dropped:
 * a swipe can arrive twice, from the page and from the desktop program.
 */
export function stepHistory(direction: HistoryDirection, isTaken = () => false): void {
  const now = performance.now()
  if (now - lastStepAt < STEP_GAP_MS) return
  lastStepAt = now
  if (isTaken()) return
  if (direction === 'back') leadBack()
  else history.forward()
}
