import { createCrashRule } from '../crash-rule.ts'
import type { LocalService } from './local-service.ts'

interface ServiceCareOptions {
  service: Pick<LocalService, 'ensure' | 'stop'>
  /** Says that the service does not answer, and waits for a choice. */
  askUser(): Promise<'retry' | 'quit'>
  onRetry(): void
}

/** Brings the service up, and asks the user for as long as it does not come. False when the user gives up. */
export async function bringServiceUp(options: ServiceCareOptions): Promise<boolean> {
  const { service, askUser, onRetry } = options
  while (!(await service.ensure()).healthy) {
    if ((await askUser()) === 'quit') return false
    onRetry()
    service.stop()
  }
  return true
}

/** Decides what follows when a running service ends by itself: another start, or a question when it keeps ending. */
export function createServiceRevival(options: ServiceCareOptions): () => Promise<boolean> {
  const nextDelay = createCrashRule()
  return async () => {
    if (nextDelay() === undefined && (await options.askUser()) === 'quit') return false
    return bringServiceUp(options)
  }
}
