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

/** A slow computer may need longer than its user was asked to wait. */
async function comesLate(
  { isHealthy, isStarting }: ServiceCareOptions['service'],
  signal: AbortSignal,
): Promise<'late'> {
  while (!isStarting() || !(await isHealthy())) await wait(LOOK_MS, undefined, { signal })
  return 'late'
}

/** Brings the service up, and asks the user for as long as it does not come. False when the user gives up. */
export async function bringServiceUp(options: ServiceCareOptions): Promise<boolean> {
  const { service, askUser, onRetry } = options
  for (;;) {
    const { healthy, reason } = await service.ensure()
    if (healthy) return true
    const answered = new AbortController()
    const late = comesLate(service, answered.signal)
    late.catch(() => {})
    const choice = await Promise.race([askUser(reason), late])
    answered.abort()
    if (choice === 'quit') return false
    onRetry()
    if (choice === 'retry') service.stop()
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
