import { isRecord, type JsonRecord } from '../../src/models/core/json.ts'
import { readJson, saveJson, setAside } from './saved-json.ts'

/** The three operations of a browser extension's local storage. */
export interface Storage {
  get(keys?: string | readonly string[]): Promise<JsonRecord>
  set(values: JsonRecord): Promise<void>
  remove(keys: string | readonly string[]): Promise<void>
}

/** These never reach the disk. */
const memoryOnly = ['token']

/** A key-value store over one JSON file. */
export function createStorage(file: string): Storage {
  const values: JsonRecord = {}
  const ready = read(file).then((stored) => Object.assign(values, stored))

  async function save(): Promise<void> {
    const kept = Object.entries(values).filter(([key]) => !memoryOnly.includes(key))
    // What can't be written stays in memory and goes out with the next save.
    await saveJson(file, Object.fromEntries(kept)).catch(() => {})
  }

  return {
    async get(keys) {
      await ready
      if (keys === undefined) return structuredClone(values)
      return Object.fromEntries([keys].flat().map((key) => [key, structuredClone(values[key])]))
    },
    async set(changes) {
      await ready
      Object.assign(values, changes)
      await save()
    },
    async remove(keys) {
      await ready
      for (const key of [keys].flat()) delete values[key]
      await save()
    },
  }
}

async function read(file: string): Promise<JsonRecord> {
  const stored = await readJson(file).catch(() => null)
  if (isRecord(stored)) return stored
  // Whatever is wrong with the file, the new one must not replace it.
  if (stored !== undefined) await setAside(file).catch(() => {})
  return {}
}
