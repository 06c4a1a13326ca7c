import { useEffect, useLayoutEffect } from 'react'
import { openingHash } from '../../clients/opening-address.ts'
import { knownPlace, markStartEntry, routeOf, syncHistoryEntry } from '../../clients/page-history.ts'
import { createBackCatcher } from '../navigation/back-catcher.ts'
import { createStepGate } from '../navigation/step-gate.ts'
import { useAppState } from './app-store.ts'
import type { AppController } from './app-types.ts'

/** A browser tells of one step through the history by two events. */
const SAME_STEP_MS = 200
/** So long, what a page still reads may push down what the user came back to. */
const SETTLING_MS = 1500
const OWN_SCROLLING = ['wheel', 'touchstart', 'pointerdown', 'keydown']

/** What the window was opened with; null once a brand shows. */
let openedWith: string | null = openingHash

/** Keeps page and address in step, whoever changes the address. */
export function usePageHistory(app: AppController): void {
  useEffect(() => {
    // Whoever asks for a page while the app still starts gets that one.
    if (openedWith !== null && openedWith !== location.hash) {
      app.commands.followRoute(routeOf(location.hash))
    }
    openedWith = null
    const { page, videoOpen } = app.get()
    markStartEntry(videoOpen ? 'video' : page)
    let last = { entry: '', at: Number.NEGATIVE_INFINITY }
    const gate = createStepGate(
      () => app.commands.followRoute(routeOf(location.hash)),
      () => catcher.look(),
    )
    const follow = () => {
      const now = performance.now()
      const stood = knownPlace()
      const place = syncHistoryEntry()
      const entry = `${place} ${location.href}`
      if (place === stood && entry === last.entry && now - last.at < SAME_STEP_MS) return
      last = { entry, at: now }
      if (!catcher.arrived()) gate.take(place - stood)
    }
    const catcher = createBackCatcher(() => app.get().page, gate.isUnderWay)
    // A reload closes what lay over the page. Whoever opens it again finds all in place.
    catcher.look(0)
    window.addEventListener('popstate', follow)
    window.addEventListener('hashchange', follow)
    return () => {
      catcher.end()
      window.removeEventListener('popstate', follow)
      window.removeEventListener('hashchange', follow)
    }
  }, [app])
}

let isFirstPage = true

/** What opens shows its top, or, on the way back, what the user saw when they left it. */
export function useScrollMemory(app: AppController): void {
  const scrollTo = useAppState(app, (state) => state.scrollTo)
  useLayoutEffect(() => {
    const target = scrollTo?.top ?? null
    // It is there already, and scrolling would measure the page before it is complete.
    if (target === null || (isFirstPage && target === 0)) {
      isFirstPage = false
      return
    }
    window.scrollTo({ top: 0, behavior: 'instant' })
    if (target === 0) return
    const over = new AbortController()
    const { signal } = over
    for (const type of OWN_SCROLLING) window.addEventListener(type, () => over.abort(), { signal })
    const end = performance.now() + SETTLING_MS
    requestAnimationFrame(function hold() {
      if (signal.aborted) return
      const isLast = performance.now() > end
      const room = document.documentElement.scrollHeight - window.innerHeight
      if (room >= target || isLast) window.scrollTo({ top: target, behavior: 'instant' })
      if (isLast) over.abort()
      else requestAnimationFrame(hold)
    })
    return () => over.abort()
  }, [scrollTo])
}
