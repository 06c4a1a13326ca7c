import { deepCopy, deepEqual } from '../core/deep-values.ts'
import { isRecord } from '../core/json.ts'
import type { PendingTranslation } from '../drafts/draft-types.ts'
import type { Slide } from '../slide/slide-types.ts'
import { createSlideKeys, type SlideKeys } from './slide-keys.ts'
import { areMixed, changeKnownSlides, type KnownSlides } from './undo-slides.ts'

/*
 * Undo and redo. The editor hands over its state after every render, and whatever differs from the last
 * state becomes a step: no control takes part in it. Quick changes and whole gestures are one step.
 */

/** What the editor shows of a draft. Slides are replaced, never changed in place. */
export interface EditorSnapshot {
  slides: Slide[]
  theme?: string
  studioImage?: string
  /** Slides with original pictures are saved only with it, so both come and go together. */
  sourceImageRights?: boolean
  texts?: TextsBeside
}

/**
 * What a slideshow says beside its slides. Typing it is no step, but a translation changes it together with the slides,
 * and takes it along when it is undone. So does a place for the brand's name.
 */
export interface TextsBeside {
  /** The name on the slides. With another one, a planned post would wait for its owner. */
  brand: string
  draftTitle: string
  /** The idea. */
  topic: string
  caption: string
  pendingTranslation: PendingTranslation | null
}

export type RestoreCallback<Meta> = (state: EditorSnapshot, meta: Meta | null) => void

export interface EditorHistoryOptions<Meta> {
  coalesceMs?: number
  maxEntries?: number
  /** Names the step between two states, for the undo button. */
  describe?(before: EditorSnapshot, after: EditorSnapshot): Meta
  /** Of the slideshow, by which a change finds its slides among those that others have moved or written on. */
  slideKeys?: SlideKeys
}

export interface EditorHistory<Meta> {
  /** Records the state; answers whether the timeline changed. Another context key starts a new one. */
  observe(state: EditorSnapshot, contextKey: unknown, at?: number): boolean
  /** As `observe`, for what was asked for earlier: steps undone since can still be redone where it changed something else. */
  arrive(state: EditorSnapshot, contextKey: unknown): void
  /** Takes over what came from elsewhere: no step, and no other step takes it back unless both changed the same. */
  join(state: EditorSnapshot): void
  beginGesture(): void
  endGesture(): void
  /** For a gesture whose changes the editor takes back itself. */
  cancelGesture(): void
  undo(onRestore?: RestoreCallback<Meta>): boolean
  redo(onRestore?: RestoreCallback<Meta>): boolean
  /** The last step can't be undone while the slideshow is full: it is next once a slide was deleted. */
  awaitRoom(): void
  reset(state: EditorSnapshot, contextKey: unknown): void
  setRestore(callback: RestoreCallback<Meta> | null): void
  /** The state one step back or on, with the change between; to be read only. */
  beside(by: -1 | 1): { state: EditorSnapshot; meta: Meta | null } | null
  /** How many steps can be undone. */
  readonly undoable: number
  readonly canUndo: boolean
  readonly canRedo: boolean
  readonly size: number
  readonly undoMeta: Meta | null
  readonly redoMeta: Meta | null
  readonly current: EditorSnapshot | null
}

/** One change. What came from elsewhere since is in neither of its states, and stays when the change is taken back. */
interface Step<Meta> {
  /** The first step has none. */
  from: EditorSnapshot | null
  state: EditorSnapshot
  meta: Meta | null
}

export const EDITOR_HISTORY_DEFAULTS = Object.freeze({ coalesceMs: 500, maxEntries: 100 })

export const cloneEditorState = deepCopy
export const editorStatesEqual = deepEqual

/** Apart from the texts beside them. */
const areSlidesSame = (one: EditorSnapshot, other: EditorSnapshot) =>
  deepEqual({ ...one, texts: null }, { ...other, texts: null })

/** What was typed since stays. */
function changeTexts(
  before?: TextsBeside,
  after?: TextsBeside,
  shown?: TextsBeside,
): TextsBeside | undefined {
  if (!before || !after || !shown) return shown
  const chosen = <Key extends keyof TextsBeside>(key: Key) =>
    (deepEqual(shown[key], before[key]) ? after : shown)[key]
  return {
    brand: chosen('brand'),
    draftTitle: chosen('draftTitle'),
    topic: chosen('topic'),
    caption: chosen('caption'),
    pendingTranslation: chosen('pendingTranslation'),
  }
}

