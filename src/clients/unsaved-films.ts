import { isRecord, recordsOf } from '../models/core/json.ts'
import { joinFilms } from '../models/video/join-films.ts'
import { normalizeProject } from '../models/video/project-normalizer.ts'
import type { VideoProject } from '../models/video/video-project.ts'
import { isPurged } from './draft-autosave.ts'
import { mayAsk } from './may-ask.ts'
import { openWindows, THIS_WINDOW } from './open-windows.ts'
import { loadProject, saveProject } from './video-studio-client.ts'

/** A film that the service doesn't have yet. */
export interface UnsavedFilm {
  draftId: string
  project: VideoProject
  /** As the service had it when the edits began. */
  base: VideoProject
}

interface KeptFilm extends UnsavedFilm {
  keptBy: string
}

const KEY = 'radarez:unsaved-films:v1'
const MOST = 5

/** It outlives its page on this device. */
export function keepFilm(film: UnsavedFilm): void {
  const kept = { ...film, keptBy: THIS_WINDOW }
  write([kept, ...read().filter((other) => !isSameEntry(other, kept))])
}

/** By this window, or else by one that has gone. */
export function keptFilm(draftId: string): UnsavedFilm | null {
  const kept = read().filter((film) => film.draftId === draftId)
  return kept.find(({ keptBy }) => keptBy === THIS_WINDOW) ?? kept[0] ?? null
}

/** Once it is saved, with what it took over from a window that has gone. */
export async function dropFilm(draftId: string): Promise<void> {
  if (!read().some((film) => film.draftId === draftId)) return
  const windows = await openWindows()
  write(read().filter((film) => film.draftId !== draftId || isKeptElsewhere(film, windows)))
}

const isKeptElsewhere = ({ keptBy }: KeptFilm, windows: Set<string | undefined>) =>
  keptBy !== THIS_WINDOW && windows.has(keptBy)

/** Saves the films of windows that have gone. Those that were changed elsewhere wait until their studio opens. */
export async function saveKeptFilms(): Promise<void> {
  const waiting = read().filter(({ keptBy }) => keptBy !== THIS_WINDOW)
  if (waiting.length === 0) return
  const windows = await openWindows()
  for (const film of waiting) {
    // What the service can't take now waits for the next pass, unless its slideshow was deleted for good.
    const isOver = !isKeptElsewhere(film, windows) && (await saveFilm(film).catch(isPurged))
    if (isOver) write(read().filter((other) => !isSameEntry(other, film)))
  }
}

async function saveFilm({ draftId, ...film }: KeptFilm): Promise<boolean> {
  const found = await loadProject(draftId)
  const [base, mine] = [normalizeProject(film.base), normalizeProject(film.project)]
  const theirs = found && normalizeProject(found)
  const joined = theirs ? joinFilms({ base, mine, theirs }) : mine
  if (!joined || joined === theirs) return joined !== null
  return !(await saveProject(draftId, joined, theirs?.revision ?? 0)).conflict
}

/** For a slideshow that goes on as one of its own, with what couldn't be saved. A phone leaves films to the computer. */
export async function copyFilm(draftId: string, copyId: string): Promise<void> {
  if (!mayAsk(`video-studio/project/${copyId}`)) return
  const film = keptFilm(draftId)?.project ?? (await loadProject(draftId))
  if (film) await saveProject(copyId, film, 0)
  write(read().filter((other) => other.draftId !== draftId || other.keptBy !== THIS_WINDOW))
}

const isSameEntry = (one: KeptFilm, other: KeptFilm) =>
  one.draftId === other.draftId && one.keptBy === other.keptBy

function read(): KeptFilm[] {
  try {
    const kept = recordsOf(JSON.parse(localStorage.getItem(KEY) ?? '[]'))
    // Only this file writes them.
    return kept.filter(({ project, base }) => isRecord(project) && isRecord(base)) as unknown as KeptFilm[]
  } catch {
    return []
  }
}

function write(kept: KeptFilm[]): void {
  try {
    if (kept.length > 0) localStorage.setItem(KEY, JSON.stringify(kept.slice(0, MOST)))
    else localStorage.removeItem(KEY)
  } catch {
    // A browser that keeps nothing still shows them.
  }
}
