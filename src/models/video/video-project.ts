import { deepFreeze } from '../core/deep-freeze.ts'
import { recordOf, recordsOf } from '../core/json.ts'
import { textForm } from '../core/text.ts'
import { type CaptionAnimation, type TextStyle, textStyle } from './text-styles.ts'
import { defaultTransitionMs, type TransitionId } from './video-transitions.ts'

// The one record a draft's video is made from. Times are whole milliseconds. The track has no gaps: where a
// shot starts follows from the ones before it. A project is never changed in place, only through `commit`.

export const VIDEO_PROJECT_SCHEMA = 'radarez-video-project'
export const VIDEO_PROJECT_VERSION = 1
export const SHOT_MIN_MS = 500
export const SHOT_MAX_MS = 30_000
export const PROJECT_MAX_MS = 180_000
/** Of a recording. */
export const VOICE_OVER_MAX_BYTES = 80_000_000
export const MOST_CAPTIONS = 2000
/** Letters of one caption. */
export const CAPTION_LENGTH = 300
export const MAX_SHOTS = 70
export const MOST_GONE_SLIDES = 35
export const FADE_MAX_MS = 3000
export const DEFAULT_SLIDE_MS = 3000

export const CAPTION_MODES = Object.freeze(['line', 'word', 'karaoke'] as const)
export const CAPTION_SOURCES = Object.freeze(['slides', 'voiceover', 'srt'] as const)

export const EXPORT_PRESETS = deepFreeze({
  tiktok: { id: 'tiktok', width: 1080, height: 1920, label: 'TikTok 9:16' },
  instagram: { id: 'instagram', width: 1080, height: 1350, label: 'Instagram 4:5' },
} as const)

export type CaptionMode = (typeof CAPTION_MODES)[number]
export type CaptionSource = (typeof CAPTION_SOURCES)[number]
export type ExportPreset = keyof typeof EXPORT_PRESETS

/** A stretch of the film that shows one slide, with the transition at its end. */
export interface Shot {
  id: string
  /** Zero-based position of its slide in the draft. */
  slideIndex: number
  /** Names that slide for as long as it lives; its text animations are found by it. */
  slideKey: string
  durationMs: number
  /** Into the next shot; always a cut on the last one. */
  transition: TransitionId
  transitionMs: number
}

export interface CaptionWord {
  text: string
  startMs: number
  endMs: number
}

export type CaptionStylePatch = Partial<Omit<TextStyle, 'id' | 'label'>>

interface CaptionText {
  id: string
  startMs: number
  endMs: number
  text: string
  words: CaptionWord[]
  style?: CaptionStylePatch
}

/** Follows its slide: times count from the start of the shot. */
export interface ShotCaption extends CaptionText {
  anchor: 'shot'
  shotId: string
  /** Length of the slide's run of shots when the captions were laid out; 0 when nobody noted it. */
  spanMs: number
  /** Names what the slide said then. */
  saidKey?: string
}

/** Follows the sound: times count from the start of the film. */
export interface AudioCaption extends CaptionText {
  anchor: 'audio'
}

export type CaptionItem = ShotCaption | AudioCaption

export interface CaptionSettings {
  enabled: boolean
  source: CaptionSource | null
  mode: CaptionMode
  wordsPerLine: number
  highlightKeywords: boolean
  styleId: string
  animation: { preset: CaptionAnimation; durationMs: number }
  items: CaptionItem[]
}

export interface AnimationSlot {
  preset: string
  durationMs: number
  easing?: 'gentle' | 'snappy' | 'linear'
  intensity?: number
}

export interface AnimationSlots {
  in?: AnimationSlot
  out?: AnimationSlot
  loop?: AnimationSlot
}

/** A slide as it was when the project last met its slideshow. One without a shot was taken out of the film. */
export interface KnownSlide {
  key: string
  /** The beginning of what it says. */
  text: string
  /** Hashes of its pictures and of everything about it. */
  picture: string
  look: string
}

/** A slide that was deleted, with what the film had of it. */
export interface GoneSlide {
  slide: KnownSlide
  /**
   * With their places in the film, null where that was in the slideshow's order, and the transition into them, which ends
   * with the last one.
   */
  shots: { at: number | null; shot: Shot; into: TransitionId }[]
  captions: CaptionItem[]
  /** Its captions had been taken away, while other slides had some. */
  isSilent?: true
}

/** By the key of a slide, then by layer: `title`, `body` or the id of a text layer. */
export type TextAnimations = Record<string, Record<string, AnimationSlots>>

export interface ProjectMusic {
  trackId: string
  excerptStartMs: number
}

export interface ProjectVoiceOver {
  fileId: string
  name: string
  durationMs: number
  offsetMs: number
  /** Where the interface can play it. */
  media: string | null
  /** What the slides said when it was added. */
  said?: string
}

export interface ProjectBeats {
  bpm: number
  /** Names the audio the beats were measured from. */
  sourceKey: string
  markersMs: number[]
}

export interface AudioMix {
  musicDb: number
  voiceDb: number
  normalize: boolean
}

export interface ProjectFades {
  videoInMs: number
  videoOutMs: number
  audioInMs: number
  audioOutMs: number
}

