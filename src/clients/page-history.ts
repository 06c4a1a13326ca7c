import { type JsonRecord, recordOf } from '../models/core/json.ts'

// Every change of page is an entry of its own in the window's history; tabs, sections and other state
// within a page replace the current entry. Each entry carries its place among the app's own entries.

export const HISTORY_MARK = 'radarez-page'
const FURTHEST_KEY = 'radarez:history-max'
const STEP_GAP_MS = 500

export type HistoryDirection = 'back' | 'forward'

let lastIndex = 0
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
}

/** Notes a change of page; a move to the page already shown adds no entry. */
export function recordPage(
  page: string,
  { from = '', replace = false, hash = `#${page}` }: PageChange = {},
): 'push' | 'replace' | 'none' {
  if (!page) return 'none'
  const push = !replace && page !== from
  const index = indexOf(entryState()) + (push ? 1 : 0)
  const state = { [HISTORY_MARK]: true, page, index }
  try {
    if (push) history.pushState(state, '', hash)
    else history.replaceState(state, '', hash)
  } catch {
    return 'none'
  }
  // Pushing drops every entry ahead, so the furthest place may also become a nearer one.
  if (push) writeFurthest(index)
  lastIndex = index
  tellPosition()
  return push ? 'push' : 'replace'
}

/** The place of the entry that was taken in last. */
export function knownPlace(): number {
  return lastIndex
}

/** Takes in an entry that a plain link or a changed address has made; answers with its place. */
export function syncHistoryEntry(): number {
  const state = entryState()
  if (state[HISTORY_MARK]) {
    lastIndex = indexOf(state)
    tellPosition()
    return lastIndex
  }
  const index = lastIndex + 1
  try {
    history.replaceState({ ...state, [HISTORY_MARK]: true, page: routeOf(location.hash), index }, '')
  } catch {
    return lastIndex
  }
  writeFurthest(index)
  lastIndex = index
  tellPosition()
  return index
}

/** Makes the current entry the one of the page that a brand opens with; state within that page stays. */
export function markStartEntry(page: string): void {
  const hash = routeOf(location.hash) === page ? location.hash : `#${page}`
  try {
    history.replaceState({ index: 0, ...entryState(), [HISTORY_MARK]: true, page }, '', hash)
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
  const index = indexOf(entryState())
  const next = { index, canBack: index > 0, canForward: index < readFurthest() }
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

/**
 * One step through the history. Steps that follow each other too closely are dropped:
 * a swipe can arrive twice, from the page and from the desktop program.
 */
export function stepHistory(direction: HistoryDirection, now = performance.now()): boolean {
  if (now - lastStepAt < STEP_GAP_MS) return false
  lastStepAt = now
  history.go(direction === 'back' ? -1 : 1)
  return true
}
