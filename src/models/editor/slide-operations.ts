import { isRecord, recordOf } from '../core/json.ts'
import type { Slide } from '../slide/slide-types.ts'
import { type ChangeDescription, describeEditorChange } from './change-descriptions.ts'
import { createEditorHistory, type EditorHistory } from './editor-history.ts'
import type { SlideKeys } from './slide-keys.ts'
import { slideKeysOf } from './slide-versions.ts'

/*
 * Saving
 */

/** One opened editor. A draft that is opened again gets a new one. */
export interface EditorContext {
  key: number
  /** `null` until a new draft is saved for the first time. */
  draftId: string | null
  /** Settles when every save queued so far has settled. */
  saveTail: Promise<unknown>
  rewrite: { readonly signal: unknown; abort(reason?: unknown): void } | null
  /** Finds the slide that an answer was asked for. */
  slideKeys: SlideKeys
  /** What can be undone, for as long as the slideshow is open: also while its idea or another page shows. */
  history: EditorHistory<ChangeDescription>
  /** Slides as another window, or a creation, has written them: nothing is fitted to them here. */
  received: WeakSet<Slide>
  /** Puts on its slide what the editor only shows so far, such as an open crop: asked for before the slideshow goes anywhere. */
  settle: (() => void) | null
}

let lastContextKey = 0

export function createEditorContext(draftId: string | null = null): EditorContext {
  lastContextKey++
  const slideKeys = slideKeysOf(draftId)
  return {
    key: lastContextKey,
    draftId,
    saveTail: Promise.resolve(),
    rewrite: null,
    slideKeys,
    history: createEditorHistory({ describe: describeEditorChange, slideKeys }),
    received: new WeakSet(),
    settle: null,
  }
}

/** Saves of one editor run one after another, each with the id that the one before it returned. */
export function queueDraftSave<Body extends object, Saved extends { id: string }>(
  context: EditorContext,
  body: Body,
  persist: (body: Body & { id: string | null }) => Promise<Saved>,
): Promise<Saved> {
  const save = context.saveTail.then(async () => {
    const saved = await persist({ ...body, id: context.draftId })
    context.draftId = saved.id
    return saved
  })
  // A failed save must not hold up the next one; its caller sees the failure.
  context.saveTail = save.catch(() => undefined)
  return save
}

/*
 * Images that arrive later
 */

interface StoredImages {
  slides?: unknown
  lateImages?: unknown
}

/** Fills in the images that a running creation has finished since the draft was opened. */
export function mergeLateImages(slides: Slide[], stored: StoredImages | null | undefined): Slide[] {
  if (!Array.isArray(slides) || !Array.isArray(stored?.slides)) return slides
  const lateImages = recordOf(stored.lateImages)
  const awaited = new Set(stored.slides.map((slide) => (isRecord(slide) ? slide.imagePending : undefined)))
  const merged = slides.map((slide) => {
    const marker = slide.imagePending
    if (typeof marker !== 'string' || (awaited.has(marker) && !slide.image)) return slide
    const { imagePending, ...rest } = slide
    const late = Object.hasOwn(lateImages, marker) ? lateImages[marker] : undefined
    return typeof late === 'string' && late && !slide.image ? { ...rest, image: late } : rest
  })
  return merged.some((slide, index) => slide !== slides[index]) ? merged : slides
}

/** Marks the slides that wait for a picture again, since their creation goes on. */
export function markAwaited(slides: Slide[], stored: readonly Slide[]): Slide[] {
  return slides.map((slide, index) => {
    const { imagePending, imagePrompt } = stored[index] ?? {}
    const isAwaited = imagePending && !slide.image && !slide.imagePending && slide.imagePrompt === imagePrompt
    return isAwaited ? { ...slide, imagePending } : slide
  })
}

export function hasPendingImages(slides: unknown): boolean {
  return (
    Array.isArray(slides) &&
    slides.some((slide) => isRecord(slide) && typeof slide.imagePending === 'string' && !slide.image)
  )
}
