import { clamp, isFiniteNumber, roundTo } from '../core/numbers.ts'
import type { Slide } from '../slide/slide-types.ts'
import { readingMs, splitWords } from './captions/caption-text.ts'
import {
  type AnimationSlot,
  type AnimationSlots,
  commit,
  type PlacedShot,
  shotLayout,
  transitionTailMs,
  type VideoProject,
} from './video-project.ts'

export const DEFAULT_ANIMATION_MS = 350
export const DEFAULT_LOOP_MS = 2400

interface Choice {
  id: string
  label: string
}

/** How a text comes and goes. */
export const ANIMATION_PRESETS: readonly Choice[] = Object.freeze([
  { id: 'fade', label: 'Einblenden' },
  { id: 'rise', label: 'Aufsteigen' },
  { id: 'pop', label: 'Pop' },
  { id: 'bounce', label: 'Federn' },
  { id: 'typewriter', label: 'Schreibmaschine' },
  { id: 'wordpop', label: 'Wort für Wort' },
  { id: 'cascade', label: 'Buchstaben' },
  { id: 'sweep', label: 'Markieren' },
  { id: 'wipe', label: 'Aufdecken' },
  { id: 'blur', label: 'Unschärfe' },
  { id: 'slide', label: 'Schieben' },
])

/** How a text moves while it stays. */
export const LOOP_PRESETS: readonly Choice[] = Object.freeze([
  { id: 'float', label: 'Schweben' },
  { id: 'breathe', label: 'Atmen' },
  { id: 'sway', label: 'Wiegen' },
])

export const EASINGS: readonly Choice[] = Object.freeze([
  { id: 'smooth', label: 'Weich' },
  { id: 'gentle', label: 'Sanft' },
  { id: 'snappy', label: 'Knackig' },
  { id: 'linear', label: 'Linear' },
])

export interface AnimationCombo extends Choice {
  in?: AnimationSlot
  out?: AnimationSlot
  loop?: AnimationSlot
}

const move = (preset: string, durationMs: number): AnimationSlot => ({ preset, durationMs })

/** What people choose with one click. */
export const ANIMATION_COMBOS: readonly AnimationCombo[] = Object.freeze([
  { id: 'calm', label: 'Ruhig', in: move('fade', 400), out: move('fade', 300) },
  { id: 'lift', label: 'Heben', in: move('rise', 400), out: move('rise', 300) },
  { id: 'pop', label: 'Pop', in: move('pop', 350), out: move('fade', 250) },
  { id: 'spring', label: 'Feder', in: move('bounce', 500), out: move('fade', 250) },
  { id: 'words', label: 'Wörter', in: move('wordpop', 700), out: move('fade', 250) },
  { id: 'letters', label: 'Buchstaben', in: move('cascade', 700), out: move('fade', 250) },
  { id: 'marker', label: 'Marker', in: move('sweep', 600), out: move('fade', 250) },
  { id: 'dream', label: 'Traum', in: move('blur', 500), out: move('blur', 400) },
  {
    id: 'drift',
    label: 'Treiben',
    in: move('fade', 400),
    out: move('fade', 300),
    loop: move('float', 2600),
  },
])

/** How one text looks at one moment. Lengths are pixels of a frame 1080 wide. */
export interface AnimationState {
  opacity: number
  dx: number
  dy: number
  scale: number
  blur: number
  /** The share of its words or letters that shows. */
  reveal: number
  /** Each piece grows into its place. */
  wordPop: boolean
  /** The pieces are letters, not words. */
  letters: boolean
  /** The share of the highlighter behind the text. */
  sweep: number
  /** The share of its width that is uncovered from the left. */
  wipe: number
  /** In degrees. */
  rotate: number
}

export const IDENTITY: Readonly<AnimationState> = Object.freeze({
  opacity: 1,
  dx: 0,
  dy: 0,
  scale: 1,
  blur: 0,
  reveal: 1,
  wordPop: false,
  letters: false,
  sweep: 0,
  wipe: 1,
  rotate: 0,
})

