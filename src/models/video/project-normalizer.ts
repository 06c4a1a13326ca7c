import { isRecord, type JsonRecord, listOf, recordOf, recordsOf } from '../core/json.ts'
import { clamp, isFiniteNumber } from '../core/numbers.ts'
import { textForm } from '../core/text.ts'
import { projectFromSlides, reconcileWithSlides } from './project-reconcile.ts'
import { CAPTION_ANIMATIONS, CAPTION_BOXES, isTextStyle } from './text-styles.ts'
import {
  type AnimationSlot,
  type AnimationSlots,
  CAPTION_LENGTH,
  CAPTION_MODES,
  CAPTION_SOURCES,
  type CaptionItem,
  type CaptionSettings,
  type CaptionStylePatch,
  type CaptionWord,
  EXPORT_PRESETS,
  type ExportPreset,
  emptyProject,
  endingWithCut,
  FADE_MAX_MS,
  type GoneSlide,
  type KnownSlide,
  MAX_SHOTS,
  MOST_CAPTIONS,
  MOST_GONE_SLIDES,
  makeId,
  PROJECT_MAX_MS,
  SHOT_MAX_MS,
  SHOT_MIN_MS,
  type Shot,
  type TextAnimations,
  VIDEO_PROJECT_SCHEMA,
  VIDEO_PROJECT_VERSION,
  type VideoProject,
} from './video-project.ts'
import {
  clampTransitionMs,
  DEFAULT_TRANSITION,
  defaultTransitionMs,
  isTransition,
} from './video-transitions.ts'

const longestTimeMs = 3_600_000

/**
 * A user's own work is repaired, never refused: whatever was stored or sent becomes a valid project. With
 * slides, its shots are attached to them again.
 */
export function normalizeProject(input: unknown, slides?: readonly object[] | null): VideoProject {
  if (!isRecord(input) || input.schema !== VIDEO_PROJECT_SCHEMA) {
    return slides ? projectFromSlides(slides) : emptyProject()
  }
  const project: VideoProject = {
    schema: VIDEO_PROJECT_SCHEMA,
    version: VIDEO_PROJECT_VERSION,
    revision: whole(input.revision, 0, 1_000_000_000),
    shots: endingWithCut(listOf(input.shots).slice(0, MAX_SHOTS).flatMap(normalizeShot)),
    ...(Array.isArray(input.slides) ? { slides: input.slides.slice(0, MAX_SHOTS).map(normalizeKnown) } : {}),
    ...(Array.isArray(input.gone) ? { gone: input.gone.slice(-MOST_GONE_SLIDES).map(normalizeGone) } : {}),
    captions: normalizeCaptions(input.captions),
    textAnimations: normalizeAnimations(input.textAnimations),
    styles: { caption: normalizeProjectStyles(recordOf(input.styles).caption) },
    audio: normalizeAudio(input.audio),
    export: normalizeExport(input.export),
    fades: normalizeFades(input.fades),
  }
  return slides ? reconcileWithSlides(project, slides) : project
}

/** What is no number counts as 0, so it becomes the minimum where that is higher. */
function whole(value: unknown, min: number, max: number): number {
  return clamp(Math.round(Number(value)) || 0, min, max)
}

function timeMs(value: unknown): number {
  return whole(value, 0, longestTimeMs)
}

function oneOf<Choice>(choices: readonly Choice[], value: unknown): Choice | undefined {
  return choices.find((choice) => choice === value)
}

function storedId(value: unknown, prefix: string): string {
  return typeof value === 'string' && value !== '' ? value.slice(0, 60) : makeId(prefix)
}

function normalizeShot(value: unknown): Shot[] {
  const { id, slideIndex, slideKey, durationMs, transition, transitionMs } = recordOf(value)
  if (!Number.isInteger(slideIndex) || Number(slideIndex) < 0) return []
  const known = isTransition(transition) ? transition : DEFAULT_TRANSITION
  return [
    {
      id: storedId(id, 'shot'),
      slideIndex: Number(slideIndex),
      slideKey: typeof slideKey === 'string' ? slideKey.slice(0, 20) : '',
      durationMs: whole(durationMs, SHOT_MIN_MS, SHOT_MAX_MS),
      transition: known,
      transitionMs: clampTransitionMs(transitionMs ?? defaultTransitionMs(known)),
    },
  ]
}

function normalizeKnown(value: unknown): KnownSlide {
  const { key, text, picture, look } = recordOf(value)
  return {
    key: textForm(key).slice(0, 20),
    text: textForm(text).slice(0, 600),
    picture: textForm(picture).slice(0, 20),
    look: textForm(look).slice(0, 20),
  }
}

