import { changesConnected, subscribeChanges } from '../../clients/live-events.ts'
import { isLostConnection } from '../../clients/local-jobs.ts'
import { isOpenCreation } from '../../models/creation/creation-job.ts'
import type { AppController } from './app-types.ts'

const REREAD_MS = 15_000
/** A change that comes so soon after the first read is hardly missed by it. */
const GREETED_AT_ONCE_MS = 1000
/** Enough while the service tells of every change itself. */
const CONNECTED_REREAD_MS = 60_000
const READ_TIMEOUT_MS = 20_000

const SLOW_START = 'Deine Marke lädt länger als sonst. Wir verbinden neu …'

/**
 * Keeps the brand's state fresh until the returned function is called: at once after a change that the service
 * reports, else from time to time. Once it has been read, it rests while nobody sees the page: planned posts go out
 * without that, but not before.
 */
export function followBrandState(app: AppController): () => void {
  const ended = new AbortController()
  let loadedOnce = app.get().brandState !== null
  let reading = false
  let changedMeanwhile = false
  let timer: ReturnType<typeof setTimeout> | undefined
  let lastChange = ''
  let readAt = Date.now()

  const isResting = () => ended.signal.aborted || (loadedOnce && document.hidden)

  function schedule(delayMs: number): void {
    clearTimeout(timer)
    if (!isResting()) timer = setTimeout(tick, delayMs)
  }

  async function tick(): Promise<void> {
    if (reading || isResting()) return
    reading = true
    changedMeanwhile = false
    let hasFailed = false
    const timeout = AbortSignal.timeout(READ_TIMEOUT_MS)
    try {
      await app.commands.refresh(AbortSignal.any([ended.signal, timeout]))
      if (!loadedOnce) app.update({ error: '', ready: true })
      loadedOnce = true
      readAt = Date.now()
      // It has just answered.
      if (isLostConnection(app.get().error)) app.commands.clearError()
    } catch (error) {
      if (ended.signal.aborted) return
      hasFailed = true
      // Whoever is back is greeted with the same one.
      lastChange = 'unread'
      if (!loadedOnce) {
        app.commands.fail(timeout.aborted ? SLOW_START : error)
        app.update({ ready: true })
      }
    } finally {
      reading = false
    }
    // A change that it couldn't read isn't told again.
    const isUpToDate = changesConnected() && !hasFailed
    schedule(changedMeanwhile ? 0 : isUpToDate ? CONNECTED_REREAD_MS : REREAD_MS)
  }

  const endChanges = subscribeChanges((frame, { bootId, stateRevision }) => {
    const change = `${bootId}:${stateRevision}`
    if (change === lastChange) return
    const isFirstGreeting = lastChange === '' && frame === 'hello'
    lastChange = change
    // It tells nothing new, unless the first read has failed, or was long before.
    const hasJustRead = loadedOnce && Date.now() - readAt < GREETED_AT_ONCE_MS
    if (isFirstGreeting && (reading || hasJustRead)) return
    if (reading) changedMeanwhile = true
    else schedule(0)
  })

  function onVisibility(): void {
    clearTimeout(timer)
    void tick()
  }

  document.addEventListener('visibilitychange', onVisibility)
  void tick()
  return () => {
    ended.abort()
    clearTimeout(timer)
    endChanges()
    document.removeEventListener('visibilitychange', onVisibility)
  }
}

export function creationRuns(app: AppController): boolean {
  return isOpenCreation(app.creationJob.getState().job)
}