export const easeOut = (progress: number): number => 1 - (1 - clamp(progress, 0, 1)) ** 3
export const easeIn = (progress: number): number => clamp(progress, 0, 1) ** 3

const backOut = (v: number): number => 1 + 2.2 * (v - 1) ** 3 + 1.2 * (v - 1) ** 2
const springOut = (v: number): number => (v >= 1 ? 1 : 1 - Math.exp(-6 * v) * Math.cos(10 * v))

export function ease(progress: number, easing = 'smooth'): number {
  const v = clamp(progress, 0, 1)
  switch (easing) {
    case 'gentle':
      return 0.5 - 0.5 * Math.cos(Math.PI * v)
    case 'snappy':
      return 1 - (1 - v) ** 5
    case 'linear':
      return v
    default:
      return easeOut(v)
  }
}

export interface PresetOptions {
  entering?: boolean
  easing?: string
  intensity?: number
}

/** A text on its way in or out: 0 is hidden, 1 is settled. */
export function presetState(
  preset: string,
  progress: number,
  { entering = true, easing = 'smooth', intensity = 1 }: PresetOptions = {},
): AnimationState {
  const v = clamp(progress, 0, 1)
  const leaving = easing === 'smooth' ? easeIn : (p: number) => ease(p, easing)
  const e = entering ? ease(v, easing) : 1 - leaving(1 - v)
  const k = clamp(intensity, 0.5, 1.5)
  return { ...IDENTITY, ...presetFields(preset, { v, e, k, entering }) }
}

function presetFields(
  preset: string,
  { v, e, k, entering }: { v: number; e: number; k: number; entering: boolean },
): Partial<AnimationState> {
  switch (preset) {
    case 'fade':
      return { opacity: e }
    case 'rise':
      return { opacity: e, dy: 28 * k * (1 - e) }
    case 'pop':
      return { opacity: Math.min(1, 2.5 * v), scale: 1 - 0.14 * k + 0.14 * k * (entering ? backOut(v) : e) }
    case 'bounce':
      return { opacity: Math.min(1, 3 * v), scale: 1 - 0.3 * k * (1 - (entering ? springOut(v) : e)) }
    case 'typewriter':
      return { reveal: v }
    case 'wordpop':
      return { reveal: v, wordPop: true }
    case 'cascade':
      return { reveal: v, wordPop: true, letters: true }
    case 'sweep':
      return entering ? { sweep: e } : { opacity: e, sweep: 1 }
    case 'wipe':
      return { wipe: e }
    case 'blur':
      return { opacity: e, blur: 18 * k * (1 - e) }
    case 'slide':
      return { opacity: e, dx: 48 * k * (e - 1) }
    default:
      return {}
  }
}

export function loopState(
  preset: string,
  phaseMs: number,
  durationMs: number,
  intensity = 1,
): Partial<AnimationState> {
  const s = Math.sin((2 * Math.PI * (phaseMs % durationMs)) / durationMs)
  const k = clamp(intensity, 0.5, 1.5)
  if (preset === 'float') return { dy: -5 * k * s }
  if (preset === 'breathe') return { scale: 1 + 0.018 * k * s }
  if (preset === 'sway') return { rotate: 1.2 * k * s }
  return {}
}

/** From the start of the slide's run. */
export interface AnimationWindows {
  inEnd: number
  outStart: number
  outEnd: number
  holdMs: number
}

/** A text has left before the slide does. When there is little time, coming and going share it. */
export function animationWindows(
  slots: AnimationSlots = {},
  runMs: number,
  transition: PlacedShot | string = 'cut',
): AnimationWindows {
  const usable = Math.max(0, runMs - tailOf(transition))
  let inMs = slots.in?.durationMs ?? 0
  let outMs = slots.out?.durationMs ?? 0
  if (inMs + outMs > usable) {
    const factor = usable / (inMs + outMs)
    inMs = Math.floor(inMs * factor)
    outMs = Math.floor(outMs * factor)
  }
  return {
    inEnd: inMs,
    outStart: usable - outMs,
    outEnd: usable,
    holdMs: Math.max(0, usable - inMs - outMs),
  }
}

