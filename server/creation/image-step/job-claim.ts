import { randomUUID } from 'node:crypto'
import type { CreationJob } from '../../../src/models/creation/creation-job.ts'
import type { CreationRecords } from '../creation-records.ts'

/** A run that has said nothing for so long keeps nobody waiting any more. */
export const STALE_RUN_MS = 2 * 60 * 60 * 1000

export function isStale({ updatedAt, createdAt }: CreationJob, now: string): boolean {
  return Date.parse(now) - Date.parse(updatedAt ?? createdAt) > STALE_RUN_MS
}

export function nextPrepared(records: CreationRecords): CreationJob | undefined {
  return records
    .list()
    .filter(
      ({ status, preparation }) =>
        status === 'pendingNative' && preparation?.status === 'pending-native-images',
    )
    .sort((a, b) => (a.createdAt < b.createdAt ? -1 : 1))[0]
}

/** Takes the oldest prepared creation, unless another one is being made. */
export function claimJob(records: CreationRecords): (CreationJob & { token: string }) | null {
  const isBusy = records.list().some((job) => job.status === 'running' && !isStale(job, records.now()))
  const next = isBusy ? undefined : nextPrepared(records)
  if (!next) return null
  const token = randomUUID()
  const claimed = records.write(next.id, 'Der native Bildschritt wurde übernommen.', {
    status: 'running',
    phase: 'images',
    nativeImageStatus: 'running',
    token,
    imageCount: next.imageCount ?? 0,
  })
  return claimed && { ...claimed, token }
}
