import { renameSync, writeFileSync } from 'node:fs'
import { open, readFile, rename, writeFile } from 'node:fs/promises'
import { dirname } from 'node:path'
import { storageProblem } from '../../src/models/core/storage-problem.ts'
import { requireLibrary } from './library-place.ts'

/**
 * Undefined when there is no such file. Fails when it can't be read, and with a SyntaxError when it is no JSON. Reading
 * and saving fail, too, while the data folder is gone: what it holds would be replaced once it is back.
 */
export async function readJson(file: string): Promise<unknown> {
  try {
    return JSON.parse(await readFile(file, 'utf8'))
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw error
    requireLibrary(file)
    return undefined
  }
}

/** Keeps a file that makes no sense beside the next one, so that no save destroys what a person set up. */
export async function setAside(file: string): Promise<void> {
  const day = new Date().toISOString().replace(/[:.]/g, '-')
  await rename(file, `${file}.unreadable-${day}`)
}

const lastSaves = new Map<string, Promise<void>>()

/** Readers see the old file or the whole new one, also after a power cut. Saves of one file run one after another. */
export function saveJson(file: string, value: unknown): Promise<void> {
  const text = JSON.stringify(value)
  const save = (lastSaves.get(file) ?? Promise.resolve())
    .catch(() => {})
    .then(async () => {
      requireLibrary(file)
      const temporary = `${file}.${process.pid}.tmp`
      await writeFile(temporary, text, { mode: 0o600, flush: true })
      await rename(temporary, file)
    })
  lastSaves.set(file, save)
  return save
}

/** Like `saveJson`, but done only once the disk itself has it: a power cut right afterwards loses nothing. */
export async function saveJsonDurably(file: string, value: unknown): Promise<void> {
  try {
    await saveOnDisk(file, value)
  } catch (error) {
    // What it holds up tells people why.
    throw storageProblem(error) ?? error
  }
}

async function saveOnDisk(file: string, value: unknown): Promise<void> {
  requireLibrary(file)
  const next = `${file}.next`
  const written = await open(next, 'w', 0o600)
  try {
    await written.writeFile(JSON.stringify(value))
    await written.sync()
  } finally {
    await written.close()
  }
  await rename(next, file)
  const folder = await open(dirname(file), 'r')
  await folder.sync().finally(() => folder.close())
}

/** For the last moments of the program, which wait for nothing. */
export function saveJsonNow(file: string, value: unknown): void {
  requireLibrary(file)
  const temporary = `${file}.${process.pid}.tmp`
  writeFileSync(temporary, JSON.stringify(value), { mode: 0o600 })
  renameSync(temporary, file)
}
