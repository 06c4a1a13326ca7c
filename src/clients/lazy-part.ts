import { type ComponentType, type LazyExoticComponent, lazy } from 'react'
import { loadPatiently } from './load-patiently.ts'

export interface PartFile<Props> {
  default: ComponentType<Props>
}

export interface LazyPart<Props> {
  Part: LazyExoticComponent<ComponentType<Props>>
  /** Loads the part's file, once; ends when it is there. */
  load: () => Promise<unknown>
}

/** A part of the interface in a file of its own, which loads when it is first shown or asked for. */
export function lazyPart<Props>(importFile: () => Promise<PartFile<Props>>): LazyPart<Props> {
  let file: PartFile<Props> | undefined
  let loading: Promise<PartFile<Props>> | undefined

  const load = () => {
    // React remembers a failure for good, so it only hears of one that lasts; the error card then offers to load
    // the app anew.
    loading ??= loadPatiently(importFile).then(
      (loaded) => {
        file = loaded
        return loaded
      },
      (error) => {
        loading = undefined
        throw error
      },
    )
    return loading
  }
  return { Part: lazy(() => (file ? atOnce(file) : load())), load }
}

/**
 * What is there already answers within the same drawing. A promise would answer a moment later, and for that
 * moment React shows the waiting view, which it then keeps for at least 300 ms.
 */
function atOnce<Value>(value: Value): Promise<Value> {
  const answered: Pick<PromiseLike<Value>, 'then'> = {
    // biome-ignore lint/suspicious/noThenProperty: being taken for a promise is what it is for
    then(onFulfilled) {
      onFulfilled?.(value)
      return answered as PromiseLike<never>
    },
  }
  // React only ever calls `then`.
  return answered as Promise<Value>
}
