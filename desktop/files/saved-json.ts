import { mkdir, readFile, rename, writeFile } from 'node:fs/promises'
import { dirname } from 'node:path'

/**
 * Reads a file of the program's own. Undefined when there is none. One that can't be understood is moved aside
 * first, so that the next save never destroys what a person set up.
 */
export async function readSavedJson(file: string): Promise<unknown> {
  let text: string
  try {
    text = await readFile(file, 'utf8')
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return undefined
    throw error
  }
  try {
    return JSON.parse(text)
  } catch {
    await setAside(file)
    return undefined
  }
}

/** Also for files whose text is JSON but not what it should be. */
export async function setAside(file: string): Promise<void> {
  const day = new Date().toISOString().replace(/[:.]/g, '-')
  await rename(file, `${file}.unreadable-${day}`)
}

const lastSaves = new Map<string, Promise<void>>()

/** Readers see the old file or the whole new one. Saves of one file run one after another. */
export function saveJson(file: string, value: unknown): Promise<void> {
  const text = JSON.stringify(value)
  const save = (lastSaves.get(file) ?? Promise.resolve())
    .catch(() => {})
    .then(async () => {
      const temporary = `${file}.${process.pid}.tmp`
      await mkdir(dirname(file), { recursive: true })
      await writeFile(temporary, text, { mode: 0o600 })
      await rename(temporary, file)
    })
  lastSaves.set(file, save)
  return save
}
