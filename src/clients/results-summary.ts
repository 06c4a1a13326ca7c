import type { JsonRecord } from '../models/core/json.ts'
import { LEGACY_WORKSPACE_ID } from '../models/workspace/workspaces.ts'

/** What the assistant knows of a brand's results. The results screen and the assistant keep it fresh. */
let remembered: { brandId: string; summary: JsonRecord; at: number } | null = null

export function rememberResultsSummary(
  brandId: string | null | undefined,
  summary: JsonRecord | null,
  now = Date.now(),
): void {
  remembered = summary && { brandId: brandId || LEGACY_WORKSPACE_ID, summary, at: now }
}

export function resultsSummaryFor(brandId?: string | null): JsonRecord | null {
  return remembered?.brandId === (brandId || LEGACY_WORKSPACE_ID) ? remembered.summary : null
}

/** Milliseconds since the summary was made; infinite when there is none for this brand. */
export function resultsSummaryAge(brandId?: string | null, now = Date.now()): number {
  return remembered && resultsSummaryFor(brandId) ? now - remembered.at : Number.POSITIVE_INFINITY
}
