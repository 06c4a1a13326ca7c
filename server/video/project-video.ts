import { createHash } from 'node:crypto'
import { existsSync } from 'node:fs'
import { readFile, rm, stat, utimes, writeFile } from 'node:fs/promises'
import { extname, join } from 'node:path'
import { AppError } from '../../src/models/core/app-error.ts'
import { isRecord, type JsonRecord, recordOf } from '../../src/models/core/json.ts'
import { textForm } from '../../src/models/core/text.ts'
import type { FrozenVideo } from '../../src/models/publishing/publication-record.ts'
import type { ProjectRender, PublishingVideo } from '../../src/models/video/publishing-video.ts'
import { writeFileAtomically } from '../core/atomic-file.ts'
import { makeFolder } from '../core/library-place.ts'
import { readApproved } from './approved-file.ts'
import { type ClaimedUpload, isPng } from './export-jobs.ts'
import { renderExport } from './export-renderer.ts'
import type { ReviewedMusic } from './music-excerpt.ts'
import { writeOriginalMusic } from './original-music.ts'
import { type CheckedPlan, requiredFiles, validatePlan } from './plan-check.ts'
import { intactRender, keepRender, renderInto, signatureOf } from './render-cache.ts'
import { inspectSlideshowVideo } from './video-check.ts'
import { VOICE_OVER_TYPES } from './voice-overs.ts'

// A video project that was bound to a publication: its plan and the digests of all its files. The files lie under
// their digests, so that no later change of the draft reaches them.

export const PROJECT_VIDEO_VERSION = 'radarez-project-video-v2'

const digestForm = /^[0-9a-f]{64}$/
const assetForm = /^[0-9a-f]{64}\.\w+$/
/** By then a post that took over a file is stored, or was refused. */
const beingPreparedMs = 60 * 60 * 1000
const assetFolder = (data: string) => join(data, 'video-assets')

interface StoredVoiceOver {
  sha256: string
  ext: string
}

/** The plan in the one form that platforms take. Applied to its own result, it changes nothing. */
export function publicationPlan(value: unknown): CheckedPlan {
  const plan = validatePlan(value)
  if (plan.width !== 1080 || plan.height !== 1920 || plan.fps !== 30) {
    throw new AppError('Das Video für die Veröffentlichung muss 9:16 mit 30 fps sein.')
  }
  const mix = { ...plan.audio.mix, normalize: true }
  return { ...plan, srt: null, audio: { ...plan.audio, mix } }
}

interface FreezeRequest {
  upload: ClaimedUpload
  data: string
  slideCount: number
}

export async function freezeProjectVideo({ upload, data, slideCount }: FreezeRequest): Promise<FrozenVideo> {
  const plan = publicationPlan(upload.plan)
  if (plan.shots.some(({ slideIndex }) => slideIndex >= slideCount)) {
    throw new AppError(
      'Das Video-Projekt passt nicht mehr zu den Slides. Bitte das Video öffnen und erneut übernehmen.',
    )
  }
  const files: Record<string, string> = {}
  for (const name of requiredFiles(plan)) {
    const bytes = await readFile(join(upload.dir, name))
    if (!isPng(bytes)) throw new AppError('Ungültiges Bild im Video-Projekt.')
    files[name] = await storeAsset(data, bytes, '.png')
  }
  let voiceOver: StoredVoiceOver | null = null
  if (plan.audio.voiceOver) {
    const ext = extname(upload.voiceOverPath ?? '').toLowerCase()
    if (!upload.voiceOverPath || !Object.hasOwn(VOICE_OVER_TYPES, ext)) {
      throw new AppError('Voice-over nicht gefunden.')
    }
    voiceOver = { sha256: await storeAsset(data, await readFile(upload.voiceOverPath), ext), ext }
  }
  return { version: 1, plan, planHash: signatureOf(plan), files, voiceOver }
}

async function storeAsset(data: string, bytes: Buffer, extension: string): Promise<string> {
  const sha256 = digestOf(bytes)
  const path = join(assetFolder(data), sha256 + extension)
  // Before it is looked at: from now on, `removeAssets` leaves it alone.
  await utimes(path, new Date(), new Date()).catch(() => {})
  // Half a file, left by a full disk, would be in the way of every later film with this picture.
  const isStored = existsSync(path) && digestOf(await readFile(path)) === sha256
  if (!isStored) await writeFileAtomically(path, bytes, { flush: true })
  return sha256
}

function assetNames({ files, voiceOver }: FrozenVideo): string[] {
  const { sha256, ext } = recordOf(voiceOver)
  return [...Object.values(recordOf(files)).map((digest) => `${digest}.png`), `${sha256}${ext}`]
}

/** Removes what only these films need. A post that is being prepared may have taken over a file of theirs by now. */
export async function removeAssets(
  data: string,
  films: readonly FrozenVideo[],
  needed: readonly FrozenVideo[],
): Promise<void> {
  const kept = new Set(needed.flatMap(assetNames))
  for (const name of new Set(films.flatMap(assetNames))) {
    if (kept.has(name) || !assetForm.test(name)) continue
    const path = join(assetFolder(data), name)
    const { mtimeMs } = await stat(path).catch(() => ({ mtimeMs: Date.now() }))
    if (Date.now() - mtimeMs > beingPreparedMs) await rm(path, { force: true }).catch(() => {})
  }
}

interface CheckedProject {
  plan: CheckedPlan
  files: Record<string, string>
  voiceOver: StoredVoiceOver | null
}

