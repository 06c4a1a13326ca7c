import { AppError } from '../models/core/app-error.ts'
import type { Slide } from '../models/slide/slide-types.ts'
import { outdatedCaptionSlides } from '../models/video/captions/followed-captions.ts'
import { resolveCaptions } from '../models/video/captions/resolved-captions.ts'
import { subtitleFile } from '../models/video/captions/srt.ts'
import { exportPlan, type OverlayRun, preflight, publicationProject } from '../models/video/export-plan.ts'
import { postedFilm } from '../models/video/posted-film.ts'
import { normalizeProject } from '../models/video/project-normalizer.ts'
import { slideRuns } from '../models/video/text-animation.ts'
import { animatedLayers, createFrameReader, overlayRuns } from '../models/video/video-frame.ts'
import {
  EXPORT_PRESETS,
  type ProjectVoiceOver,
  projectDurationMs,
  type VideoProject,
} from '../models/video/video-project.ts'
import { releaseCanvas, sizedContext } from '../render/canvas.ts'
import { encodePicture } from '../render/encode-picture.ts'
import { requireStickers } from '../render/extra-layers.ts'
import { loadCaptionFonts } from '../render/video/captions.ts'
import { prepareSlideAssets, type SlideLook } from '../render/video/slide-assets.ts'
import { drawOverlay } from '../render/video/video-renderer.ts'
import { endOfWork, isGone } from './follow-work.ts'
import {
  cancelExport,
  createExport,
  type ExportJob,
  type ExportResult,
  exportStatus,
  loadProject,
  startExport,
  uploadExportFile,
} from './video-studio-client.ts'

export interface ExportProgress {
  phase: 'slides' | 'overlay' | 'render'
  completed: number
  total: number
}

export interface ExportRun extends SlideLook {
  project: VideoProject
  onProgress?: (progress: ExportProgress) => void
  isCancelled?: () => boolean
}

const POLL_MS = 700
export const INTERRUPTED = 'Der Export wurde unterbrochen. Starte ihn noch einmal.'
const NO_LONGER_THERE = 'Das fertige Video ist nicht mehr da. Exportiere es noch einmal.'

const cancelled = () => new AppError('cancelled', { code: 'cancelled' })

/** Whether somebody ended the run: nothing went wrong then. */
export const wasCancelled = (error: unknown): boolean =>
  error instanceof AppError && error.code === 'cancelled'

/** Equal overlays share one picture, however far apart they stand. */
function overlayFiles(project: VideoProject): {
  runs: OverlayRun[] | null
  firstShownMs: Map<string, number>
} {
  const files = new Map<string, string>()
  const firstShownMs = new Map<string, number>()
  const runs = overlayRuns(project, project.export.fps).map(({ key, empty, frames, tMs }) => {
    if (empty) return { file: null, frames }
    const file = files.get(key) ?? `o-${files.size + 1}.png`
    if (!files.has(key)) firstShownMs.set(file, tMs)
    files.set(key, file)
    return { file, frames }
  })
  return { runs: files.size > 0 ? runs : null, firstShownMs }
}

async function pngOf(canvas: OffscreenCanvas): Promise<Blob> {
  const png = await encodePicture(canvas).catch((cause: unknown) => {
    throw new AppError('PNG', { cause })
  })
  if (!png) throw new AppError('PNG')
  return png
}

/** Draws every picture that an export needs with the preview's own code, and brings them to the service. */
export async function uploadExportFrames({
  project,
  onProgress,
  isCancelled = () => false,
  ...look
}: ExportRun): Promise<ExportJob> {
  await requireStickers(look.slides)
  const { width, height, id: preset } = EXPORT_PRESETS[project.export.preset]
  const { runs, firstShownMs } = overlayFiles(project)
  const captions = project.captions.enabled ? resolveCaptions(project) : []
  const job = await createExport(exportPlan(project, { overlay: runs, srt: subtitleFile(project) }))

  let completed = 0
  const upload = async (phase: 'slides' | 'overlay', name: string, canvas: OffscreenCanvas) => {
    await uploadExportFile(job.id, name, await pngOf(canvas))
    completed++
    onProgress?.({ phase, completed, total: job.files.length + 1 })
  }
  const canvas = sizedContext(new OffscreenCanvas(1, 1), width, height)
  const picture = canvas.canvas as OffscreenCanvas
  try {
    const assets = await prepareSlideAssets({
      ...look,
      project,
      preset,
      animated: animatedLayers(project),
      isCancelled,
      onSlide: (index, base) => upload('slides', `base-${index}.png`, base),
    })
    if (!assets || isCancelled()) throw cancelled()
    if (runs?.some(({ file }) => !file)) await upload('overlay', 'empty.png', picture)
    await loadCaptionFonts(project, captions)
    const readFrame = createFrameReader(project, { captions })
    for (const [name, shownMs] of firstShownMs) {
      if (isCancelled()) throw cancelled()
      canvas.clearRect(0, 0, width, height)
      drawOverlay(canvas, readFrame(shownMs), project, assets, { width, height })
      await upload('overlay', name, picture)
    }
  } catch (error) {
    // What was uploaded is of no use to anybody.
    void cancelExport(job.id).catch(() => {})
    throw error
  } finally {
    releaseCanvas(picture)
  }
  return job
}

