import { setTimeout as wait } from 'node:timers/promises'
import { createCrashRule } from '../crash-rule.ts'
import type { LocalService } from './local-service.ts'

interface ServiceCareOptions {
  service: Pick<LocalService, 'ensure' | 'isHealthy' | 'isStarting' | 'stop'>
  /** Says that the service does not answer, or why, and waits for a choice. */
  askUser(reason?: string): Promise<'retry' | 'quit'>
  onRetry(): void
}

const LOOK_MS = 500

/**
 * A slow computer may need longer than its user was asked to wait. What holds the place of the service, such as the one
 * from before an update that still posts, may end meanwhile.
 */
async function comesLate(
  { ensure, isHealthy, isStarting }: ServiceCareOptions['service'],
  isTaken: boolean,
  signal: AbortSignal,
): Promise<'late'> {
  const mayCome = async () => (isTaken ? !(await ensure()).isTaken : isStarting() && (await isHealthy()))
  while (!(await mayCome())) await wait(LOOK_MS, undefined, { signal })
  return 'late'
}

/** Brings the service up, and asks the user for as long as it does not come. False when the user gives up. */
export async function bringServiceUp(options: ServiceCareOptions): Promise<boolean> {
  const { service, askUser, onRetry } = options
  for (;;) {
    const { healthy, reason, isTaken = false } = await service.ensure()
    if (healthy) return true
    const answered = new AbortController()
    const late = comesLate(service, isTaken, answered.signal)
    late.catch(() => {})
    const choice = await Promise.race([askUser(reason), late])
    answered.abort()
    if (choice === 'quit') return false
    onRetry()
    // What begins as soon as the place is free is what its user asks for.
    if (choice === 'retry' && !isTaken) service.stop()
  }
}

/** Decides what follows when a running service ends by itself: another start, or a question when it keeps ending. */
export function createServiceRevival(options: ServiceCareOptions): () => Promise<boolean> {
  const nextDelay = createCrashRule()
  return async () => {
    if (nextDelay() === undefined && (await options.askUser()) === 'quit') return false
    return bringServiceUp(options)
  }
}
