/*
 * Turns the person's confirmation that a Short was deleted into a new publication with the same
 * slides and other music. The request is checked against the stored publication and its receipt,
 * then against all other records, before anything is written. After that the order matters: the
 * slides are copied, the publication that points to them is stored, its queued record is appended,
 * and only then is a pass started. Asking again returns the record already made for that source.
 */
import { createHash, randomUUID } from 'node:crypto'
import { readFile, rename, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { AppError } from '../../src/models/core/app-error.ts'
import type { JsonRecord } from '../../src/models/core/json.ts'
import { textForm } from '../../src/models/core/text.ts'
import { CONFIRMATIONS } from '../../src/models/publishing/confirmations.ts'
import { PICTURES_GONE } from '../../src/models/publishing/publication-issues.ts'
import type { LicensedMusic, StoredPublication } from '../../src/models/publishing/publication-record.ts'
import { slideshowTiming } from '../../src/models/video/slide-timing.ts'
import { LEGACY_WORKSPACE_ID } from '../../src/models/workspace/workspaces.ts'
import { makeFolder } from '../core/library-place.ts'
import { type PublicRecord, publicRecord, type WorkRecord } from './workflow-records.ts'
import type { WorkflowParts } from './youtube-workflow.ts'

export interface RecreationParts
  extends Pick<WorkflowParts, 'data' | 'store' | 'records' | 'publicationOf' | 'now'> {
  /**
   * Called last, when the publication and its record are both stored and can be found.
   */
  startPass: () => void
  /** Finds the chosen track and makes sure that it may be used. */
  licensedMusic: (selection: { trackId: string; excerptStart?: unknown }) => Promise<LicensedMusic>
}

/**
 * These block a recreation however old they are; the unclear ones below do so only for a day.
 */
const workingStatuses: readonly string[] = ['queued', 'rendering', 'uploading', 'uploaded', 'processing']
const unclearStatuses: readonly string[] = ['upload-ambiguous', 'uncertain']
const dayMs = 86_400_000

/**
 * While one of these is open, nobody can tell a new Short from a second one. An unclear one never ends by itself:
 * after a day, its channel shows whether it is there.
 */
function isOpen({ status, updatedAt, createdAt }: Readonly<WorkRecord>, now: string): boolean {
  // Written as a negation so that an unreadable date, which gives NaN, counts as recent and keeps
  // blocking. A record updated Monday at 10:00 still blocks on Tuesday at 10:00 sharp, but not a
  // millisecond later.
  const isRecent = !(Date.parse(now) - Date.parse(updatedAt ?? createdAt) > dayMs)
  return workingStatuses.includes(status) || (unclearStatuses.includes(status) && isRecent)
}

const folderOf = (data: string, id: string) => join(data, 'publications', id)
const sha256 = (content: string | Uint8Array) => createHash('sha256').update(content).digest('hex')

/** Makes a Short anew that the person deleted on YouTube. What is known of the first one stays as its proof. */
export async function recreateDeletedShort(
  parts: RecreationParts,
  sourceId: string,
  input: JsonRecord,
): Promise<PublicRecord> {
  const { data, store, records, now, startPass } = parts
  const { source, receipt } = confirmedSource(parts, sourceId, input)
  // Has to come before the check for open records: a recreation that is still queued would
  // otherwise block its own repeated request. It is returned whatever its status.
  const existing = records.all().find(({ recreateOf }) => recreateOf === source.id)
  if (existing) return publicRecord(existing)
  // Looks through the records of every workspace, not just that of the source.
  if (records.all().some((record) => isOpen(record, now()))) {
    throw new AppError(
      'Ein anderer YouTube-Auftrag läuft oder ist ungeklärt. Bitte zuerst seinen Status prüfen.',
    )
  }
  // Needs no file access, so an incomplete publication is refused before the music is fetched.
  assertSlides(source)
  const { youtubeMusicTrackId, youtubeMusicExcerptStart } = input
  const music = await parts.licensedMusic({
    trackId: textForm(youtubeMusicTrackId).trim(),
    excerptStart: youtubeMusicExcerptStart,
  })

  // One id names the folder, the publication and the record.
  const id = randomUUID()
  const imagePaths = await copySlides(data, source, id)
  const publication = recreated({ id, source, receipt, music, imagePaths, now: now() })
  store.put('publication', publication)
  // Fetching the music took a while, and its other channels may have gone on.
  const current = parts.publicationOf(source.id)
  // A report that is already there keeps its first `reportedAt`.
  if (current && !current.youtubeDeletionReport) {
    store.put('publication', {
      ...current,
      youtubeDeletionReport: {
        reportedAt: now(),
        source: 'user',
        providerVideoId: String(receipt.providerVideoId),
      },
    })
  }
  // `recreateOf` is what a repeated request is found by. `youtubeRecreate` lets the Short work go
  // ahead without waiting for the post's other channels.
  const record = records.append({
    publicationId: id,
    workspaceId: publication.workspaceId,
    recreateOf: source.id,
    youtubeRecreate: true,
    youtubeChannelId: publication.youtubeChannelId ?? null,
    youtubeMusic: music,
    status: 'queued',
    waitingReason: null,
    retry: false,
    createdAt: now(),
    updatedAt: now(),
  })
  startPass()
  return publicRecord(record)
}

function confirmedSource({ publicationOf, records }: RecreationParts, sourceId: string, input: JsonRecord) {
  if (input.confirm !== CONFIRMATIONS.recreateYoutube) {
    throw new AppError('Die YouTube-only-Freigabe ist ungültig.')
  }
  // Only the boolean true counts; a text such as 'true' is refused.
  if (input.deletedConfirmed !== true) {
    throw new AppError('Bestätige zuerst, dass der veröffentlichte YouTube Short gelöscht wurde.')
  }
  const source = publicationOf(sourceId.trim())
  // Also refuses an unknown id, so `source` is certain to exist from here on.
  if (source?.youtubeEnabled !== true) {
    throw new AppError('Die ursprüngliche Veröffentlichung hat keinen YouTube Short.')
  }
  if (textForm(input.fingerprint) !== source.fingerprint) {
    throw new AppError('Die YouTube-only-Freigabe gehört nicht zu dieser Veröffentlichung.')
  }
  const receipt = records.find(source.id)
  // The proof has to be complete: published, with both the video's id and its address.
  if (receipt?.status !== 'published' || !receipt.providerVideoId || !receipt.videoUrl) {
    throw new AppError('Für diese Veröffentlichung fehlt ein bestätigter YouTube-Beleg.')
  }
  if (textForm(input.youtubeReceiptId).trim() !== receipt.providerVideoId) {
    throw new AppError('Der YouTube-Beleg gehört nicht zur ausgewählten Veröffentlichung.')
  }
  return { source, receipt }
}

/**
 * Compares counts only, the files are read later. Three paths and three hashes with two slides are
 * refused, and so is a publication with none.
 */
function assertSlides({ imagePaths, imageHashes, manifest }: StoredPublication): void {
  const count = imagePaths?.length ?? 0
  if (count > 0 && imageHashes?.length === count && manifest?.slides?.length === count) return
  throw new AppError('Die freigegebenen Original-Slides fehlen oder sind unvollständig.')
}

/** The folder gets its name only once every slide in it is the approved one. */
async function copySlides(data: string, source: StoredPublication, id: string): Promise<string[]> {
  const folder = folderOf(data, id)
  // Lies beside the final folder, so the rename below is a move within one directory.
  const unfinished = `${folder}.tmp-${process.pid}-${Date.now()}`
  const names = source.imageHashes.map((_hash, index) => `slide-${index + 1}.png`)
  await makeFolder(unfinished)
  try {
    for (const [index, name] of names.entries()) {
      const bytes = await readFile(join(folderOf(data, source.id), name)).catch(() => null)
      if (!bytes) throw new AppError(PICTURES_GONE)
      // The bytes checked here are the very ones written below, so a file changed in between
      // cannot slip into the copy.
      if (sha256(bytes) !== source.imageHashes[index]) {
        throw new AppError('Die unveränderlichen Original-Slides stimmen nicht mehr mit dem Beleg überein.')
      }
      await writeFile(join(unfinished, name), bytes, { flag: 'wx', mode: 0o600 })
    }
    await rename(unfinished, folder)
  } catch (error) {
    // `force` keeps a folder that is already gone from hiding the error that led here.
    await rm(unfinished, { recursive: true, force: true })
    throw error
  }
  // Paths in the final folder, as the unfinished one no longer exists.
  return names.map((name) => join(folder, name))
}

interface Recreation {
  id: string
  source: StoredPublication
  receipt: Readonly<WorkRecord>
  music: LicensedMusic
  imagePaths: string[]
  now: string
}

function recreated({ id, source, receipt, music, imagePaths, now }: Recreation): StoredPublication {
  // Fields are picked by name instead of spreading `source`, so its deletion report, channel
  // results and status do not come along.
  const { draftId, draftHash, title, captions, tiktokTitle, targets, manifest, imageHashes } = source
  const workspaceId = source.workspaceId ?? LEGACY_WORKSPACE_ID
  // An older publication may not name its channel; then the one on the receipt is used, and
  // without either the field is left out.
  const youtubeChannelId = source.youtubeChannelId ?? receipt.youtubeChannelId ?? undefined
  return {
    id,
    workspaceId,
    draftId,
    draftHash,
    title,
    captions,
    tiktokTitle,
    targets,
    manifest,
    imageHashes,
    createdAt: now,
    startedAt: now,
    status: 'youtube-only',
    fingerprint: fingerprintOf(source, workspaceId, music),
    channels: {},
    youtubeEnabled: true,
    youtubeRecreate: true,
    recreateOf: source.id,
    recreateSourceReceiptId: String(receipt.providerVideoId),
    contentReviewed: true,
    reviewToken: null,
    imagePaths,
    images: imagePaths.map((_path, index) => `/publication-media/${id}/${index + 1}.png`),
    ...(youtubeChannelId ? { youtubeChannelId } : {}),
    youtubeMusic: music,
    ...(source.videoProject ? { videoProject: source.videoProject } : {}),
    error: null,
  }
}

/** The order of the fields belongs to it. */
function fingerprintOf(
  { id, fingerprint, manifest, videoProject }: StoredPublication,
  workspaceId: string,
  { id: trackId, sha256: trackHash, excerptStart }: LicensedMusic,
): string {
  const { slides, timeline } = manifest
  // Used only where the manifest holds no timeline of its own; a single slide gives null.
  const measured = slides.length >= 2 ? slideshowTiming(slides) : null
  // JSON drops undefined fields, so a publication without `videoProject` has no such key here.
  // Writing null instead would change the fingerprint.
  return sha256(
    JSON.stringify({
      workspaceId,
      sourceId: id,
      sourceFingerprint: fingerprint,
      timeline: Array.isArray(timeline) ? timeline : measured,
      videoProject: videoProject && {
        planHash: videoProject.planHash,
        files: videoProject.files,
        voiceOver: videoProject.voiceOver,
      },
      music: { id: trackId, sha256: trackHash, excerptStart },
    }),
  )
}