export interface VideoProject {
  schema: typeof VIDEO_PROJECT_SCHEMA
  version: typeof VIDEO_PROJECT_VERSION
  revision: number
  shots: Shot[]
  /** In the order of the slideshow. Projects of earlier versions have none. */
  slides?: KnownSlide[]
  /** The last one at the end. */
  gone?: GoneSlide[]
  captions: CaptionSettings
  textAnimations: TextAnimations
  styles: { caption: Record<string, CaptionStylePatch> }
  audio: {
    music: ProjectMusic | null
    voiceOver: ProjectVoiceOver | null
    /** No music under the voice. Without a voice, it means nothing. */
    voiceAlone?: true
    beats: ProjectBeats | null
    mix: AudioMix
  }
  export: { preset: ExportPreset; fps: 30 | 60; srt: boolean }
  fades: ProjectFades
}

export function emptyProject(): VideoProject {
  return {
    schema: VIDEO_PROJECT_SCHEMA,
    version: VIDEO_PROJECT_VERSION,
    revision: 0,
    shots: [],
    captions: {
      enabled: false,
      source: null,
      mode: 'line',
      wordsPerLine: 4,
      highlightKeywords: true,
      styleId: 'calm',
      animation: { preset: 'fade', durationMs: 250 },
      items: [],
    },
    textAnimations: {},
    styles: { caption: {} },
    audio: {
      music: null,
      voiceOver: null,
      beats: null,
      mix: { musicDb: 0, voiceDb: 0, normalize: true },
    },
    export: { preset: 'tiktok', fps: 30, srt: false },
    fades: { videoInMs: 0, videoOutMs: 0, audioInMs: 300, audioOutMs: 300 },
  }
}

/** The only way a project changes: one revision further, and the film still ends without a transition. */
export function commit(project: VideoProject, changes: Partial<VideoProject>): VideoProject {
  const next = { ...project, ...changes, revision: project.revision + 1 }
  return { ...next, shots: endingWithCut(next.shots) }
}

export function endingWithCut(shots: Shot[]): Shot[] {
  const last = shots.at(-1)
  return !last || last.transition === 'cut' ? shots : [...shots.slice(0, -1), { ...last, transition: 'cut' }]
}

export interface PlacedShot extends Shot {
  index: number
  startMs: number
  endMs: number
}

export function shotLayout(project: Pick<VideoProject, 'shots'>): PlacedShot[] {
  let startMs = 0
  return project.shots.map((shot, index) => {
    const placed = { ...shot, index, startMs, endMs: startMs + shot.durationMs }
    startMs = placed.endMs
    return placed
  })
}

export function projectDurationMs(project: Pick<VideoProject, 'shots'>): number {
  return project.shots.reduce((total, { durationMs }) => total + durationMs, 0)
}

/** On the clock of the film: those of a recording count from where it begins. */
export function beatsOf({ audio: { beats, voiceOver } }: Pick<VideoProject, 'audio'>): number[] {
  const isRecording = voiceOver && beats?.sourceKey === `${voiceOver.fileId}:0`
  const startMs = isRecording ? voiceOver.offsetMs : 0
  return beats?.markersMs.map((beat) => beat + startMs) ?? []
}

/** How long the transition at the end of a shot really lasts: it always leaves something of the shot. */
export function transitionTailMs(shot: Shot | null | undefined): number {
  if (!shot || shot.transition === 'cut') return 0
  const wanted = shot.transitionMs || defaultTransitionMs(shot.transition)
  return Math.max(0, Math.min(wanted, shot.durationMs - 100))
}

/** The library's style, with the project's changes to it and the caption's own over them. */
export function captionStyleOf(
  project: Pick<VideoProject, 'captions' | 'styles'>,
  caption?: CaptionItem | null,
): TextStyle {
  const library = textStyle(project.captions.styleId)
  return { ...library, ...project.styles.caption[project.captions.styleId], ...caption?.style }
}

/** Names what a slide says: its texts, not its picture or its look. */
export function slideFingerprint(slide: unknown): string {
  const { title, body, layers } = recordOf(slide)
  const layerTexts = recordsOf(layers)
    .filter(({ type }) => type === 'text')
    .map(({ text }) => textForm(text))
  return textKey([textForm(title), textForm(body), layerTexts.join('\0')].join('\0'))
}

/** Short, and the same for the same text. */
export function textKey(text: string): string {
  let hash = 2_166_136_261
  for (let index = 0; index < text.length; index++) {
    hash = Math.imul(hash ^ text.charCodeAt(index), 16_777_619)
  }
  return (hash >>> 0).toString(36)
}

let madeIds = 0

export function makeId(prefix = 'id'): string {
  madeIds = (madeIds + 1) % 1_000_000
  const random = Math.floor(Math.random() * 1296)
  return `${prefix}-${[Date.now(), madeIds, random].map((part) => part.toString(36)).join('')}`
}

/**
 * For what a film takes over from its slides by itself: every window that does so gives it the same id, by which their
 * edits meet again.
 */
export function freeId(wanted: string, taken: Set<string>): string {
  let id = wanted
  for (let copy = 2; taken.has(id); copy++) id = `${wanted}-${copy}`
  taken.add(id)
  return id
}