function checkFrozen(video: unknown): CheckedProject {
  const { version, plan: storedPlan, planHash, files, voiceOver } = recordOf(video)
  const incomplete = new AppError('Das Video-Projekt der Freigabe ist unvollständig.')
  if (version !== 1 || !digestForm.test(textForm(planHash)) || !isRecord(files)) throw incomplete
  const plan = publicationPlan(storedPlan)
  if (signatureOf(plan) !== planHash) {
    throw new AppError('Das Video-Projekt der Freigabe wurde verändert.')
  }
  const names = requiredFiles(plan)
  const isWhole = names.every((name) => Object.hasOwn(files, name) && digestForm.test(textForm(files[name])))
  if (!isWhole || Object.keys(files).length !== names.length) throw incomplete
  const { sha256, ext } = recordOf(voiceOver)
  const hasVoice = digestForm.test(textForm(sha256)) && Object.hasOwn(VOICE_OVER_TYPES, textForm(ext))
  if (Boolean(plan.audio.voiceOver) !== Boolean(voiceOver) || (voiceOver && !hasVoice)) {
    throw new AppError('Das Voice-over der Freigabe fehlt.')
  }
  return {
    plan,
    files: files as Record<string, string>,
    voiceOver: voiceOver ? { sha256: textForm(sha256), ext: textForm(ext) } : null,
  }
}

function checkMusic(music: unknown): ReviewedMusic | null {
  if (music === null || music === undefined) return null
  const { id, assetPath, sha256, excerptStart = 0 } = recordOf(music)
  if (typeof assetPath !== 'string' || typeof sha256 !== 'string' || !digestForm.test(sha256)) {
    throw new AppError('Die freigegebene Musik ist unvollständig.')
  }
  if (typeof excerptStart !== 'number' || !Number.isFinite(excerptStart) || excerptStart < 0) {
    throw new AppError('Der Musik-Ausschnitt ist ungültig.')
  }
  return { ...recordOf(music), id, sha256, assetPath, excerptStart }
}

export interface ProjectRenderOptions extends ProjectRender {
  renderImpl?: typeof renderExport
  inspectImpl?: typeof inspectSlideshowVideo
}

/** The video of a frozen project. Made once for each track that it is posted with. */
export async function renderProjectVideo(request: ProjectRenderOptions): Promise<PublishingVideo> {
  const { outputRoot, video } = request
  const project = checkFrozen(video)
  const music = checkMusic(request.music)
  const { planHash } = video
  const { files, voiceOver } = project
  const { id, sha256, excerptStart } = music ?? {}
  const signature = signatureOf({
    version: PROJECT_VIDEO_VERSION,
    planHash,
    files,
    voiceOver,
    music: music ? { id, sha256, excerptStart } : null,
  })
  const finished = await intactRender(outputRoot, signature)
  if (finished) return finished
  return renderInto(join(outputRoot, signature), () => renderNew({ ...request, signature, project, music }))
}

interface NewRender extends Omit<ProjectRenderOptions, 'music'> {
  signature: string
  project: CheckedProject
  music: ReviewedMusic | null
}

async function renderNew({
  data,
  outputRoot,
  signature,
  project: { plan, files, voiceOver },
  music,
  video,
  onProgress = () => {},
  renderImpl = renderExport,
  inspectImpl = inspectSlideshowVideo,
}: NewRender): Promise<PublishingVideo> {
  const folder = join(outputRoot, signature)
  await makeFolder(folder)
  onProgress({ phase: 'render', completed: 0, total: plan.shots.length, reused: false })

  /** Copies a file whose content is known into the folder. */
  async function take(path: string, sha256: string, name: string, changed: string): Promise<string> {
    const bytes = await readApproved(path)
    if (digestOf(bytes) !== sha256) throw new AppError(changed)
    const copy = join(folder, name)
    await writeFile(copy, bytes, { mode: 0o600 })
    return copy
  }
  for (const [name, sha256] of Object.entries(files)) {
    const changed = 'Die Bilder des Video-Projekts wurden verändert. Nichts hochgeladen.'
    await take(join(assetFolder(data), `${sha256}.png`), sha256, name, changed)
  }
  let voiceOverPath: string | null = null
  if (voiceOver) {
    const { sha256, ext } = voiceOver
    const changed = 'Das Voice-over wurde verändert. Kein Upload.'
    voiceOverPath = await take(join(assetFolder(data), sha256 + ext), sha256, `voiceover${ext}`, changed)
  }
  let musicPath: string | null = null
  let musicRecord: JsonRecord | null = null
  if (music) {
    const { assetPath, sha256 } = music
    const name = `music${extname(assetPath).toLowerCase() || '.audio'}`
    musicPath = await take(assetPath, sha256, name, 'Das freigegebene Musik-Asset wurde geändert.')
    musicRecord = music
  } else if (!voiceOver) {
    musicPath = join(folder, 'original-music.wav')
    musicRecord = await writeOriginalMusic(musicPath, plan.durationMs / 1000)
  }
  const trackId = music ? textForm(music.id) : 'original'
  const excerptStartMs = Math.round((music?.excerptStart ?? 0) * 1000)
  const { videoPath } = await renderImpl({
    plan: { ...plan, audio: { ...plan.audio, music: musicPath ? { trackId, excerptStartMs } : null } },
    dir: folder,
    musicPath,
    voiceOverPath,
    encoder: 'libx264',
    onProgress,
  })
  const qa = await inspectImpl(videoPath, { duration: plan.durationMs / 1000 })
  return keepRender(folder, {
    pending: videoPath,
    version: PROJECT_VIDEO_VERSION,
    signature,
    inputs: { planHash: video.planHash, files, voiceOver, music: musicRecord },
    qa,
  })
}

const digestOf = (bytes: Buffer) => createHash('sha256').update(bytes).digest('hex')
