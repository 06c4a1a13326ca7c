import { appendFile, rename, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { isRecord, type JsonRecord, recordOf } from '../../src/models/core/json.ts'
import { oneLine } from '../../src/models/core/text.ts'
import { readJson, saveJson } from '../files/saved-json.ts'
import type { MusicVariety } from './channel-run.ts'

const MAX_LOG_BYTES = 1_000_000
const KEPT_TITLES = 12

/** One line per finished channel. Nothing fails when it can't be written. */
export function createDiagnosticsLog(dataRoot: string): (entry: JsonRecord) => Promise<void> {
  const file = join(dataRoot, 'native-publication-diagnostics.jsonl')
  return async (entry) => {
    try {
      const size = await stat(file).then(
        (status) => status.size,
        () => 0,
      )
      if (size > MAX_LOG_BYTES) await rename(file, `${file}.1`)
      const line = JSON.stringify({ at: new Date().toISOString(), ...entry })
      await appendFile(file, `${line}\n`, { mode: 0o600 })
    } catch {
      // The disk is full or read-only.
    }
  }
}

export interface MusicHistory {
  variety(key: string): Promise<MusicVariety>
  record(key: string, title: unknown): Promise<void>
}

/** Which sounds an account has used, so that its next post gets another one. */
export function createMusicHistory(dataRoot: string): MusicHistory {
  const file = join(dataRoot, 'tiktok-music-history.json')
  const read = async () => recordOf(await readJson(file).catch(() => ({})))

  function entryOf(history: JsonRecord, key: string): MusicVariety {
    const { recent, turn } = isRecord(history[key]) ? history[key] : {}
    return {
      recent: Array.isArray(recent) ? recent.map(String) : [],
      turn: Number.isFinite(turn) ? Number(turn) : 0,
    }
  }

  return {
    async variety(key) {
      const { recent, turn } = entryOf(await read(), key)
      return { recent: recent.slice(0, 5), turn }
    },
    async record(key, heard) {
      const title = oneLine(heard).slice(0, 120)
      if (!title) return
      const history = await read()
      const { recent, turn } = entryOf(history, key)
      const others = recent.filter((known) => known.toLowerCase() !== title.toLowerCase())
      const entry = {
        recent: [title, ...others].slice(0, KEPT_TITLES),
        turn: turn + 1,
        at: new Date().toISOString(),
      }
      await saveJson(file, { ...history, [key]: entry }).catch(() => {})
    },
  }
}
