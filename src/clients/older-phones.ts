// What iPhones with an older system lack, from iOS 16.4 on. It loads before everything else.

Promise.withResolvers ??= <T>() => {
  const open = {} as PromiseWithResolvers<T>
  open.promise = new Promise<T>((resolve, reject) => Object.assign(open, { resolve, reject }))
  return open
}

Map.groupBy ??= <K, T>(items: Iterable<T>, keyOf: (item: T, index: number) => K) => {
  const groups = new Map<K, T[]>()
  let index = 0
  for (const item of items) {
    const key = keyOf(item, index++)
    const group = groups.get(key)
    if (group) group.push(item)
    else groups.set(key, [item])
  }
  return groups
}

URL.parse ??= (address, base) => {
  try {
    return new URL(address, base)
  } catch {
    return null
  }
}

URL.canParse ??= (address, base) => URL.parse(address, base) !== null

AbortSignal.any ??= (signals) => {
  const either = new AbortController()
  for (const signal of signals) {
    const end = () => either.abort(signal.reason)
    if (signal.aborted) end()
    else signal.addEventListener('abort', end, { once: true, signal: either.signal })
  }
  return either.signal
}

Element.prototype.checkVisibility ??= function (this: Element, options) {
  const isHidden = options?.visibilityProperty && getComputedStyle(this).visibility !== 'visible'
  return this.getClientRects().length > 0 && !isHidden
}

for (const { prototype } of [CanvasRenderingContext2D, OffscreenCanvasRenderingContext2D]) {
  prototype.reset ??= function (this: CanvasRenderingContext2D | OffscreenCanvasRenderingContext2D) {
    // Even the same size clears the canvas and its settings.
    Object.assign(this.canvas, { width: this.canvas.width })
  }
}

Document.prototype.caretPositionFromPoint ??= function (this: Document, x, y) {
  const range = this.caretRangeFromPoint(x, y)
  if (!range) return null
  const { startContainer: offsetNode, startOffset: offset } = range
  return { offsetNode, offset, getClientRect: () => range.getBoundingClientRect() }
}
