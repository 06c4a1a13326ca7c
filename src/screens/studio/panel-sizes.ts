/*
 * Keeps the widths of the editor's two side panels in one module-wide value that components read
 * through useSyncExternalStore. The value is built from localStorage and the window's size at the
 * first read, and is replaced rather than mutated, so an unchanged snapshot keeps its identity. A
 * new width is brought into its panel's range and told to the listeners; storing it is a separate
 * step that a drag can leave out.
 */
import { useSyncExternalStore } from 'react'
import { clamp } from '../../models/core/numbers.ts'

export type EditorPanel = 'film' | 'inspector'
export type PanelSizes = Readonly<Record<EditorPanel, number>>

/** In pixels. */
export const EDITOR_PANEL_LIMITS: Readonly<Record<EditorPanel, { min: number; max: number; usual: number }>> =
  Object.freeze({
    film: { min: 88, max: 220, usual: 120 },
    inspector: { min: 260, max: 440, usual: 300 },
  })

const SMALL_WINDOW = '(max-width: 1000px)'
const STORAGE_KEY = 'qv.editor.panels'
const listeners = new Set<() => void>()
let sizes: PanelSizes | null = null

export function normalizePanelSize(panel: EditorPanel, value: unknown): number {
  const { min, max, usual } = EDITOR_PANEL_LIMITS[panel]
  // A blank string isn't converted, since Number would make it 0 and the clamp would then give the
  // minimum instead of the usual width. For the film panel, '130.6' gives 131, 500 gives 220 and
  // null gives 120.
  const width = typeof value === 'string' && value.trim() ? Number(value) : value
  return typeof width === 'number' && Number.isFinite(width) ? clamp(Math.round(width), min, max) : usual
}

function readStored(): Record<string, unknown> {
  try {
    return JSON.parse(localStorage.getItem(STORAGE_KEY) ?? '') ?? {}
  } catch {
    return {}
  }
}

function panelSizes(): PanelSizes {
  if (!sizes) {
    const stored = readStored()
    // In a small window the slide gets the room, unless the user has chosen otherwise.
    const small = matchMedia(SMALL_WINDOW)
    const read = (panel: EditorPanel) =>
      normalizePanelSize(panel, stored[panel] ?? (small.matches ? EDITOR_PANEL_LIMITS[panel].min : undefined))
    // One change is enough: readAnew clears the sizes, and the next read registers a new listener.
    small.addEventListener('change', readAnew, { once: true })
    sizes = { film: read('film'), inspector: read('inspector') }
  }
  return sizes
}

function readAnew(): void {
  // Only cleared here. The listeners make React call panelSizes again, which reads the storage
  // anew, so a width that was never stored is lost.
  sizes = null
  for (const listener of listeners) listener()
}

/** While a panel is dragged, its width isn't stored yet. */
export function setPanelSize(panel: EditorPanel, width: unknown, { persist = true } = {}): void {
  const next = normalizePanelSize(panel, width)
  if (next !== panelSizes()[panel]) {
    sizes = { ...panelSizes(), [panel]: next }
    for (const listener of listeners) listener()
  }
  if (!persist) return
  try {
    // Written even if the width is the same, because the end of a drag may repeat a width that was
    // set without being stored.
    localStorage.setItem(STORAGE_KEY, JSON.stringify(sizes))
  } catch {
    // The widths then last until the page is closed.
  }
}

export function usePanelSizes(): PanelSizes {
  return useSyncExternalStore(subscribe, panelSizes)
}

function subscribe(listener: () => void): () => void {
  listeners.add(listener)
  return () => listeners.delete(listener)
}
