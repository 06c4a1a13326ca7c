import type { JsonRecord } from '../../src/models/core/json.ts'
import type { DocumentStore } from './document-store.ts'

export const COPY_INTERRUPTED =
  'Die Texterstellung wurde unterbrochen. Du kannst sie im Beitrag erneut starten.'

/** Post texts are written inside one run of the service: what still claims to run has been cut off. */
export function failInterruptedCopyJobs(store: DocumentStore, now: string): void {
  for (const job of store.list<JsonRecord & { id: string }>('copy-job')) {
    if (job.status !== 'running') continue
    store.put('copy-job', { ...job, status: 'failed', error: COPY_INTERRUPTED, updatedAt: now })
  }
}
