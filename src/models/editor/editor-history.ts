import { deepCopy, deepEqual } from '../core/deep-values.ts'
import { isRecord } from '../core/json.ts'
import { joinEdits } from '../drafts/join-edits.ts'
import type { Slide } from '../slide/slide-types.ts'

/*
 * Undo and redo. The editor hands over its state after every render, and whatever differs from the last
 * state becomes a step: no control takes part in it. Quick changes and whole gestures are one step.
 */

/** What the editor shows of a draft. Slides are replaced, never changed in place. */
export interface EditorSnapshot {
  slides: Slide[]
  theme?: string
  studioImage?: string
}

export type RestoreCallback<Meta> = (state: EditorSnapshot, meta: Meta | null) => void

export interface EditorHistoryOptions<Meta> {
  coalesceMs?: number
  maxEntries?: number
  /** Names the step between two states, for the undo button. */
  describe?(before: EditorSnapshot, after: EditorSnapshot): Meta
}

export interface EditorHistory<Meta> {
  /** Records the state; answers whether the timeline changed. Another context key starts a new one. */
  observe(state: EditorSnapshot, contextKey: unknown, at?: number): boolean
  /** Takes over what came from elsewhere: no step, and no other step takes it back unless both changed the same. */
  join(state: EditorSnapshot): void
  beginGesture(): void
  endGesture(): void
  /** For a gesture whose changes the editor takes back itself. */
  cancelGesture(): void
  undo(onRestore?: RestoreCallback<Meta>): boolean
  redo(onRestore?: RestoreCallback<Meta>): boolean
  reset(state: EditorSnapshot, contextKey: unknown): void
  setRestore(callback: RestoreCallback<Meta> | null): void
  /** The state one step back or on, with the change between; to be read only. */
  beside(by: -1 | 1): { state: EditorSnapshot; meta: Meta | null } | null
  readonly canUndo: boolean
  readonly canRedo: boolean
  readonly size: number
  readonly undoMeta: Meta | null
  readonly redoMeta: Meta | null
  readonly current: EditorSnapshot | null
}

interface Step<Meta> {
  state: EditorSnapshot
  /** Describes the change that led here; the first step has none. */
  meta: Meta | null
  /** The last that came from elsewhere and is part of the state. */
  arrived: Arrival
}

/** Something that came from elsewhere. Past steps take it in when somebody goes back to them. */
interface Arrival {
  before: EditorSnapshot | null
  after: EditorSnapshot | null
  next: Arrival | null
}

export const EDITOR_HISTORY_DEFAULTS = Object.freeze({ coalesceMs: 500, maxEntries: 100 })

export const cloneEditorState = deepCopy
export const editorStatesEqual = deepEqual

export function createEditorHistory<Meta = string>({
  coalesceMs = EDITOR_HISTORY_DEFAULTS.coalesceMs,
  maxEntries = EDITOR_HISTORY_DEFAULTS.maxEntries,
  describe,
}: EditorHistoryOptions<Meta> = {}): EditorHistory<Meta> {
  const mergeWithinMs = Math.max(0, coalesceMs)
  const limit = Math.max(1, Math.floor(maxEntries))
  let steps: Step<Meta>[] = []
  let index = -1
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
  let newest: Arrival = { before: null, after: null, next: null }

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

  function takeSnapshot({ slides = [], theme, studioImage }: EditorSnapshot): EditorSnapshot {
    return {
      slides: Array.isArray(slides) ? slides.map(copySlide) : deepCopy(slides),
      theme: deepCopy(theme),
      studioImage: deepCopy(studioImage),
    }
  }

  function describeStep(before: EditorSnapshot, after: EditorSnapshot): Meta | null {
    try {
      return describe?.(before, after) ?? null
    } catch {
      return null
    }
  }

  /** A step's state, together with everything that came from elsewhere since. */
  function stateOf(step: Step<Meta>): EditorSnapshot {
    for (let arrival = step.arrived.next; arrival; arrival = arrival.next) {
      const [base, mine, theirs] = [arrival.before!, step.state, arrival.after!].map(asDraft)
      const { slides, theme, image } = joinEdits({
        base: base!,
        mine: mine!,
        theirs: theirs!,
        mineWins: 'undo',
      })
      step.state = { slides, theme, studioImage: image } as EditorSnapshot
      step.arrived = arrival
    }
    return step.state
  }

  function appendStep(state: EditorSnapshot): void {
    const meta = describeStep(steps[index]!.state, state)
    steps = [...steps.slice(0, index + 1), { state, meta, arrived: newest }].slice(-limit)
    steps[0]!.meta = null
    index = steps.length - 1
  }

  function replaceStep(state: EditorSnapshot): void {
    const before = steps[index - 1]
    const meta = steps[index]!.meta ?? (before ? describeStep(stateOf(before), state) : null)
    steps[index] = { state, meta, arrived: newest }
  }

  /** Whether the open gesture is back where it began, so that its step says nothing. */
  function isGestureUndone(state: EditorSnapshot): boolean {
    const isLast = index > 0 && index === steps.length - 1
    return gesture?.recorded === true && isLast && deepEqual(state, stateOf(steps[index - 1]!))
  }

  function dropLastStep(): void {
    steps.pop()
    index--
  }

  function reset(state: EditorSnapshot, key: unknown): void {
    copies = new WeakMap()
    shown = state.slides
    steps = [{ state: takeSnapshot(state), meta: null, arrived: newest }]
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
    if (gesture) gesture.recorded = true
    lastChangeAt = at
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
        steps[index]!.state = snapshot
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
        dropLastStep()
        return true
      }
    }
    if (deepEqual(snapshot, steps[index]!.state)) return false
    if (isGestureUndone(snapshot)) {
      dropLastStep()
      gesture = { recorded: false }
      lastChangeAt = null
      return true
    }
    recordChange(snapshot, at)
    return true
  }

  function join(state: EditorSnapshot): void {
    const step = steps[index]
    if (!step) return
    const after = takeSnapshot(state)
    shown = state.slides
    // Pictures that come one after another, with nothing edited between them, are taken in at once.
    const isSame = newest.after === step.state && steps.every((one) => one === step || one.arrived !== newest)
    if (isSame) newest.after = after
    else {
      newest.next = { before: step.state, after, next: null }
      newest = newest.next
    }
    step.state = after
    step.arrived = newest
    lastChangeAt = null
  }

  function move(by: -1 | 1, callback: RestoreCallback<Meta> | null): boolean {
    isCancelPending = false
    gesture = null
    const target = steps[index + by]
    if (!target) return false
    const meta = by < 0 ? steps[index]!.meta : target.meta
    const state = stateOf(target)
    // Before the callback, which may render and observe at once.
    restored = state
    index += by
    lastChangeAt = null
    callback?.({ ...state, slides: slidesToShow(state.slides) }, meta)
    return true
  }

  return {
    observe,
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
    undo: (callback) => move(-1, callback ?? onRestore),
    redo: (callback) => move(1, callback ?? onRestore),
    setRestore(callback) {
      onRestore = callback
    },
    beside(by) {
      const step = steps[index + by]
      return step ? { state: stateOf(step), meta: (by < 0 ? steps[index]! : step).meta } : null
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
      const step = steps[index]
      return step ? deepCopy(step.state) : null
    },
  }
}

function asDraft({ slides, theme, studioImage }: EditorSnapshot) {
  return { slides, theme, image: studioImage }
}
