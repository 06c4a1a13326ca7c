import { clamp } from '../core/numbers.ts'
import { MAX_SLIDES, MIN_SLIDES } from '../drafts/slide-mapping.ts'

// What can be wished for in a creation, and what it is without a wish.

export const DEFAULT_CREATOR_FORMAT = 'Passend zum Thema'
/** Drafts of one idea that differ only in how their first slide opens. */
export const SERIES_SIZE = 3
export const IDEA_MIN_LENGTH = 3
export const IDEA_MAX_LENGTH = 500
export const AI_MAX_SLIDES = MAX_SLIDES
export const OFFLINE_MAX_SLIDES = 5
export const TEMPLATE_SLIDE_LIMIT = 10

export interface IdeaCheck {
  ok: boolean
  error: 'empty' | 'short' | 'long' | null
  /** Without the blanks around it. */
  length: number
}

export function validateIdea(topic: unknown): IdeaCheck {
  const text = String(topic ?? '')
  const { length } = text.trim()
  const error =
    length === 0
      ? 'empty'
      : length < IDEA_MIN_LENGTH
        ? 'short'
        : text.length > IDEA_MAX_LENGTH
          ? 'long'
          : null
  return { ok: error === null, error, length }
}

export function slideLimit(ai: boolean): number {
  return ai ? AI_MAX_SLIDES : OFFLINE_MAX_SLIDES
}

export function clampSlideCount(value: unknown, ai: boolean): number {
  const count = Number(value)
  return clamp(Number.isFinite(count) ? Math.round(count) : MIN_SLIDES, MIN_SLIDES, slideLimit(ai))
}

/** A stored or spoken wish for a number of slides; 6 when it names none. */
export function wishedSlideCount(wish: unknown, most: number = AI_MAX_SLIDES): number {
  return clamp(Math.round(Number(wish)) || 6, MIN_SLIDES, most)
}
