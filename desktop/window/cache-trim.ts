/*
 * Clears the HTTP and code caches of the default session and of each listed partition, then writes
 * a marker file whose mere existence turns later calls into no-ops.
 */
import { existsSync } from 'node:fs'
import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { Session } from 'electron'

const RETRY_MS = 300_000

interface CacheTrimOptions {
  dataDir: string
  defaultSession: Session
  fromPartition(partition: string): Session
  partitions(): Promise<string[]>
  isBusy(): boolean
}

/** Once per data directory, gives back what older versions let the browsers keep. Every login survives. */
export async function trimLegacyCaches(options: CacheTrimOptions): Promise<void> {
  const marker = join(options.dataDir, 'cache-trim-v1.json')
  if (existsSync(marker)) return
  if (options.isBusy()) {
    // Tries again after 300,000 ms, five minutes; unref keeps the waiting timer from holding the
    // process open.
    setTimeout(() => trimLegacyCaches(options).catch(() => {}), RETRY_MS).unref()
    return
  }
  const partitions = [...new Set(await options.partitions())]
  for (const session of [options.defaultSession, ...partitions.map(options.fromPartition)]) {
    await session.clearCache().catch(() => {})
    await session.clearCodeCaches({}).catch(() => {})
  }
  const record = { trimmedAt: new Date().toISOString(), partitions }
  // Comes last, so a run that ends early leaves no marker and the next call clears again.
  await writeFile(marker, JSON.stringify(record), { mode: 0o600 })
}
