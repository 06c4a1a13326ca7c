import { clamp } from '../../models/core/numbers.ts'

const USUAL_COUNT = 6

/** A wish for a number of slides, as a number that the service takes. */
export function clampSlideCount(wish: unknown, most = 35): number {
  const count = Math.round(Number(wish))
  return Number.isFinite(count) && count !== 0 ? clamp(count, 2, most) : USUAL_COUNT
}
