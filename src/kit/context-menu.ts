import { useSyncExternalStore } from 'react'
import type { MenuItem } from './menu-items.ts'

export interface ContextMenu {
  x: number
  y: number
  items: MenuItem[]
  label: string
  /** Gets the focus back. */
  openedFrom: Element | null
  /** New for every opening. */
  key: string
}

let current: ContextMenu | null = null
const listeners = new Set<() => void>()

/** Opens the one shared context menu at a point of the window. `label` comes translated. */
export function openContextMenu(x: number, y: number, items: MenuItem[], label = 'Menu'): void {
  current = { x, y, items, label, openedFrom: document.activeElement, key: `${x},${y},${Date.now()}` }
  tellListeners()
}

export function closeContextMenu(): void {
  if (!current) return
  current = null
  tellListeners()
}

export function useContextMenu(): ContextMenu | null {
  return useSyncExternalStore(subscribe, () => current)
}

function subscribe(listener: () => void): () => void {
  listeners.add(listener)
  return () => listeners.delete(listener)
}

function tellListeners(): void {
  for (const listener of listeners) listener()
}
