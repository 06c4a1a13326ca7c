import { AsyncLocalStorage } from 'node:async_hooks'
import { setTimeout as wait } from 'node:timers/promises'
import { withinTime } from '../../bounded.ts'

const POLL_MS = 500
const cancelChecks = new AsyncLocalStorage<() => void>()
const polls = new AsyncLocalStorage<number>()

/** While the work runs, a page that isn't ready is read again after so long. */
export function withPolls<Result>(pollMs: number | undefined, work: () => Promise<Result>): Promise<Result> {
  return polls.run(pollMs ?? POLL_MS, work)
}

/** While the work runs, every wait in it asks first whether its user has cancelled. */
export function withCancelCheck<Result>(check: () => void, work: () => Promise<Result>): Promise<Result> {
  return cancelChecks.run(check, work)
}

/** Fails once the running channel has been cancelled. */
export function checkCancelled(): void {
  cancelChecks.getStore()?.()
}

/** Waits for work that asks nobody itself, and no longer than its user wants it. */
export async function unlessCancelled<Value>(work: Promise<Value>): Promise<Value> {
  let clock: NodeJS.Timeout | undefined
  const cancelled = new Promise<never>((_resolve, reject) => {
    clock = setInterval(() => {
      try {
        checkCancelled()
      } catch (error) {
        reject(error)
      }
    }, POLL_MS)
  })
  try {
    return await Promise.race([work, cancelled])
  } finally {
    clearInterval(clock)
  }
}

/** For measuring waits: setting the computer's clock, or its sleep, must not end a look at a post. */
export const clockMs = (): number => Math.round(performance.now())

export async function pause(durationMs: number): Promise<void> {
  if (durationMs > 0) await wait(durationMs)
}

/** The first value that is accepted. A read that fails ends the wait with its own reason. */
export async function until<Value>(
  read: () => Value | Promise<Value>,
  isAccepted: (value: Value) => unknown,
  message: string,
  limitMs = 20_000,
): Promise<Value> {
  const deadline = clockMs() + limitMs
  const pollMs = polls.getStore() ?? POLL_MS
  for (;;) {
    checkCancelled()
    const value = await withinTime(Promise.resolve(read()), Math.max(1, deadline - clockMs()), message)
    if (isAccepted(value)) return value
    await pause(Math.min(pollMs, deadline - clockMs()))
    if (clockMs() >= deadline) throw new Error(message)
  }
}