function tailOf(transition: PlacedShot | string): number {
  if (typeof transition !== 'string') return transitionTailMs(transition)
  return transition === 'cut' || transition === '' ? 0 : 300
}

/** How a text looks that long after its slide came; null when it isn't there, or never moves. */
export function animationState(
  slots: AnimationSlots | null | undefined,
  tMs: number,
  runMs: number,
  { transition = 'cut' }: { transition?: PlacedShot | string } = {},
): AnimationState | null {
  if (!slots?.in && !slots?.out && !slots?.loop) return null
  const { inEnd, outStart, outEnd } = animationWindows(slots, runMs, transition)
  if (slots.in && tMs < inEnd) return quantised(presetState(slots.in.preset, tMs / inEnd, slots.in))
  if (slots.out && tMs >= outStart) {
    if (tMs >= outEnd) return null
    const progress = (outEnd - tMs) / Math.max(1, outEnd - outStart)
    return quantised(presetState(slots.out.preset, progress, { ...slots.out, entering: false }))
  }
  const { loop } = slots
  const moved = loop ? loopState(loop.preset, tMs - inEnd, loop.durationMs, loop.intensity) : {}
  return quantised({ ...IDENTITY, ...moved })
}

// Frames with equal states share one drawn picture in an export: finer steps mean more pictures.
const STEPS_PER_UNIT = {
  opacity: 64,
  dx: 2,
  dy: 2,
  scale: 1000,
  blur: 2,
  reveal: 1000,
  sweep: 200,
  wipe: 500,
  rotate: 50,
} as const

function quantised(state: AnimationState): AnimationState {
  const rounded = { ...state }
  for (const [field, steps] of Object.entries(STEPS_PER_UNIT) as [keyof typeof STEPS_PER_UNIT, number][]) {
    rounded[field] = Math.round(state[field] * steps) / steps + 0
  }
  return rounded
}

/** Equal for equal states. */
export function stateKey(state: AnimationState | null): string {
  if (!state) return 'x'
  const { opacity, dx, dy, scale, blur, reveal, wordPop, letters, sweep, wipe, rotate } = state
  const flags = `${Number(wordPop)}${Number(letters)}`
  return [opacity, dx, dy, scale, blur, reveal, flags, sweep, wipe, rotate].join('|')
}

type SlideTexts = Pick<Slide, 'title' | 'body' | 'layers'>

/** The texts of a slide that can move: "title", "body" and the ids of its text layers. */
export function textLayerKeys(slide: Partial<SlideTexts> | null | undefined): string[] {
  const layers = (slide?.layers ?? []).filter((layer) => layer.type === 'text' && layer.text)
  return [slide?.title && 'title', slide?.body && 'body', ...layers.map((layer) => layer.id)].filter(
    (key): key is string => Boolean(key),
  )
}

export function textOfLayer(slide: Partial<SlideTexts> | null | undefined, key: string): string {
  if (key === 'title' || key === 'body') return slide?.[key] ?? ''
  const layer = slide?.layers?.find(({ id }) => id === key)
  return layer?.type === 'text' ? (layer.text ?? '') : ''
}

/** A movement as it is chosen: what is missing follows from the slot. */
export interface AnimationChoice {
  preset: string
  durationMs?: number
  easing?: string
  intensity?: number
}

/** Without a preset that fits the slot, the slot is cleared. */
function slotOf(slot: keyof AnimationSlots, spec: AnimationChoice | null): AnimationSlot | null {
  const presets = slot === 'loop' ? LOOP_PRESETS : ANIMATION_PRESETS
  if (!spec || !presets.some(({ id }) => id === spec.preset)) return null
  const stored: AnimationSlot = {
    preset: spec.preset,
    durationMs: Math.round(spec.durationMs || (slot === 'loop' ? DEFAULT_LOOP_MS : DEFAULT_ANIMATION_MS)),
  }
  const { easing, intensity } = spec
  if (easing === 'gentle' || easing === 'snappy' || easing === 'linear') stored.easing = easing
  if (isFiniteNumber(intensity) && intensity !== 1) {
    stored.intensity = clamp(roundTo(intensity, 2), 0.5, 1.5)
  }
  return stored
}

