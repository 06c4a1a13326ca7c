import { useSyncExternalStore } from 'react'
import type { SlideKeys } from '../../models/editor/slide-keys.ts'
import type { Slide } from '../../models/slide/slide-types.ts'

interface LastingState<State> {
  get(slideKeys: SlideKeys, key: number): State | null
  set(slideKeys: SlideKeys, key: number, state: State | null): void
  subscribe(listener: () => void): () => void
}

/**
 * What was asked of AI for a slide, and what came of it. It outlives the panel that shows it: whoever looks at another
 * slide or slideshow meanwhile neither waits nor pays twice.
 */
export function createLastingState<State>(): LastingState<State> {
  const states = new WeakMap<SlideKeys, ReadonlyMap<number, State>>()
  const listeners = new Set<() => void>()
  const get = (slideKeys: SlideKeys, key: number) => states.get(slideKeys)?.get(key) ?? null

  function subscribe(listener: () => void): () => void {
    listeners.add(listener)
    return () => listeners.delete(listener)
  }

  return {
    get,
    set(slideKeys, key, state) {
      const others = [...(states.get(slideKeys) ?? [])].filter(([other]) => other !== key)
      states.set(slideKeys, new Map(state ? [...others, [key, state]] : others))
      for (const listener of [...listeners]) listener()
    },
    subscribe,
  }
}

export function useLastingState<State>(
  { get, subscribe }: LastingState<State>,
  slideKeys: SlideKeys,
  key: number,
): State | null {
  return useSyncExternalStore(subscribe, () => get(slideKeys, key))
}

/** Whether any of these slides has one that still counts. */
export function useAnyLastingState<State>(
  { get, subscribe }: LastingState<State>,
  slideKeys: SlideKeys,
  slides: readonly Slide[],
  counts: (state: State, slide: Slide) => boolean,
): boolean {
  return useSyncExternalStore(subscribe, () => {
    const keys = slideKeys.follow(slides)
    return slides.some((slide, index) => {
      const state = get(slideKeys, keys[index]!)
      return state !== null && counts(state, slide)
    })
  })
}