function normalizeGone(value: unknown): GoneSlide {
  const { slide, shots, captions, isSilent } = recordOf(value)
  return {
    slide: normalizeKnown(slide),
    shots: recordsOf(shots)
      .slice(0, MAX_SHOTS)
      .flatMap(({ at, shot, into }) =>
        normalizeShot(shot).map((own) => ({
          at: at === null ? null : whole(at, 0, MAX_SHOTS),
          shot: own,
          into: isTransition(into) ? into : 'cut',
        })),
      ),
    captions: normalizeItems(captions),
    ...(isSilent === true ? { isSilent } : {}),
  }
}

const normalizeItems = (value: unknown): CaptionItem[] =>
  listOf(value)
    .slice(0, MOST_CAPTIONS)
    .flatMap((item) => normalizeCaption(item) ?? [])

function normalizeCaptions(value: unknown): CaptionSettings {
  const captions = recordOf(value)
  const animation = recordOf(captions.animation)
  const animationIds = CAPTION_ANIMATIONS.map(({ id }) => id)
  return {
    enabled: captions.enabled === true,
    source: oneOf(CAPTION_SOURCES, captions.source) ?? null,
    mode: oneOf(CAPTION_MODES, captions.mode) ?? 'line',
    wordsPerLine: whole(captions.wordsPerLine ?? 4, 1, 8),
    highlightKeywords: captions.highlightKeywords !== false,
    styleId: isTextStyle(captions.styleId) ? captions.styleId : 'calm',
    animation: {
      preset: oneOf(animationIds, animation.preset) ?? 'fade',
      durationMs: whole(animation.durationMs ?? 250, 100, 800),
    },
    items: normalizeItems(captions.items),
  }
}

/** Nothing for a caption without text. */
export function normalizeCaption(value: unknown): CaptionItem | null {
  if (!isRecord(value)) return null
  const text = textForm(value.text).replace(/\s+/g, ' ').trim().slice(0, CAPTION_LENGTH)
  if (!text) return null
  const startMs = timeMs(value.startMs)
  const style = normalizeCaptionStyle(value.style)
  const id = storedId(value.id, 'cap')
  const rest = {
    startMs,
    endMs: Math.max(timeMs(value.endMs), startMs + 100),
    text,
    words: listOf(value.words)
      .slice(0, 60)
      .map(normalizeWord)
      .filter((word) => word.text !== ''),
    ...(Object.keys(style).length > 0 ? { style } : {}),
  }
  if (value.anchor !== 'shot') return { id, anchor: 'audio', ...rest }
  const shotId = textForm(value.shotId).slice(0, 60)
  const saidKey = textForm(value.saidKey).slice(0, 20)
  return {
    id,
    anchor: 'shot',
    shotId,
    spanMs: whole(value.spanMs, 0, 4 * SHOT_MAX_MS),
    ...(saidKey ? { saidKey } : {}),
    ...rest,
  }
}

function normalizeWord(value: unknown): CaptionWord {
  const { text, startMs, endMs } = recordOf(value)
  return { text: textForm(text).slice(0, 60), startMs: timeMs(startMs), endMs: timeMs(endMs) }
}

const styleNumbers = {
  weight: [300, 900],
  size: [28, 120],
  stroke: [0, 20],
  shadow: [0, 40],
  glow: [0, 40],
  letterSpacing: [-0.05, 0.3],
  rotate: [-8, 8],
  position: [0.1, 0.9],
} as const satisfies Partial<Record<keyof CaptionStylePatch, readonly [min: number, max: number]>>

const styleColors = ['color', 'accent', 'boxColor', 'strokeColor', 'keywordColor'] as const

