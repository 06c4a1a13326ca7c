import { useSyncExternalStore } from 'react'
import { type JsonRecord, recordOf } from '../../models/core/json.ts'

const storageKey = 'qv.sections'

let sections: JsonRecord | undefined
const listeners = new Set<() => void>()

function readSections(): JsonRecord {
  try {
    const stored: unknown = JSON.parse(localStorage.getItem(storageKey) ?? '')
    return recordOf(stored)
  } catch {
    return {}
  }
}

export function isSectionOpen(id: string, byDefault: boolean): boolean {
  if (typeof window === 'undefined') return byDefault
  sections ??= readSections()
  const open = sections[id]
  return typeof open === 'boolean' ? open : byDefault
}

/** Opens or closes every section of this id, now and after a restart. */
export function setSectionOpen(id: string, open: boolean): void {
  if (typeof window === 'undefined') return
  sections = { ...(sections ?? readSections()), [id]: open }
  try {
    localStorage.setItem(storageKey, JSON.stringify(sections))
  } catch {
    // Then it lasts until the page is closed.
  }
  for (const listener of listeners) listener()
}

export function useSectionOpen(id: string, byDefault: boolean): boolean {
  return useSyncExternalStore(subscribe, () => isSectionOpen(id, byDefault))
}

function subscribe(listener: () => void): () => void {
  listeners.add(listener)
  return () => listeners.delete(listener)
}
