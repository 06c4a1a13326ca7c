import { AppError } from '../../src/models/core/app-error.ts'
import { isRecord, type JsonRecord, recordOf } from '../../src/models/core/json.ts'
import { clamp, roundTo } from '../../src/models/core/numbers.ts'
import { textForm } from '../../src/models/core/text.ts'
import { type ExportPlan, type OverlayRun, totalFrames } from '../../src/models/video/export-plan.ts'
import {
  EXPORT_PRESETS,
  type ExportPreset,
  FADE_MAX_MS,
  MAX_SHOTS,
  PROJECT_MAX_MS,
  SHOT_MAX_MS,
  SHOT_MIN_MS,
} from '../../src/models/video/video-project.ts'
import {
  isTransition,
  TRANSITION_MAX_MS,
  TRANSITION_MIN_MS,
} from '../../src/models/video/video-transitions.ts'

/** A plan that can be rendered. Publications hash its JSON, so the order of its fields never changes. */
export interface CheckedPlan extends ExportPlan {
  totalFrames: number
  durationMs: number
}

const exportFileName = /^(?:base-\d{1,2}|o-\d{1,6}|empty)\.png$/

/** Pictures of an export: slides, states of what moves over them, and nothing at all. */
export function isExportFileName(name: unknown): name is string {
  return typeof name === 'string' && exportFileName.test(name)
}

export const EMPTY_OVERLAY = 'empty.png'
export const stillName = (slideIndex: number) => `base-${slideIndex}.png`

/** The pictures that a plan shows, by name. */
export function requiredFiles({ shots, overlay }: Pick<CheckedPlan, 'shots' | 'overlay'>): string[] {
  const stills = shots.map(({ slideIndex }) => stillName(slideIndex))
  const states = (overlay ?? []).map(({ file }) => file ?? EMPTY_OVERLAY)
  return [...new Set([...stills, ...states])].sort()
}

export function validatePlan(value: unknown): CheckedPlan {
  if (!isRecord(value) || value.version !== 1) throw new AppError('Ungültiger Exportplan.')
  const presetId = textForm(value.preset)
  const preset = Object.hasOwn(EXPORT_PRESETS, presetId) ? EXPORT_PRESETS[presetId as ExportPreset] : null
  if (!preset || value.width !== preset.width || value.height !== preset.height) {
    throw new AppError('Unbekanntes Format.')
  }
  const { fps } = value
  if (fps !== 30 && fps !== 60) throw new AppError('Nur 30 oder 60 fps.')
  const shots = checkShots(value.shots)
  const durationMs = shots.reduce((total, shot) => total + shot.durationMs, 0)
  if (durationMs > PROJECT_MAX_MS) throw new AppError('Höchstens 180 Sekunden.')
  const frames = totalFrames(shots, fps)
  return {
    version: 1,
    preset: preset.id,
    width: preset.width,
    height: preset.height,
    fps,
    shots,
    overlay: checkOverlay(value.overlay, frames),
    totalFrames: frames,
    durationMs,
    audio: repairAudio(recordOf(value.audio)),
    srt: typeof value.srt === 'string' && value.srt.length < 500_000 ? value.srt : null,
    fades: repairFades(recordOf(value.fades)),
  }
}

function checkShots(value: unknown): CheckedPlan['shots'] {
  if (!Array.isArray(value) || value.length < 2 || value.length > MAX_SHOTS) {
    throw new AppError(`Das Video benötigt 2–${MAX_SHOTS} Szenen.`)
  }
  return value.map((shot: unknown, index) => {
    const { slideIndex, durationMs, transition, transitionMs } = recordOf(shot)
    const refuse = (what: string) => new AppError(`Szene ${index + 1}: ${what}.`)
    if (!isWholeNumber(slideIndex, 0, 34)) throw refuse('ungültige Slide')
    const duration = Number(durationMs)
    if (!isWholeNumber(duration, SHOT_MIN_MS, SHOT_MAX_MS)) throw refuse('ungültige Dauer')
    if (!isTransition(transition)) throw refuse('ungültiger Übergang')
    const isCut = index === value.length - 1 || transition === 'cut'
    const length = isCut ? 0 : Math.round(Number(transitionMs) || 0)
    if (
      length !== 0 &&
      (length < TRANSITION_MIN_MS || length > Math.min(TRANSITION_MAX_MS, duration - 100))
    ) {
      throw refuse('ungültige Übergangsdauer')
    }
    return {
      slideIndex,
      durationMs: duration,
      transition: length === 0 ? 'cut' : transition,
      transitionMs: length,
    }
  })
}

function isWholeNumber(value: unknown, min: number, max: number): value is number {
  return Number.isInteger(value) && Number(value) >= min && Number(value) <= max
}

function checkOverlay(value: unknown, frames: number): OverlayRun[] | null {
  if (value === undefined || value === null) return null
  const refusal = new AppError('Ungültige Overlay-Spur.')
  if (!Array.isArray(value) || value.length > 20_000) throw refusal
  const runs = value.map((run: unknown): OverlayRun => {
    const { file, frames: length } = recordOf(run)
    if (!isWholeNumber(Number(length), 1, Number.MAX_SAFE_INTEGER)) throw refusal
    if (file !== null && !isExportFileName(file)) throw new AppError('Ungültige Overlay-Datei.')
    return { file, frames: Number(length) }
  })
  if (runs.reduce((total, run) => total + run.frames, 0) !== frames) {
    throw new AppError('Die Overlay-Spur passt nicht zur Videolänge.')
  }
  return runs
}

const wholeMs = (value: unknown) => Math.max(0, Math.round(Number(value) || 0))
const decibels = (value: unknown) => clamp(roundTo(Number(value) || 0, 1), -30, 12)

function repairAudio(audio: JsonRecord): CheckedPlan['audio'] {
  const music = recordOf(audio.music)
  const voiceOver = recordOf(audio.voiceOver)
  const mix = recordOf(audio.mix)
  const trackId = textForm(music.trackId).slice(0, 80)
  const fileId = textForm(voiceOver.fileId)
    .replace(/[^A-Za-z0-9-]/g, '')
    .slice(0, 64)
  return {
    music: trackId ? { trackId, excerptStartMs: wholeMs(music.excerptStartMs) } : null,
    voiceOver: fileId ? { fileId, offsetMs: wholeMs(voiceOver.offsetMs) } : null,
    mix: {
      musicDb: decibels(mix.musicDb),
      voiceDb: decibels(mix.voiceDb),
      normalize: mix.normalize !== false,
    },
  }
}

function repairFades(fades: JsonRecord): CheckedPlan['fades'] {
  const fade = (value: unknown) => Math.min(wholeMs(value), FADE_MAX_MS)
  return {
    videoInMs: fade(fades.videoInMs),
    videoOutMs: fade(fades.videoOutMs),
    audioInMs: fade(fades.audioInMs ?? 300),
    audioOutMs: fade(fades.audioOutMs ?? 300),
  }
}
