import { saysOtherThings } from '../core/shared-words.ts'
import { spokenText } from './captions/caption-text.ts'
import {
  type AudioMix,
  EXPORT_PRESETS,
  type ExportPreset,
  PROJECT_MAX_MS,
  type ProjectFades,
  type ProjectMusic,
  projectDurationMs,
  type VideoProject,
} from './video-project.ts'
import { type PlanShot, planShots } from './video-timeline.ts'

export { timelineFrames as shotFrames, timelineTotalFrames as totalFrames } from './video-timeline.ts'

/** The same picture over the slides for a number of frames; no file where there is nothing over them. */
export interface OverlayRun {
  file: string | null
  frames: number
}

/** What the service is asked to render. */
export interface ExportPlan {
  version: 1
  preset: ExportPreset
  width: number
  height: number
  fps: number
  shots: Omit<PlanShot, 'id'>[]
  fades: ProjectFades
  audio: {
    music: ProjectMusic | null
    voiceOver: { fileId: string; offsetMs: number } | null
    mix: AudioMix
  }
  overlay: OverlayRun[] | null
  srt: string | null
}

export function exportPlan(
  project: VideoProject,
  { overlay = null, srt = null }: { overlay?: OverlayRun[] | null; srt?: string | null } = {},
): ExportPlan {
  const { id: preset, width, height } = EXPORT_PRESETS[project.export.preset] ?? EXPORT_PRESETS.tiktok
  const { music, voiceOver, mix } = project.audio
  return {
    version: 1,
    preset,
    width,
    height,
    fps: project.export.fps,
    shots: planShots(project).map(({ id, ...shot }) => shot),
    fades: project.fades,
    audio: {
      music,
      voiceOver: voiceOver && { fileId: voiceOver.fileId, offsetMs: voiceOver.offsetMs },
      mix,
    },
    overlay,
    srt,
  }
}

/** The form in which a project goes into a post. */
export function publicationProject(project: VideoProject): VideoProject {
  return { ...project, export: { preset: 'tiktok', fps: 30, srt: false } }
}

export interface SizeQuestion {
  durationMs: number
  fps?: number
  width?: number
  height?: number
  /** Moving texts take more room. */
  motion?: boolean
}

export function estimateBytes({
  durationMs,
  fps = 30,
  width = 1080,
  height = 1920,
  motion = false,
}: SizeQuestion): number {
  const videoKbit = 4400 * ((width * height) / 2_073_600) * Math.sqrt(fps / 30) * (motion ? 1.6 : 1)
  const audioKbit = 192
  return Math.round(((durationMs / 1000) * (videoKbit + audioKbit) * 1000) / 8)
}

export interface PreflightIssue {
  kind: string
  /** A block keeps the export from starting, a warning doesn't. */
  level: 'block' | 'warn'
  message: string
  slideIndex?: number
}

export interface AnimationWarning {
  kind: string
  message: string
  slideIndex?: number
}

export interface PreflightFacts {
  /** Indices of slides. */
  missingImages?: readonly number[]
  musicReady?: boolean
  voiceOverReady?: boolean
  animationWarnings?: readonly AnimationWarning[]
  captionWarnings?: readonly unknown[]
  /** Slides that were corrected after somebody wrote on their captions. */
  outdatedCaptions?: readonly number[]
}

/** Instagram refuses shorter ones, without a word that would reach their owner. */
const shortestReelMs = 3000
/** A voice-over may end a little after the picture. */
const voiceOverGraceMs = 500

export function preflight(
  project: VideoProject,
  slides: readonly unknown[],
  {
    missingImages = [],
    musicReady = true,
    voiceOverReady = true,
    animationWarnings = [],
    captionWarnings = [],
    outdatedCaptions = [],
  }: PreflightFacts = {},
): PreflightIssue[] {
  const { shots, captions, audio } = project
  const durationMs = projectDurationMs(project)
  const issues: PreflightIssue[] = []
  const block = (kind: string, message: string) => issues.push({ kind, level: 'block', message })
  const warn = (kind: string, message: string) => issues.push({ kind, level: 'warn', message })

  if (shots.length < 2) block('shots', 'Mindestens 2 Slides.')
  if (durationMs > PROJECT_MAX_MS) block('length', 'Höchstens 180 Sekunden.')
  if (durationMs < shortestReelMs) warn('short', 'Instagram nimmt Reels erst ab 3 Sekunden an.')
  for (const slideIndex of missingImages) {
    issues.push({ kind: 'image', level: 'block', message: 'Bild fehlt.', slideIndex })
  }
  if (!musicReady) block('music', 'Musik lädt noch.')
  if (audio.voiceOver) {
    if (!voiceOverReady) block('voiceover', 'Voice-over fehlt.')
    const endMs = audio.voiceOver.offsetMs + audio.voiceOver.durationMs
    if (endMs > durationMs + voiceOverGraceMs) {
      warn('voiceover-long', 'Voice-over ist länger als das Video.')
    }
    const { said } = audio.voiceOver
    if (said && saysOtherThings(said, spokenText(slides))) {
      warn('voiceover-old', 'Deine Aufnahme ist älter als diese Slides.')
    }
  }
  if (captions.enabled && captions.items.length === 0) warn('captions', 'Keine Untertitel.')
  if (captionWarnings.length > 0) warn('caption-fast', 'Einige Untertitel sind sehr kurz.')
  for (const slideIndex of outdatedCaptions) {
    issues.push({
      kind: 'caption-old',
      level: 'warn',
      message: 'Untertitel sagen noch etwas anderes.',
      slideIndex,
    })
  }
  for (const { kind, message, slideIndex } of animationWarnings) {
    issues.push({
      kind: `anim-${kind}`,
      level: 'warn',
      message,
      ...(slideIndex === undefined ? {} : { slideIndex }),
    })
  }
  if (new Set(shots.map(({ slideIndex }) => slideIndex)).size < slides.length) {
    warn('unused', 'Nicht alle Slides sind im Video.')
  }
  return issues
}
