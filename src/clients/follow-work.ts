import { AppError } from '../models/core/app-error.ts'
import { listOf } from '../models/core/json.ts'
import { subscribeChanges } from './live-events.ts'

const FIRST_RETRY_MS = 3000
const LONGEST_RETRY_MS = 30_000

export interface Work<Answer> {
  read(signal: AbortSignal): Promise<Answer>
  /** `rest`: only news wakes it. */
  take(answer: Answer): 'again' | 'rest' | 'over'
  /** Something to show, never the end: except for a 403 or 404, it is asked again. */
  lost?(error: unknown): void
  everyMs: number
  /** Goes on while nobody looks at the page, for as long as this is so. */
  evenHidden?: boolean
  /** The kinds of stored records that tell of it. */
  wakes?: readonly string[]
}

export interface FollowedWork {
  /** Now, instead of when it is due. */
  ask(): void
  end(): void
}

/** There is no such work any more, or not for this device. */
export const isGone = (error: unknown): boolean =>
  error instanceof AppError && (error.status === 403 || error.status === 404)

/** Asks for work that the service does until it is over: less often after lost answers, at once after news. */
export function followWork<Answer>(work: Work<Answer>): FollowedWork {
  const { wakes = [] } = work
  const handle = new AbortController()
  const { signal } = handle
  let isAsking = false
  let hasNews = false
  let failures = 0
  let timer: ReturnType<typeof setTimeout> | undefined

  function wake(): void {
    if (isAsking || signal.aborted || (document.hidden && !work.evenHidden)) return
    clearTimeout(timer)
    void ask()
  }

  function wakeByNews(): void {
    if (isAsking) hasNews = true
    else wake()
  }

  function waitFor(delayMs: number | null): void {
    if (signal.aborted) return
    if (hasNews) wake()
    else if (delayMs !== null) timer = setTimeout(wake, delayMs)
  }

  async function ask(): Promise<void> {
    isAsking = true
    hasNews = false
    let delayMs: number | null
    try {
      const answer = await work.read(signal)
      if (signal.aborted) return
      failures = 0
      const next = work.take(answer)
      if (next === 'over') return end()
      delayMs = next === 'again' ? work.everyMs : null
    } catch (error) {
      if (signal.aborted) return
      work.lost?.(error)
      if (isGone(error)) return end()
      delayMs = Math.min(LONGEST_RETRY_MS, FIRST_RETRY_MS * 2 ** Math.min(++failures, 4))
    } finally {
      isAsking = false
    }
    waitFor(delayMs)
  }

  function end(): void {
    handle.abort()
    clearTimeout(timer)
    stopListening()
    document.removeEventListener('visibilitychange', wake)
  }

  // The service tells of every step, and greets everyone when it is back. The clock is for when it can't.
  const stopListening = subscribeChanges((frame, { kinds }) => {
    const isNews =
      frame === 'hello' ? failures > 0 : listOf(kinds).some((kind) => wakes.includes(String(kind)))
    if (isNews) wakeByNews()
  })
  document.addEventListener('visibilitychange', wake)
  void ask()
  return { ask: wakeByNews, end }
}

interface AwaitedWork<Answer> extends Pick<Work<Answer>, 'read' | 'everyMs' | 'lost'> {
  /** Answers whether it is over. */
  take(answer: Answer): boolean
  isWaiting(): boolean
}

/** A phone whose pairing has ended hears no more of it, however long it waits. */
const isShutOut = (error: unknown) => isGone(error) || (error instanceof AppError && error.status === 401)

/** The last answer for work that somebody waits for, wherever they look meanwhile. Null once nobody does. */
export function endOfWork<Answer>({ isWaiting, ...work }: AwaitedWork<Answer>): Promise<Answer | null> {
  return new Promise((resolve, reject) => {
    const followed = followWork<Answer>({
      ...work,
      evenHidden: true,
      take(answer) {
        if (!work.take(answer)) return 'again'
        settle(() => resolve(answer))
        return 'over'
      },
      lost(error) {
        if (isShutOut(error)) settle(() => reject(error))
        else work.lost?.(error)
      },
    })
    const watch = setInterval(() => isWaiting() || settle(() => resolve(null)), work.everyMs)
    function settle(tell: () => void): void {
      clearInterval(watch)
      followed.end()
      tell()
    }
  })
}
