import { useSyncExternalStore } from 'react'

/**
 * Where the video stands. It moves with every frame, so it lives outside of React: whoever shows it listens
 * for what they show alone.
 */
export interface Playhead {
  readonly ms: number
  set: (ms: number) => void
  subscribe: (listener: () => void) => () => void
}

export function createPlayhead(): Playhead {
  const listeners = new Set<() => void>()
  let now = 0
  return {
    get ms() {
      return now
    },
    set(ms) {
      if (ms === now) return
      now = ms
      for (const listener of [...listeners]) listener()
    },
    subscribe(listener) {
      listeners.add(listener)
      return () => listeners.delete(listener)
    },
  }
}

/** Renders again only when what is made of the time has changed. */
export function usePlayhead<Value extends string | number | boolean | null>(
  playhead: Playhead,
  read: (ms: number) => Value,
): Value {
  return useSyncExternalStore(playhead.subscribe, () => read(playhead.ms))
}
