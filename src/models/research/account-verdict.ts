import type { JsonRecord } from '../core/json.ts'

export interface AccountFilters {
  /** Percent of an account's posts that are slideshows. */
  minShare?: number
  minViews?: number
  windowDays?: number
}

export interface AccountVerdict {
  status: 'passed' | 'near' | 'failed' | 'unknown'
  label: string
  /** Percent above the weaker filter; null while something is missing. */
  margin: number | null
  /** German. */
  reason: string
}

/** How far a creator reaches the filters of a search. */
export function verdict(
  { slideshowShare, views, windowDays: measuredDays }: JsonRecord,
  { minShare = 50, minViews = 100_000, windowDays = 30 }: AccountFilters = {},
): AccountVerdict {
  const isMeasured = typeof slideshowShare === 'number' && typeof views === 'number'
  if (!isMeasured || typeof measuredDays !== 'number' || measuredDays !== Number(windowDays)) {
    return {
      status: 'unknown',
      label: 'Unvollständig',
      margin: null,
      reason: 'Anteil oder Views im gewählten Zeitraum fehlen.',
    }
  }
  const share = minShare > 0 ? slideshowShare / minShare : 1
  const reach = minViews > 0 ? views / minViews : 1
  // Whole thousandths, so that exactly ten percent below still counts as near.
  const margin = Math.round((Math.min(share, reach) - 1) * 1000) / 1000
  const reason = slideshowShare < minShare ? 'Slideshow-Anteil' : 'Views im Zeitraum'
  const rated = { margin: Math.round(margin * 100), reason }
  if (margin >= 0) return { status: 'passed', label: 'Passed', ...rated }
  return margin >= -0.1
    ? { status: 'near', label: 'Near miss', ...rated }
    : { status: 'failed', label: 'Failed', ...rated }
}
