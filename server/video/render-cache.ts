import { createHash } from 'node:crypto'
import { readdir, readFile, rename, rm, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { type JsonRecord, recordOf } from '../../src/models/core/json.ts'
import type { PublishingVideo, VideoCheck } from '../../src/models/video/publishing-video.ts'
import { writeFileAtomically } from '../core/atomic-file.ts'
import { fileDigest } from './export-renderer.ts'

// Videos to be posted, each in a folder named after everything that went into it. Its manifest is written last.

const videoName = 'slideshow.mp4'
const manifestName = 'manifest.json'
const signatureForm = /^[0-9a-f]{64}$/
/** Lies beside them, since films with the same music share it. */
export const EXCERPTS = 'music-excerpts'

export function signatureOf(inputs: object): string {
  return createHash('sha256').update(JSON.stringify(inputs)).digest('hex')
}

/** What was noted beside a finished file. It is made anew where that is missing, or a power cut has left half of it. */
export async function readNotes(path: string): Promise<JsonRecord> {
  const text = await readFile(path, 'utf8').catch((error) => {
    if (error.code === 'ENOENT') return ''
    throw error
  })
  try {
    return recordOf(JSON.parse(text))
  } catch {
    return {}
  }
}

/** The finished video of a signature, if it still is what its manifest says. */
export async function intactRender(outputRoot: string, signature: string): Promise<PublishingVideo | null> {
  const folder = join(outputRoot, signature)
  const manifest = (await readNotes(join(folder, manifestName))) as unknown as PublishingVideo
  if (manifest.signature !== signature) return null
  // Its own path is that of the day it was rendered: the library may have been moved since.
  const videoPath = join(folder, videoName)
  const digest = await fileDigest(videoPath).catch(() => '')
  return manifest.videoSHA256 === digest ? { ...manifest, videoPath } : null
}

/** Gives a checked video its name and describes it. The copies and parts that it was made of go: it is kept for good. */
export async function keepRender<Manifest extends JsonRecord>(
  folder: string,
  {
    pending,
    version,
    signature,
    inputs,
    qa,
  }: { pending: string; version: string; signature: string; inputs: Manifest; qa: VideoCheck },
): Promise<PublishingVideo & Manifest> {
  const videoPath = join(folder, videoName)
  await rename(pending, videoPath)
  const manifest = {
    version,
    signature,
    createdAt: new Date().toISOString(),
    videoPath,
    videoSHA256: await fileDigest(videoPath),
    bytes: (await stat(videoPath)).size,
    ...inputs,
    qa,
  }
  await writeFileAtomically(join(folder, manifestName), JSON.stringify(manifest, null, 2))
  await clearParts(folder)
  return manifest as unknown as PublishingVideo & Manifest
}

async function clearParts(folder: string): Promise<void> {
  for (const name of await readdir(folder)) {
    if (name === videoName || name === manifestName) continue
    await rm(join(folder, name), { recursive: true, force: true }).catch(() => {})
  }
}

/**
 * Before anything is rendered: removes what a kill has left of films that nobody asked for again, and the music that was
 * cut for finished ones. A film that needs it has it cut anew in a second.
 */
export async function clearLeftOverParts(outputRoot: string): Promise<void> {
  await rm(join(outputRoot, EXCERPTS), { recursive: true, force: true })
  const names = await readdir(outputRoot).catch(() => [])
  for (const name of names.filter((name) => signatureForm.test(name)))
    await clearParts(join(outputRoot, name))
}

/** Whoever asks for work that is already under way gets its result. */
export function createSharedWork<Result>(): (key: string, work: () => Promise<Result>) => Promise<Result> {
  const running = new Map<string, Promise<Result>>()
  return (key, work) => {
    const already = running.get(key)
    if (already) return already
    const started = work().finally(() => running.delete(key))
    running.set(key, started)
    return started
  }
}

const rendering = createSharedWork<PublishingVideo>()

/** Renders into a folder of its own. What a failed one has written goes: it may have taken a disk's last room. */
export function renderInto(folder: string, render: () => Promise<PublishingVideo>): Promise<PublishingVideo> {
  return rendering(folder, () =>
    render().catch(async (error) => {
      await rm(folder, { recursive: true, force: true }).catch(() => {})
      throw error
    }),
  )
}
