import { type ComponentType, type LazyExoticComponent, lazy } from 'react'
import { loadPatiently } from '../../clients/load-patiently.ts'
import { whenIdle } from '../../clients/when-idle.ts'
import { getFormattingLocale } from '../../locales/translate.ts'

interface ScreenFile<Props> {
  default: ComponentType<Props>
}

export interface LazyScreen<Props> {
  Screen: LazyExoticComponent<ComponentType<Props>>
  /** Loads the screen's file, once; ends when it is there. */
  load: () => Promise<unknown>
}

const loaders: (() => Promise<unknown>)[] = []

/** For what must be there when the service is away: it comes before the screens. */
export function loadedAhead<File>(load: () => Promise<File>): () => Promise<File> {
  loaders.unshift(load)
  return load
}

/** Loads every screen while nothing else is going on: each shows at once then, also while the service is away. */
export function loadScreensWhenIdle(): void {
  whenIdle(async () => {
    // The first date in a language takes a browser longer than drawing a page, so it comes before somebody waits.
    new Date().toLocaleDateString(getFormattingLocale())
    // One by one: while the service is away, only one of them asks for it.
    for (const load of loaders) await load().catch(() => {})
    // From here on, the page can do without the service.
    performance.mark('loaded-ahead')
  })
}

/** A screen or dialog in a file of its own, which loads when it is first shown or asked for. */
export function lazyScreen<Props>(importFile: () => Promise<ScreenFile<Props>>): LazyScreen<Props> {
  let file: ScreenFile<Props> | undefined
  let loading: Promise<ScreenFile<Props>> | undefined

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
  loaders.push(load)
  return { Screen: lazy(() => (file ? atOnce(file) : load())), load }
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
