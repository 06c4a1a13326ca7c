import type { Slide, TextRole } from './slide-types.ts'
import type { MeasureContext } from './text-measure.ts'
import { referenceTextSizing, type TextSizing } from './text-sizing.ts'

/** A title such as "#3 Lissabon": the rank is drawn apart, only the rest is fitted as the title. */
export function rankTitle(title: unknown): { rank: string; rest: string } | null {
  const match = typeof title === 'string' ? /^#([1-9]\d?)\s+([^\n]+)$/.exec(title) : null
  return match ? { rank: match[1]!, rest: match[2]! } : null
}

/** Sizes the part of a title or body that is drawn in its frame. */
export function drawnTextSizing(ctx: MeasureContext, slide: Partial<Slide>, role: TextRole): TextSizing {
  return referenceTextSizing(ctx, slide, role, role === 'title' ? rankTitle(slide.title)?.rest : undefined)
}
