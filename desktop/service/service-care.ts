import { createCrashRule } from '../crash-rule.ts'
import type { LocalService } from './local-service.ts'

interface ServiceCareOptions {
  service: Pick<LocalService, 'ensure' | 'stop'>
  /** Says that the service does not answer, or why, and waits for a choice. */
  askUser(reason?: string): Promise<'retry' | 'quit'>
  onRetry(): void
}

/** Brings the service up, and asks the user for as long as it does not come. False when the user gives up. */
export async function bringServiceUp(options: ServiceCareOptions): Promise<boolean> {
  const { service, askUser, onRetry } = options
  for (;;) {
    const { healthy, reason } = await service.ensure()
    if (healthy) return true
    if ((await askUser(reason)) === 'quit') return false
    onRetry()
    service.stop()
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
