import { useSyncExternalStore } from 'react'
import type { failureFields } from '../../models/ai/recovery.ts'
import type { SlideKeys } from '../../models/editor/slide-keys.ts'

/** A picture that AI makes for a slide, or why it could not. */
export type PictureWish = { problem: ReturnType<typeof failureFields> | null }

/** By slide: they last while their person looks at other slides or slideshows. */
const wishes = new WeakMap<SlideKeys, ReadonlyMap<number, PictureWish>>()
const listeners = new Set<() => void>()

function subscribe(listener: () => void): () => void {
  listeners.add(listener)
  return () => listeners.delete(listener)
}

export function setPictureWish(slideKeys: SlideKeys, key: number, wish: PictureWish | null): void {
  const others = [...(wishes.get(slideKeys) ?? [])].filter(([other]) => other !== key)
  wishes.set(slideKeys, new Map(wish ? [...others, [key, wish]] : others))
  for (const listener of listeners) listener()
}

export function usePictureWish(slideKeys: SlideKeys, key: number): PictureWish | null {
  return useSyncExternalStore(subscribe, () => wishes.get(slideKeys)?.get(key) ?? null)
}
