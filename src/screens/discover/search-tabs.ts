/*
 * Search tabs are kept as an immutable state that pure functions open, close, select and merge,
 * nearly all of them ending in one normalization. The hook holds that state, starts it from
 * storage, writes each change back and asks the server once per storage for earlier searches. Ids
 * of closed tabs live in a separate stored list, which is read afresh whenever it matters, because
 * other windows may change it. That list keeps a closed search from returning with the server's
 * answer.
 */
import { useEffect, useState } from 'react'
import { apiRequest } from '../../clients/json-request.ts'
import type { ScopedStorage } from '../../clients/workspace-scope.ts'
import { clipText } from '../../models/core/clip-text.ts'
import { listOf, recordOf } from '../../models/core/json.ts'

/** One of the brand's latest topic searches. */
export interface SearchTab {
  /** Of the research job. */
  id: string
  query: string
  /** Epoch milliseconds; 0 when unknown. */
  at: number
}

export interface SearchTabs {
  tabs: SearchTab[]
  active: string | null
}

const KEY = 'radarez:discover-search-tabs:v1'
const CLOSED_KEY = `${KEY}:closed`
const MOST_TABS = 8
const MOST_CLOSED = 50
const LONGEST_QUERY = 120

function readTab(value: unknown): SearchTab | null {
  const { id, query, at } = recordOf(value)
  // Stored and received data pass through here alike. An id may have 1 to 80 letters, digits,
  // underscores or hyphens; anything else drops the tab.
  if (typeof id !== 'string' || !/^[\w-]{1,80}$/.test(id)) return null
  if (typeof query !== 'string' || !query.trim()) return null
  // A time that is missing or no number becomes 0, which sorts the tab behind those with a known
  // time.
  return { id, query: clipText(query.trim(), LONGEST_QUERY), at: Number(at) || 0 }
}

export function normalizeSearchTabs(tabs: readonly unknown[], active: unknown): SearchTabs {
  const byId = new Map<string, SearchTab>()
  for (const tab of tabs.map(readTab)) if (tab && !byId.has(tab.id)) byId.set(tab.id, tab)
  // The cut keeps the front of the list, so callers must put the tabs that matter most first.
  const kept = [...byId.values()].slice(0, MOST_TABS)
  const isOpen = typeof active === 'string' && kept.some(({ id }) => id === active)
  // If the active tab is gone, the first one takes over; with no tabs left, nothing is active.
  return { tabs: kept, active: isOpen ? active : (kept[0]?.id ?? null) }
}

export function openSearchTab(
  state: SearchTabs,
  { at = Date.now(), ...tab }: Omit<SearchTab, 'at'> & { at?: number },
): SearchTabs {
  const opened = readTab({ ...tab, at })
  if (!opened) return state
  const known = state.tabs.find(({ id }) => id === opened.id)
  const others = state.tabs.filter((other) => other !== known)
  // The opened tab goes to the front so that the cut can't remove it. A known tab keeps its first
  // time, even when its query changes.
  return normalizeSearchTabs([{ ...opened, at: known?.at ?? opened.at }, ...others], opened.id)
}

export function closeSearchTab(state: SearchTabs, id: string): SearchTabs {
  return normalizeSearchTabs(
    state.tabs.filter((tab) => tab.id !== id),
    state.active,
  )
}

export function selectSearchTab(state: SearchTabs, id: string): SearchTabs {
  return state.tabs.some((tab) => tab.id === id) ? { ...state, active: id } : state
}

/** Searches that this window hasn't seen yet join the others, newest first. Closed ones stay closed. */
export function mergeEarlierSearches(
  state: SearchTabs,
  searches: readonly unknown[],
  closed: readonly string[],
): SearchTabs {
  const known = new Set([...state.tabs.map(({ id }) => id), ...closed])
  const earlier = searches.map(readTab).filter((tab) => tab !== null && !known.has(tab.id))
  // Returning the same object leaves the order alone and lets React skip a render.
  if (earlier.length === 0) return state
  // The spread makes a new array, since sort works in place and would otherwise change the state.
  // Sorting before the cut to eight means that the oldest tabs go, whether they were open or have
  // just arrived.
  const all = [...state.tabs, ...(earlier as SearchTab[])].sort((a, b) => b.at - a.at)
  return normalizeSearchTabs(all, state.active)
}

function read(storage: ScopedStorage | null, key: string): unknown {
  try {
    // Without storage or a stored value, the text 'null' parses to null, the same result as for
    // broken JSON.
    return JSON.parse(storage?.getItem(key) ?? 'null')
  } catch {
    return null
  }
}

function write(storage: ScopedStorage | null, key: string, value: unknown): void {
  try {
    storage?.setItem(key, JSON.stringify(value))
  } catch {
    // The tabs then live as long as the page.
  }
}

const closedIn = (storage: ScopedStorage | null): string[] =>
  listOf(read(storage, CLOSED_KEY)).filter((id): id is string => typeof id === 'string')

export interface SearchTabsStore {
  tabs: SearchTab[]
  active: SearchTab | null
  open(tab: Omit<SearchTab, 'at'> & { at?: number }): void
  close(id: string): void
  select(id: string): void
  /** Its person has closed it, here or in another window. */
  isClosed(id: string): boolean
}

/** The brand's latest searches, as tabs that it keeps. */
export function useSearchTabs(storage: ScopedStorage | null): SearchTabsStore {
  const [state, setState] = useState<SearchTabs>(() => {
    const stored = recordOf(read(storage, KEY))
    // Another window may have gone on with one that was closed here.
    const closed = closedIn(storage)
    // Closed tabs are taken out before normalizing, so that they use up none of the eight places
    // and can't be chosen as active.
    const open = listOf(stored.tabs).filter((tab) => !closed.includes(String(recordOf(tab).id)))
    return normalizeSearchTabs(open, stored.active)
  })
  useEffect(() => write(storage, KEY, state), [storage, state])

  useEffect(() => {
    const ended = new AbortController()
    apiRequest<{ searches?: unknown }>('research/searches', undefined, { signal: ended.signal }).then(
      ({ searches }) => {
        // An answer that comes after unmounting or a change of storage is ignored.
        if (ended.signal.aborted) return
        // The closed list is read when the state is updated, not when the request starts, so a tab
        // closed in between stays closed.
        setState((current) => mergeEarlierSearches(current, listOf(searches), closedIn(storage)))
      },
      () => {
        // The tabs that are there already are enough to go on with.
      },
    )
    return () => ended.abort()
  }, [storage])

  return {
    tabs: state.tabs,
    active: state.tabs.find(({ id }) => id === state.active) ?? null,
    open(tab) {
      const closed = closedIn(storage)
      if (closed.includes(tab.id)) {
        // Opening a search takes back its closing; if its id stayed in the list, the tab would be
        // missing after the next load.
        write(
          storage,
          CLOSED_KEY,
          closed.filter((id) => id !== tab.id),
        )
      }
      setState((current) => openSearchTab(current, tab))
    },
    close(id) {
      // Another window may have closed some, too.
      const others = closedIn(storage).filter((other) => other !== id)
      // The id moves to the end, and the cut from the front forgets the oldest closings first once
      // there are more than fifty.
      write(storage, CLOSED_KEY, [...others, id].slice(-MOST_CLOSED))
      setState((current) => closeSearchTab(current, id))
    },
    select: (id) => setState((current) => selectSearchTab(current, id)),
    // This asks storage and not the state, so a closing in another window counts at once, though
    // it causes no render here.
    isClosed: (id) => closedIn(storage).includes(id),
  }
}