/** Sets how several texts of a slide come, go or move; null clears it. */
export function setAnimation(
  project: VideoProject,
  slideKey: string,
  layerKeys: readonly string[],
  slot: keyof AnimationSlots,
  spec: AnimationChoice | null,
): VideoProject {
  const textAnimations = { ...project.textAnimations }
  const layers = { ...textAnimations[slideKey] }
  const stored = slotOf(slot, spec)
  for (const key of layerKeys) {
    const { [slot]: _, ...others } = layers[key] ?? {}
    const slots: AnimationSlots = stored ? { ...others, [slot]: { ...stored } } : others
    if (Object.keys(slots).length > 0) layers[key] = slots
    else delete layers[key]
  }
  if (Object.keys(layers).length > 0) textAnimations[slideKey] = layers
  else delete textAnimations[slideKey]
  return commit(project, { textAnimations })
}

export function applyCombo(
  project: VideoProject,
  slideKey: string,
  layerKeys: readonly string[],
  comboId: string,
): VideoProject {
  const combo = ANIMATION_COMBOS.find(({ id }) => id === comboId)
  return (['in', 'out', 'loop'] as const).reduce(
    (changed, slot) => setAnimation(changed, slideKey, layerKeys, slot, combo?.[slot] ?? null),
    project,
  )
}

/** Shots of one slide that follow each other: its texts come with the first and go with the last. */
export interface SlideRun {
  slideIndex: number
  slideKey: string
  startMs: number
  endMs: number
  transition: string
  lastShot: PlacedShot
  shotIds: string[]
}

export function slideRuns(project: VideoProject): SlideRun[] {
  const runs: SlideRun[] = []
  for (const shot of shotLayout(project)) {
    const { slideIndex, slideKey, startMs, endMs, transition, id } = shot
    const run = runs.at(-1)
    if (run?.slideIndex === slideIndex) {
      Object.assign(run, { endMs, transition, lastShot: shot })
      run.shotIds.push(id)
    } else {
      runs.push({ slideIndex, slideKey, startMs, endMs, transition, lastShot: shot, shotIds: [id] })
    }
  }
  return runs
}

export interface AnimationWarning {
  slideIndex: number
  kind: 'loops' | 'fast'
  message: string
  layerKey?: string
}

/** Texts that leave before they can be read, and slides where too much moves. */
export function animationWarnings(project: VideoProject, slides: readonly Slide[]): AnimationWarning[] {
  return slideRuns(project).flatMap((run) => {
    const layers = Object.entries(project.textAnimations[run.slideKey] ?? {})
    const { slideIndex } = run
    const warnings: AnimationWarning[] = []
    if (layers.filter(([, slots]) => slots.loop).length > 1) {
      warnings.push({ slideIndex, kind: 'loops', message: 'Mehr als eine Schleife auf dieser Slide.' })
    }
    const fast = layers.find(([key, slots]) =>
      isTooFast(splitWords(textOfLayer(slides[slideIndex], key)).length, slots, run),
    )
    if (fast) {
      warnings.push({ slideIndex, kind: 'fast', layerKey: fast[0], message: 'Zu schnell zum Lesen.' })
    }
    return warnings
  })
}

function isTooFast(words: number, slots: AnimationSlots, run: SlideRun): boolean {
  if (words === 0) return false
  const { holdMs } = animationWindows(slots, run.endMs - run.startMs, run.lastShot)
  // What appears word by word is read while it does.
  const readsOnTheWay = slots.in?.preset === 'typewriter' || slots.in?.preset === 'wordpop'
  const revealMs = readsOnTheWay ? (slots.in?.durationMs ?? 0) : 0
  return holdMs + 0.5 * revealMs < 0.6 * readingMs(words)
}
