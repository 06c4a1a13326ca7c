import { existsSync } from 'node:fs'
import { mkdir, readdir, rm, stat, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import type { JsonRecord } from '../../../src/models/core/json.ts'

const recordName = 'invocation.json'
const keptRecords = 20

/** The last failures leave a small record each, for whoever looks into them. */
export async function keepFailedRun(runFolder: string, record: JsonRecord): Promise<void> {
  const facts = { version: 2, jobDir: runFolder, status: 'failed', completedAt: new Date(), ...record }
  const folder = dirname(runFolder)
  try {
    await mkdir(runFolder, { recursive: true })
    await writeFile(join(runFolder, recordName), JSON.stringify(facts, null, 2))
    const runs = (await readdir(folder)).map(async (name) => {
      // Runs that go on have none yet.
      const { mtimeMs } = await stat(join(folder, name, recordName)).catch(() => ({ mtimeMs: Infinity }))
      return { name, mtimeMs }
    })
    const records = (await Promise.all(runs)).filter(({ mtimeMs }) => mtimeMs !== Infinity)
    const old = records.sort((a, b) => b.mtimeMs - a.mtimeMs).slice(keptRecords)
    await Promise.all(old.map(({ name }) => rm(join(folder, name), { recursive: true, force: true })))
  } catch {
    // Without a record the failure is still the same.
  }
}

const abandonedAfterMs = 600_000

/** Removes what runs left behind whose end the service didn't live to see. */
export async function removeAbandonedRuns(data: string): Promise<void> {
  for (const place of ['ai/native', 'ai/codex-home/generated_images']) {
    const folder = join(data, place)
    for (const name of await readdir(folder).catch(() => [])) {
      const { mtimeMs } = await stat(join(folder, name))
      const isRecord = existsSync(join(folder, name, recordName))
      if (isRecord || Date.now() - mtimeMs < abandonedAfterMs) continue
      await rm(join(folder, name), { recursive: true, force: true })
    }
  }
}