export function createEditorHistory<Meta = string>({
  coalesceMs = EDITOR_HISTORY_DEFAULTS.coalesceMs,
  maxEntries = EDITOR_HISTORY_DEFAULTS.maxEntries,
  describe,
  slideKeys = createSlideKeys(),
}: EditorHistoryOptions<Meta> = {}): EditorHistory<Meta> {
  const mergeWithinMs = Math.max(0, coalesceMs)
  const limit = Math.max(1, Math.floor(maxEntries))
  let steps: Step<Meta>[] = []
  let index = -1
  let awaitingRoom: Step<Meta> | null = null
  /** What the editor shows. */
  let now: EditorSnapshot | null = null
  const known = new WeakMap<readonly Slide[], KnownSlides>()
  let context: { key: unknown } | null = null
  let lastChangeAt: number | null = null
  /** The open gesture, and whether its step is on the timeline yet. */
  let gesture: { recorded: boolean } | null = null
  let isCancelPending = false
  /** What undo or redo handed to the editor, until it comes back as the editor's state. */
  let restored: EditorSnapshot | null = null
  let onRestore: RestoreCallback<Meta> | null = null
  // Every slide object is copied once, so unchanged slides meet their own copy and compare at once.
  let copies = new WeakMap<Slide, Slide>()
  /** The slides that the editor shows, as it handed them over. */
  let shown: readonly Slide[] = []

  function copySlide(slide: Slide): Slide {
    if (!isRecord(slide)) return slide
    const known = copies.get(slide)
    if (known) return known
    const copy = deepCopy(slide)
    copies.set(slide, copy)
    return copy
  }

  /** Slides that the editor shows already stay the same objects, so that only the others are drawn anew. */
  function slidesToShow(slides: readonly Slide[]): Slide[] {
    const known = new Map(shown.map((slide) => [copies.get(slide), slide]))
    return slides.map((slide) => {
      const same = known.get(slide)
      if (same || !isRecord(slide)) return same ?? slide
      const copy = deepCopy(slide)
      copies.set(copy, slide)
      return copy
    })
  }

  function takeSnapshot({
    slides = [],
    theme,
    studioImage,
    sourceImageRights,
    texts,
  }: EditorSnapshot): EditorSnapshot {
    const copied = slides.map(copySlide)
    const keys = slideKeys.follow(slides)
    known.set(copied, new Map(copied.map((slide, index) => [keys[index]!, slide])))
    return {
      slides: copied,
      theme: deepCopy(theme),
      studioImage: deepCopy(studioImage),
      sourceImageRights,
      texts: deepCopy(texts),
    }
  }

  function describeStep(before: EditorSnapshot, after: EditorSnapshot): Meta | null {
    try {
      return describe?.(before, after) ?? null
    } catch {
      return null
    }
  }

  /** What the editor shows after one more change: the one that leads from `before` to `after`. */
  function withChange(before: EditorSnapshot, after: EditorSnapshot): EditorSnapshot {
    const shown = now!
    const texts = changeTexts(before.texts, after.texts, shown.texts)
    if (areSlidesSame(shown, before)) return { ...after, texts }
    const [from, to, current] = [before, after, shown].map(({ slides }) => known.get(slides)!)
    const changed = changeKnownSlides({ before: from!, after: to!, shown: current! })
    const slides = [...changed.values()]
    known.set(slides, changed)
    const chosen = <Key extends 'theme' | 'studioImage' | 'sourceImageRights'>(key: Key) =>
      (after[key] === before[key] ? shown : after)[key]
    return {
      slides,
      theme: chosen('theme'),
      studioImage: chosen('studioImage'),
      sourceImageRights: chosen('sourceImageRights'),
      texts,
    }
  }

  /** The step between the state that is shown and the one beside it, and where it leads. */
  function stepBeside(by: -1 | 1): { step: Step<Meta>; state: EditorSnapshot } | null {
    const step = steps[by < 0 ? index : index + 1]
    if (!step?.from || index + by < 0) return null
    const state = by < 0 ? withChange(step.state, step.from) : withChange(step.from, step.state)
    return { step, state }
  }

  function appendStep(state: EditorSnapshot): void {
    const step = { from: now, state, meta: describeStep(now!, state) }
    const done = steps.slice(0, index + 1)
    const isNext = !gesture && state.slides.length < now!.slides.length
    const next = isNext ? done.filter((other) => other === awaitingRoom) : []
    steps = [...done.filter((other) => !next.includes(other)), step, ...next].slice(-limit)
    steps[0]!.meta = null
    index = steps.length - 1
  }

  function replaceStep(state: EditorSnapshot): void {
    const { from, meta } = steps[index]!
    steps[index] = { from, state, meta: meta ?? (from && describeStep(from, state)) }
  }

  /** Whether the open gesture is back where it began, so that its step says nothing. */
  function isGestureUndone(state: EditorSnapshot): boolean {
    const isLast = index > 0 && index === steps.length - 1
    return gesture?.recorded === true && isLast && deepEqual(state, steps[index]!.from)
  }

  function dropLastStep(state: EditorSnapshot): void {
    steps.pop()
    index--
    now = state
  }

  function reset(state: EditorSnapshot, key: unknown): void {
    copies = new WeakMap()
    shown = state.slides
    now = takeSnapshot(state)
    steps = [{ from: null, state: now, meta: null }]
    index = 0
    context = { key }
    lastChangeAt = null
    restored = null
    if (gesture) gesture.recorded = false
  }

  function recordChange(state: EditorSnapshot, at: number): void {
    const isQuick = lastChangeAt !== null && at - lastChangeAt <= mergeWithinMs && index === steps.length - 1
    if (gesture ? gesture.recorded : isQuick) replaceStep(state)
    else appendStep(state)
    now = state
    if (gesture) gesture.recorded = true
    // Nothing joins a step that only waited.
    lastChangeAt = steps[index] === awaitingRoom ? null : at
  }

  function observe(state: EditorSnapshot, key: unknown, at: number = Date.now()): boolean {
    if (!context || !Object.is(context.key, key)) {
      reset(state, key)
      return false
    }
    const snapshot = takeSnapshot(state)
    shown = state.slides
    if (restored) {
      const isRestored = deepEqual(snapshot, restored)
      restored = null
      if (isRestored) {
        now = snapshot
        lastChangeAt = null
        return false
      }
    }
    if (isCancelPending) {
      const isUndone = isGestureUndone(snapshot)
      isCancelPending = false
      gesture = null
      lastChangeAt = null
      if (isUndone) {
        dropLastStep(snapshot)
        return true
      }
    }
    if (areSlidesSame(snapshot, now!)) {
      if (!deepEqual(snapshot, now)) lastChangeAt = null
      now = snapshot
      return false
    }
    if (isGestureUndone(snapshot)) {
      dropLastStep(snapshot)
      gesture = { recorded: false }
      lastChangeAt = null
      return true
    }
    recordChange(snapshot, at)
    return true
  }

  function arrive(state: EditorSnapshot, key: unknown): void {
    const undone = steps.slice(index + 1)
    if (!observe(state, key)) return
    let shown = known.get(now!.slides)!
    for (const step of undone) {
      const [before, after] = [known.get(step.from!.slides)!, known.get(step.state.slides)!]
      if (areMixed({ before, after, shown })) continue
      shown = changeKnownSlides({ before, after, shown })
      steps.push(step)
    }
  }

  function join(state: EditorSnapshot): void {
    const step = steps[index]
    if (!step) return
    const before = now!
    now = takeSnapshot(state)
    shown = state.slides
    // The open gesture goes on from here.
    if (step.from && gesture?.recorded) {
      steps[index] = { ...step, from: withChange(before, step.from), state: now }
    }
    lastChangeAt = null
  }

  function move(by: -1 | 1, callback: RestoreCallback<Meta> | null): boolean {
    isCancelPending = false
    gesture = null
    const beside = stepBeside(by)
    if (!beside) return false
    const { step, state } = beside
    // The way back leads to exactly what is shown now.
    Object.assign(step, by < 0 ? { from: state, state: now } : { from: now, state })
    // Before the callback, which may render and observe at once.
    restored = state
    now = state
    if (step === awaitingRoom) awaitingRoom = null
    index += by
    lastChangeAt = null
    const slides = slidesToShow(state.slides)
    slideKeys.recall(slides, [...known.get(state.slides)!.keys()])
    callback?.({ ...state, slides }, step.meta)
    return true
  }

  return {
    observe,
    arrive,
    reset,
    join,
    beginGesture() {
      gesture = { recorded: false }
      isCancelPending = false
      lastChangeAt = null
    },
    endGesture() {
      // A cancelled gesture still has to see the state that the editor put back.
      if (!isCancelPending) gesture = null
      lastChangeAt = null
    },
    cancelGesture() {
      if (!gesture) return
      isCancelPending = gesture.recorded
      if (!gesture.recorded) gesture = null
      lastChangeAt = null
    },
    awaitRoom() {
      awaitingRoom = steps[index] ?? null
      lastChangeAt = null
    },
    undo: (callback) => move(-1, callback ?? onRestore),
    redo: (callback) => move(1, callback ?? onRestore),
    setRestore(callback) {
      onRestore = callback
    },
    beside(by) {
      const beside = stepBeside(by)
      return beside && { state: beside.state, meta: beside.step.meta }
    },
    get undoable() {
      return index
    },
    get canUndo() {
      return index > 0
    },
    get canRedo() {
      return index < steps.length - 1
    },
    get size() {
      return steps.length
    },
    get undoMeta() {
      return index > 0 ? steps[index]!.meta : null
    },
    get redoMeta() {
      return steps[index + 1]?.meta ?? null
    },
    get current() {
      return deepCopy(now)
    },
  }
}