export type FinishedExport = ExportResult & { id: string }

/** Makes the video of a project, from the first picture to the finished file. */
export async function runExport(run: ExportRun): Promise<FinishedExport> {
  const { onProgress, isCancelled = () => false } = run
  const { id } = await uploadExportFrames(run)
  const clearAway = () => cancelExport(id).catch(() => {})
  await startExport(id).catch(async (refusal) => {
    await clearAway()
    throw refusal
  })
  const ended = await endOfWork({
    read: () => exportStatus(id),
    take({ status, result, progress }) {
      if (status === 'failed' || (status === 'done' && result)) return true
      onProgress?.({ phase: 'render', completed: progress?.completed ?? 0, total: progress?.total || 1 })
      return false
    },
    isWaiting: () => !isCancelled(),
    everyMs: POLL_MS,
  }).catch((cause) => {
    // The service has started anew meanwhile.
    throw isGone(cause) ? new AppError(INTERRUPTED, { cause }) : cause
  })
  if (!ended) {
    await clearAway()
    throw cancelled()
  }
  if (!ended.result) throw new AppError(ended.error || 'Export fehlgeschlagen.')
  return { id, ...ended.result }
}

/** Fails when a finished video can't be fetched any more: the service keeps it for some hours, until it ends. */
export async function checkExport(id: string): Promise<void> {
  await exportStatus(id).catch((cause) => {
    throw isGone(cause) ? new AppError(NO_LONGER_THERE, { cause }) : cause
  })
}

type LoadProject = (draftId: string) => Promise<VideoProject | null>

/** The draft's video as a post takes it; null when the draft has none. */
async function projectForPublication(
  draftId: string | null | undefined,
  slides: readonly Slide[],
  load: LoadProject,
): Promise<VideoProject | null> {
  const stored = draftId ? await load(draftId) : null
  const project = stored && publicationProject(normalizeProject(stored, slides))
  return project && project.shots.length >= 2 ? project : null
}

/** The video that was made in the studio, as a post of its draft would have it. */
export interface OwnVideo {
  revision: number
  durationMs: number
  music: PublicationVideo['music']
  voiceOver: ProjectVoiceOver | null
  /** What an export would warn of. German. */
  warnings: readonly string[]
  /** Places of the slides, in the order in which it shows them. */
  shown: readonly number[]
}

/** Null when the draft has none. */
export async function findOwnVideo({
  draftId,
  slides,
  load = loadProject,
}: {
  draftId: string | null | undefined
  slides: readonly Slide[]
  load?: LoadProject
}): Promise<OwnVideo | null> {
  const project = await projectForPublication(draftId, slides, load)
  if (!project) return null
  const outdatedCaptions = project.captions.enabled ? outdatedCaptionSlides(project, slides) : []
  const warnings = preflight(project, slides, { outdatedCaptions }).filter(({ level }) => level === 'warn')
  return {
    revision: project.revision,
    durationMs: projectDurationMs(project),
    music: musicOf(project),
    voiceOver: project.audio.voiceOver,
    warnings: [...new Set(warnings.map(({ message }) => message))],
    shown: slideRuns(project).map(({ slideIndex }) => slideIndex),
  }
}

const musicOf = ({ audio: { music } }: VideoProject): PublicationVideo['music'] =>
  music && { trackId: music.trackId, excerptStart: music.excerptStartMs / 1000 }

/** What a post needs of a video: the pictures wait with the service under this id. */
export interface PublicationVideo {
  exportId: string
  /** Names the film that they show. */
  filmName: string
  music: { trackId: string; excerptStart: number } | null
}

/** Uploads the draft's own video for a post, without rendering it. Null when the draft has none. */
export async function preparePublicationVideo(
  request: {
    draft: SlideLook & { id: string | null | undefined }
    /** The revision that its person has confirmed. Without one, the latest goes out. */
    seen?: number
    load?: LoadProject
  } & Pick<ExportRun, 'onProgress' | 'isCancelled'>,
): Promise<PublicationVideo | null> {
  const { draft, seen, load = loadProject, ...run } = request
  const { id: draftId, ...look } = draft
  const project = await projectForPublication(draftId, look.slides, load)
  if (!project) return null
  if (seen !== undefined && project.revision !== seen) {
    throw new AppError('Der Entwurf wurde nach der Textfreigabe geändert. Bitte erneut prüfen.')
  }
  const { id } = await uploadExportFrames({ ...look, ...run, project })
  const present = await projectForPublication(draftId, look.slides, load)
  if (present?.revision === project.revision) {
    const filmName = postedFilm(project, { slides: [...look.slides] })
    return { exportId: id, filmName, music: musicOf(project) }
  }
  // Another window has changed it while it was drawn.
  void cancelExport(id).catch(() => {})
  return preparePublicationVideo(request)
}
