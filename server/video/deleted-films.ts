import { readdir, readFile, rm } from 'node:fs/promises'
import { join } from 'node:path'
import type { VoiceOvers } from './voice-overs.ts'

interface DeletedFilms {
  /** Where the films lie. */
  dir: string
  /** The slideshows that were deleted for good. */
  deleted: ReadonlySet<string>
  voiceOvers: Pick<VoiceOvers, 'find'>
}

/**
 * Removes the films of deleted slideshows, and the recordings that no other film plays. Only at a start: a window that
 * still shows such a slideshow may keep it as one of its own, with its film.
 */
export async function removeDeletedFilms({ dir, deleted, voiceOvers }: DeletedFilms): Promise<void> {
  // A damaged one lies beside it, under a longer name.
  const isDeleted = (name: string) => deleted.has(name.split('.')[0]!)
  const names = await readdir(dir).catch(() => [])
  const films = names.filter(isDeleted)
  if (films.length === 0) return
  const recordingsOf = async (files: readonly string[]) => {
    const texts = await Promise.all(files.map((name) => readFile(join(dir, name), 'utf8')))
    return new Set(texts.flatMap((text) => text.match(/(?<="fileId":")[\da-f-]{36}/g) ?? []))
  }
  const played = await recordingsOf(names.filter((name) => !isDeleted(name)))
  for (const fileId of await recordingsOf(films)) {
    const recording = played.has(fileId) ? null : await voiceOvers.find(fileId)
    if (recording) await rm(recording)
  }
  for (const name of films) await rm(join(dir, name))
}
