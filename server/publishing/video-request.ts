import { AppError } from '../../src/models/core/app-error.ts'
import { isRecord, type JsonRecord } from '../../src/models/core/json.ts'
import { textForm } from '../../src/models/core/text.ts'
import type { FrozenVideo, LicensedMusic } from '../../src/models/publishing/publication-record.ts'
import {
  slideshowTiming,
  type TimedSlide,
  totalSlideshowDuration,
  VIDEO_MAX_TOTAL_SECONDS,
} from '../../src/models/video/slide-timing.ts'
import type { VideoServices } from './video-services.ts'

/** The video side of a publication: its Short, or the video of its reel. */
export interface VideoRequest {
  videoProject?: FrozenVideo
  youtubeMusic?: LicensedMusic
  youtubeChannelId?: string
  youtubeStartPolicy?: 'after-social-attempts'
  timeline: TimedSlide[]
}

interface VideoRequestOptions {
  input: JsonRecord
  slides: readonly unknown[]
  needsVideo: boolean
  youtubeEnabled: boolean
  video: VideoServices
}

export async function readVideoRequest({
  input,
  slides,
  needsVideo,
  youtubeEnabled,
  video,
}: VideoRequestOptions): Promise<VideoRequest> {
  const exportId = textForm(input.videoExportId)
  const videoProject = needsVideo && exportId ? await video.freezeUpload(exportId, slides.length) : undefined
  if (needsVideo && !videoProject) assertShortEnough(slides)
  const selection = musicSelection(input, videoProject)
  const youtubeMusic = needsVideo && selection ? await resolveMusic(selection, video) : undefined
  const youtubeStartPolicy =
    needsVideo && input.youtubeStartPolicy === 'after-social-attempts' ? 'after-social-attempts' : undefined
  const youtubeChannelId = textForm(input.youtubeChannelId).trim()
  if (youtubeEnabled && !/^[A-Za-z0-9_-]{10,80}$/.test(youtubeChannelId)) {
    throw new AppError('Wähle einen gültigen YouTube-Kanal.')
  }
  return {
    ...(videoProject ? { videoProject } : {}),
    ...(youtubeMusic ? { youtubeMusic } : {}),
    ...(youtubeEnabled ? { youtubeChannelId } : {}),
    ...(youtubeStartPolicy ? { youtubeStartPolicy } : {}),
    // Also for photos alone: an invalid duration must not wait for a later video to be found.
    timeline: slideshowTiming(slides),
  }
}

export function assertShortEnough(slides: readonly unknown[]): void {
  const seconds = totalSlideshowDuration(slideshowTiming(slides))
  if (seconds <= VIDEO_MAX_TOTAL_SECONDS) return
  throw new AppError(
    `Der YouTube Short würde ${seconds} Sekunden dauern. Kürze die Texte oder verringere die Slide-Anzahl auf höchstens ${VIDEO_MAX_TOTAL_SECONDS} Sekunden Lesedauer.`,
  )
}

export interface MusicRequest {
  trackId: string
  excerptStart?: unknown
}

/** The track of the video project counts; another one in the request would be a misunderstanding. */
function musicSelection(input: JsonRecord, project: FrozenVideo | undefined): MusicRequest | null {
  const isNamed = input.youtubeMusicTrackId !== undefined && input.youtubeMusicTrackId !== null
  const trackId = textForm(input.youtubeMusicTrackId).trim()
  const audio = isRecord(project?.plan) && isRecord(project.plan.audio) ? project.plan.audio : {}
  const music = isRecord(audio.music) ? audio.music : null
  const projectTrack = textForm(music?.trackId).trim()
  if (project && isNamed && trackId !== projectTrack) {
    throw new AppError('Die Musik ist im Video-Projekt festgelegt. Bitte dort ändern.')
  }
  if (projectTrack) return { trackId: projectTrack, excerptStart: Number(music?.excerptStartMs ?? 0) / 1000 }
  return isNamed && !project ? { trackId, excerptStart: input.youtubeMusicExcerptStart } : null
}

const licenceFields = [
  'title',
  'artist',
  'sourceUrl',
  'license',
  'licenseUrl',
  'attribution',
  'sha256',
  'assetPath',
] as const satisfies readonly (keyof LicensedMusic)[]

/** Finds a track and makes sure that its licence is complete and its excerpt lies within it. */
export async function resolveMusic(
  { trackId, excerptStart }: MusicRequest,
  video: VideoServices,
): Promise<LicensedMusic> {
  if (!trackId) throw new AppError('Wähle für den neuen YouTube Short einen lizenzierten Musiktitel.')
  const isStartNamed = excerptStart !== undefined && excerptStart !== null
  if (isStartNamed && !isPosition(excerptStart)) {
    throw new AppError('Der Musik-Ausschnitt muss eine gültige Position ab 0 Sekunden sein.')
  }
  const selection = { trackId, ...(isStartNamed ? { excerptStart: Number(excerptStart) } : {}) }
  const music = await video.resolveMusic(selection)
  if (music?.id !== trackId || !licenceFields.every((field) => typeof music[field] === 'string')) {
    throw new AppError('Der ausgewählte YouTube-Titel ist nicht vollständig lizenziert.')
  }
  const { duration, excerptStart: start } = music
  const isInside = duration === undefined || (Number.isFinite(duration) && duration > 0 && duration > start)
  if (!isPosition(start) || !isInside) {
    throw new AppError('Der Musik-Ausschnitt liegt außerhalb des geprüften Titels.')
  }
  if (isStartNamed && start !== excerptStart) {
    throw new AppError('Der Musik-Ausschnitt konnte nicht exakt aus dem geprüften Katalog übernommen werden.')
  }
  return music
}

function isPosition(value: unknown): value is number {
  return typeof value === 'number' && Number.isFinite(value) && value >= 0
}
