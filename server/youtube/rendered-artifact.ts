import { createHash } from 'node:crypto'
import { createReadStream } from 'node:fs'
import { realpath, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { AppError } from '../../src/models/core/app-error.ts'
import type { StoredPublication } from '../../src/models/publishing/publication-record.ts'
import type { VideoCheck } from '../../src/models/video/publishing-video.ts'
import { LEGACY_WORKSPACE_ID } from '../../src/models/workspace/workspaces.ts'
import type { WorkRecord } from './workflow-records.ts'

const maxKnownDigests = 64
const digestPattern = /^[0-9a-f]{64}$/

/** Hashes a video as a stream. One that hasn't changed is read only once. */
export function createFileDigests(): (path: string) => Promise<string> {
  const known = new Map<string, Promise<string>>()
  return async (path) => {
    const { ino, size, mtimeMs } = await stat(path)
    const key = `${path}:${ino}:${size}:${mtimeMs}`
    const found = known.get(key)
    if (found) return found
    const digest = digestOf(path)
    known.set(key, digest)
    digest.catch(() => known.delete(key))
    const [oldest] = known.keys()
    if (known.size > maxKnownDigests && oldest) known.delete(oldest)
    return digest
  }
}

async function digestOf(path: string): Promise<string> {
  const hash = createHash('sha256')
  for await (const chunk of createReadStream(path)) hash.update(chunk as Buffer)
  return hash.digest('hex')
}

interface ArtifactRequest {
  publication: StoredPublication | null
  record: Readonly<WorkRecord> | undefined
  workspaceId: string
  /** The folder of all rendered videos. */
  outputRoot: string
  fileDigest: (path: string) => Promise<string>
}

/** The video that a reel and a Short share, after every proof of it was checked again. Null until it is rendered. */
export async function renderedArtifact({
  publication,
  record,
  workspaceId,
  outputRoot,
  fileDigest,
}: ArtifactRequest) {
  const isOwn = (owner: { workspaceId?: string }) =>
    (owner.workspaceId ?? LEGACY_WORKSPACE_ID) === workspaceId
  if (!publication || !record || !isOwn(publication) || !isOwn(record)) {
    throw new AppError('Das Video gehört nicht zu dieser Veröffentlichung und Marke.')
  }
  const { videoPath, videoSignature = '', videoSHA256 = '', fingerprint, status, videoQA } = record
  if (!videoPath) {
    if (status !== 'failed' && status !== 'skipped') return null
    throw new AppError(record.error || 'Das gemeinsame Video konnte nicht erstellt werden.')
  }
  if (
    fingerprint !== publication.fingerprint ||
    !digestPattern.test(videoSignature) ||
    !digestPattern.test(videoSHA256)
  ) {
    throw new AppError('Die Freigabe des gemeinsamen Videos stimmt nicht.')
  }
  const path = await realpath(videoPath)
  if (path !== join(await realpath(outputRoot), videoSignature, 'slideshow.mp4')) {
    throw new AppError('Das gemeinsame Video liegt außerhalb des Exportordners.')
  }
  if (!isChecked(videoQA)) throw new AppError('Die Video- und Audioprüfung fehlt.')
  if ((await fileDigest(path)) !== videoSHA256) throw new AppError('Das gemeinsame Video wurde verändert.')
  return {
    publicationId: publication.id,
    workspaceId,
    fingerprint,
    path,
    sha256: videoSHA256,
    signature: videoSignature,
    bytes: (await stat(path)).size,
    width: 1080,
    height: 1920,
    fps: 30,
    hasAudio: true,
    duration: videoQA.duration,
    music: (record.youtubeMusic ?? null) as { attribution?: string; licenseUrl?: string } | null,
  }
}

function isChecked(check: VideoCheck | undefined): check is VideoCheck {
  const { fullDecode, video, audio, duration = 0 } = check ?? {}
  return (
    fullDecode === true &&
    video?.width === 1080 &&
    video.height === 1920 &&
    video.fps === 30 &&
    video.codec === 'h264' &&
    audio?.codec === 'aac' &&
    Number.isFinite(duration) &&
    duration > 0
  )
}
