import { existsSync } from 'node:fs'
import { mkdir, readdir, rm, stat, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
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

/** Longer than any run takes. */
const abandonedAfterMs = 1_800_000
/** Begins the names of the folders that runs work in outside the data directory. */
export const WORK_FOLDER_PREFIX = 'radarez-chatgpt-'

/** Removes what runs left behind whose end the service didn't live to see. */
export async function removeAbandonedRuns(data: string): Promise<void> {
  const foldersIn = async (place: string, prefix = '') => {
    const names = await readdir(place).catch(() => [])
    return names.filter((name) => name.startsWith(prefix)).map((name) => join(place, name))
  }
  const folders = [
    ...(await foldersIn(join(data, 'ai/native'))),
    ...(await foldersIn(join(data, 'ai/codex-home/generated_images'))),
    ...(await foldersIn(tmpdir(), WORK_FOLDER_PREFIX)),
    // Half a download.
    ...(await foldersIn(join(data, 'ai/codex-runtime'), '.')),
  ]
  for (const folder of folders) {
    const { mtimeMs } = await stat(folder).catch(() => ({ mtimeMs: Infinity }))
    if (existsSync(join(folder, recordName)) || Date.now() - mtimeMs < abandonedAfterMs) continue
    // The temporary folder may be shared with other people.
    await rm(folder, { recursive: true, force: true }).catch(() => {})
  }
}