const colorForm =
  /^(?:#[0-9a-f]{6}|rgba?\(\s*\d{1,3}\s*,\s*\d{1,3}\s*,\s*\d{1,3}\s*(?:,\s*(?:0|1|0?\.\d+)\s*)?\))$/i

/** The valid entries of a change to a caption style. */
export function normalizeCaptionStyle(value: unknown): CaptionStylePatch {
  if (!isRecord(value)) return {}
  const patch: CaptionStylePatch = {}
  if (typeof value.font === 'string' && value.font.length <= 160) patch.font = value.font
  for (const [key, [min, max]] of Object.entries(styleNumbers)) {
    const number = value[key] === undefined ? Number.NaN : Number(value[key])
    if (Number.isFinite(number)) patch[key as keyof typeof styleNumbers] = clamp(number, min, max)
  }
  for (const key of styleColors) {
    const color = textForm(value[key])
    if (colorForm.test(color)) patch[key] = color
  }
  const box = oneOf(CAPTION_BOXES, value.box)
  if (box) patch.box = box
  if (typeof value.uppercase === 'boolean') patch.uppercase = value.uppercase
  if (typeof value.italic === 'boolean') patch.italic = value.italic
  return patch
}

function normalizeProjectStyles(value: unknown): Record<string, CaptionStylePatch> {
  return Object.fromEntries(
    Object.entries(recordOf(value))
      .filter(([id]) => isTextStyle(id))
      .map(([id, patch]) => [id, normalizeCaptionStyle(patch)]),
  )
}

export function normalizeAnimations(value: unknown): TextAnimations {
  const slides = Object.entries(recordOf(value))
    .slice(0, 80)
    .map(([slideKey, layers]) => [slideKey.slice(0, 20), normalizeLayers(layers)] as const)
  return Object.fromEntries(slides.filter(([, layers]) => Object.keys(layers).length > 0))
}

function normalizeLayers(value: unknown): Record<string, AnimationSlots> {
  const layers = Object.entries(recordOf(value))
    .slice(0, 24)
    .map(([layerKey, slots]) => [layerKey.slice(0, 60), normalizeSlots(recordOf(slots))] as const)
  return Object.fromEntries(layers.filter(([, slots]) => Object.keys(slots).length > 0))
}

function normalizeSlots(value: JsonRecord): AnimationSlots {
  const slots: AnimationSlots = {}
  for (const name of ['in', 'out', 'loop'] as const) {
    const slot = normalizeSlot(value[name], name === 'loop' ? 4000 : 1500)
    if (slot) slots[name] = slot
  }
  return slots
}

function normalizeSlot(value: unknown, longestMs: number): AnimationSlot | null {
  const { preset, durationMs, easing, intensity } = recordOf(value)
  if (typeof preset !== 'string' || preset === 'none') return null
  const slot: AnimationSlot = {
    preset: preset.slice(0, 24),
    durationMs: whole(durationMs ?? 350, 150, longestMs),
  }
  const knownEasing = oneOf(['gentle', 'snappy', 'linear'] as const, easing)
  if (knownEasing) slot.easing = knownEasing
  if (isFiniteNumber(intensity) && intensity !== 1) slot.intensity = clamp(intensity, 0.5, 1.5)
  return slot
}

function normalizeAudio(value: unknown): VideoProject['audio'] {
  const audio = recordOf(value)
  const music = recordOf(audio.music)
  const voiceOver = recordOf(audio.voiceOver)
  const beats = recordOf(audio.beats)
  const mix = recordOf(audio.mix)
  const trackId = textForm(music.trackId).slice(0, 80)
  const fileId = textForm(voiceOver.fileId)
    .replace(/[^A-Za-z0-9-]/g, '')
    .slice(0, 64)
  const media = textForm(voiceOver.media)
  const said = textForm(voiceOver.said).slice(0, 3000)
  return {
    music: trackId ? { trackId, excerptStartMs: timeMs(music.excerptStartMs) } : null,
    voiceOver: fileId
      ? {
          fileId,
          name: textForm(voiceOver.name).slice(0, 120),
          durationMs: timeMs(voiceOver.durationMs),
          offsetMs: whole(voiceOver.offsetMs, 0, PROJECT_MAX_MS),
          media: /^\/media\/vo-[\w.-]+$/.test(media) ? media : null,
          ...(said && { said }),
        }
      : null,
    ...(audio.voiceAlone === true ? { voiceAlone: true } : {}),
    beats: Array.isArray(beats.markersMs)
      ? {
          bpm: Number(beats.bpm) || 0,
          sourceKey: textForm(beats.sourceKey).slice(0, 120),
          markersMs: beats.markersMs
            .slice(0, 2000)
            .map(timeMs)
            .sort((a, b) => a - b),
        }
      : null,
    mix: {
      musicDb: clamp(Number(mix.musicDb) || 0, -30, 12),
      voiceDb: clamp(Number(mix.voiceDb) || 0, -30, 12),
      normalize: mix.normalize !== false,
    },
  }
}

function normalizeExport(value: unknown): VideoProject['export'] {
  const { preset, fps, srt } = recordOf(value)
  const presets = Object.keys(EXPORT_PRESETS) as ExportPreset[]
  return { preset: oneOf(presets, preset) ?? 'tiktok', fps: fps === 60 ? 60 : 30, srt: srt === true }
}

function normalizeFades(value: unknown): VideoProject['fades'] {
  const { videoInMs = 0, videoOutMs = 0, audioInMs = 300, audioOutMs = 300 } = recordOf(value)
  return {
    videoInMs: whole(videoInMs, 0, FADE_MAX_MS),
    videoOutMs: whole(videoOutMs, 0, FADE_MAX_MS),
    audioInMs: whole(audioInMs, 0, FADE_MAX_MS),
    audioOutMs: whole(audioOutMs, 0, FADE_MAX_MS),
  }
}
