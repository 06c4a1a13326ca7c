import { type LazyPart, lazyPart, type PartFile } from '../../clients/lazy-part.ts'
import { whenIdle } from '../../clients/when-idle.ts'
import { getFormattingLocale } from '../../locales/translate.ts'

export interface LazyScreen<Props> {
  Screen: LazyPart<Props>['Part']
  /** Loads the screen's file, once; ends when it is there. */
  load: LazyPart<Props>['load']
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
export function lazyScreen<Props>(importFile: () => Promise<PartFile<Props>>): LazyScreen<Props> {
  const { Part, load } = lazyPart(importFile)
  loaders.push(load)
  return { Screen: Part, load }
}
