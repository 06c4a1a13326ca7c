/** Something that lies over the page: a dialog, sheet, menu or panel, or a tool that takes over. */
export interface Layer {
  /** Closes it, as Escape does. A dialog first asks before typed text goes. */
  leave: () => unknown
}

/** All that are open, in the order of opening. Escape and "Back" go to the last one. */
const layers: Layer[] = []
const listeners = new Set<() => void>()

/** Returns what takes the layer off again. */
export function pushLayer(layer: Layer): () => void {
  layers.push(layer)
  for (const listener of listeners) listener()
  return () => {
    const index = layers.lastIndexOf(layer)
    if (index < 0) return
    layers.splice(index, 1)
    for (const listener of listeners) listener()
  }
}

export function isTopLayer(layer: Layer): boolean {
  return layers.at(-1) === layer
}

export function isLayerOpen(): boolean {
  return layers.length > 0
}

/** Settles when the layer has closed, or its person goes on with it. */
export async function closeTopLayer(): Promise<void> {
  await layers.at(-1)?.leave()
}

/** Called whenever a layer has opened or closed. */
export function subscribeLayers(listener: () => void): () => void {
  listeners.add(listener)
  return () => listeners.delete(listener)
}

let closeExclusive: (() => void) | null = null

/** Only one exclusive layer is open: whoever claims the place closes the one before. */
export function claimExclusive(close: () => void): () => void {
  const previous = closeExclusive
  closeExclusive = close
  if (previous !== close) previous?.()
  return () => {
    if (closeExclusive === close) closeExclusive = null
  }
}

export const isMenuOpen = (): boolean => closeExclusive !== null
