// Open popovers and sheets in the order of opening. Only the last one answers Escape.
const layers: object[] = []

/** Returns what takes the layer off again. */
export function pushLayer(token: object): () => void {
  layers.push(token)
  return () => {
    const index = layers.lastIndexOf(token)
    if (index >= 0) layers.splice(index, 1)
  }
}

export function isTopLayer(token: object): boolean {
  return layers.at(-1) === token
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
