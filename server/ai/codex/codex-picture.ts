import { lstat, readdir, readFile, realpath } from 'node:fs/promises'
import { isAbsolute, join, relative, resolve } from 'node:path'
import { isRecord, type JsonRecord } from '../../../src/models/core/json.ts'
import { imageTypeOf } from '../../core/image-type.ts'
import { CodexImageError } from './codex-errors.ts'

const maxPictureBytes = 33_554_432

export interface CodexPicture {
  bytes: Buffer
  mime: 'image/png' | 'image/jpeg'
}

interface PictureSearch {
  events: readonly JsonRecord[]
  /** Where the run worked. */
  runFolder: string
  /** Where the program keeps the pictures of this thread, if it named one. */
  threadFolder: string | null
  /** Nothing older can be the result. */
  startedAt: number
}

/** Reads the picture that a run reports or has left in its thread's folder, and trusts neither name nor place. */
export async function readPicture({
  events,
  runFolder,
  threadFolder,
  startedAt,
}: PictureSearch): Promise<CodexPicture> {
  const done = events.filter(({ type, item }) => type === 'item.completed' && isPictureItem(item))
  const reported = done.flatMap(reportedPaths)
  const candidates = reported.length ? reported : events.flatMap(reportedPaths)
  const roots = [await realpath(runFolder)]
  const thread = threadFolder && (await ownFolder(threadFolder))
  if (thread) {
    roots.push(thread)
    candidates.push(...(await picturesIn(thread)))
  }
  if (!candidates.length) throw new CodexImageError('Codex lieferte keinen gespeicherten Bildpfad zurück.')
  for (const candidate of candidates) {
    const picture = await readIfAllowed(resolve(runFolder, candidate), roots, startedAt)
    if (picture) return picture
  }
  throw new CodexImageError('Das native Ergebnis ist keine erlaubte PNG- oder JPEG-Datei.')
}

export function isPictureItem(item: unknown): boolean {
  return isRecord(item) && typeof item.type === 'string' && /^image_?generation$/i.test(item.type)
}

/** Every saved file that an event names: in a field of its own, or in a sentence. */
export function reportedPaths(event: JsonRecord): string[] {
  const part = [event.item, event.result, event.output].find(isRecord) ?? event
  const { saved_path, savedPath, path, generated_path, generatedPath } = part
  const named = [saved_path, savedPath, path, generated_path, generatedPath].filter(isText)
  const sentences = [part.text, event.text].filter(isText).flatMap((text) => {
    if (/^\/.*\.(?:png|jpe?g)$/i.test(text)) return [text]
    return /(?<=^|\s)\/\S+\.(?:png|jpe?g)(?=\s|$)/i.exec(text) ?? []
  })
  return [...named, ...sentences]
}

const isText = (value: unknown): value is string => typeof value === 'string' && value !== ''

/** The folder's true path, unless it is a link or lies behind one. */
async function ownFolder(folder: string): Promise<string | null> {
  try {
    const parent = await realpath(join(folder, '..'))
    const canonical = await realpath(folder)
    return (await lstat(folder)).isDirectory() && isInside(canonical, parent) ? canonical : null
  } catch {
    return null
  }
}

/** The newest first. */
async function picturesIn(folder: string): Promise<string[]> {
  const names = await readdir(folder)
  const pictures = names
    .filter((name) => /\.(?:png|jpe?g)$/i.test(name))
    .map(async (name) => ({ path: join(folder, name), at: (await lstat(join(folder, name))).mtimeMs }))
  return (await Promise.all(pictures)).sort((a, b) => b.at - a.at).map(({ path }) => path)
}

async function readIfAllowed(
  path: string,
  roots: readonly string[],
  startedAt: number,
): Promise<CodexPicture | null> {
  try {
    const canonical = await realpath(path)
    const file = await lstat(path)
    const allowed =
      file.isFile() &&
      file.size <= maxPictureBytes &&
      file.mtimeMs >= startedAt &&
      roots.some((root) => isInside(canonical, root))
    if (!allowed) return null
    const bytes = await readFile(canonical)
    const type = imageTypeOf(bytes)
    return type === 'png' || type === 'jpeg' ? { bytes, mime: `image/${type}` } : null
  } catch {
    return null
  }
}

function isInside(path: string, folder: string): boolean {
  const way = relative(folder, path)
  return !way.startsWith('..') && !isAbsolute(way)
}
