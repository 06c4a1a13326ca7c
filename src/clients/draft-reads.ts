import { AppError, isRefused } from '../models/core/app-error.ts'
import { UNREACHABLE } from '../models/core/unreachable.ts'
import type { DraftCard } from '../models/drafts/draft-card.ts'
import type { Draft } from '../models/drafts/draft-types.ts'
import type { Slide } from '../models/slide/slide-types.ts'
import { apiRequest } from './json-request.ts'

// Lists hold cards. What lies behind them is read here, when it is wanted.

/** A computer that sleeps never answers, nor does it refuse. */
const TIMEOUT_MS = 20_000

/** A whole saved slideshow. */
export async function readDraft(id: string, workspaceId?: string): Promise<Draft> {
  try {
    const limits = { workspaceId, timeoutMs: TIMEOUT_MS }
    return await apiRequest<Draft>(`drafts/${encodeURIComponent(id)}`, undefined, limits)
  } catch (error) {
    const isSilence = error instanceof DOMException && error.name === 'TimeoutError'
    throw isSilence ? new AppError(UNREACHABLE, { cause: error }) : error
  }
}

/** Whether somebody has written on a slideshow since it was made, or thrown it away. */
export async function isWrittenOn({ id, updatedAt, workspaceId }: Draft): Promise<boolean> {
  try {
    // Another brand, which may be open by now, doesn't know it.
    const draft = await readDraft(id, workspaceId)
    return draft.updatedAt !== updatedAt || Boolean(draft.trashedAt)
  } catch (error) {
    return isRefused(error)
  }
}

/** For an answer that brings a new slideshow. */
export const isAnswerWrittenOn = async ({ draft }: { draft?: Draft }): Promise<boolean> =>
  draft !== undefined && isWrittenOn(draft)

/** The ids of all slideshows with these words anywhere in their texts. */
export async function findDrafts(words: string, signal?: AbortSignal): Promise<string[]> {
  const query = new URLSearchParams({ search: words })
  return (await apiRequest<{ ids: string[] }>(`drafts?${query}`, undefined, { signal })).ids
}

/** One slide of a draft as it is drawn: the others only count. */
export type SlideView = Pick<Draft, 'theme' | 'brand' | 'image' | 'language' | 'slides'>

/** By card and slide: a slideshow that is written gets a new card. */
const views = new WeakMap<DraftCard, Map<number, SlideView>>()

export function knownSlideView(card: DraftCard, index: number): SlideView | undefined {
  return views.get(card)?.get(index)
}

export async function readSlideView(card: DraftCard, index: number): Promise<SlideView> {
  const known = knownSlideView(card, index)
  if (known) return known
  const path = `drafts/${encodeURIComponent(card.id)}/slide?index=${index}`
  const { slide, ...look } = await apiRequest<SlideView & { slide: Slide | null }>(path)
  const slides = new Array<Slide>(card.slideCount)
  if (slide) slides[index] = slide
  const view = { ...look, slides }
  views.set(card, (views.get(card) ?? new Map<number, SlideView>()).set(index, view))
  return view
}
