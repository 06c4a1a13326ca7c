/*
 * Joins a new capture of an account with the stored one. Incoming top-level fields override stored
 * ones, while of the stored `raw` only the baseline fields can survive. New and stored samples
 * both pass through `sanitizeBaselineSample` before they are joined, and `creatorBaseline`
 * computes the summary from the result.
 */
import { isRecord, type JsonRecord } from '../core/json.ts'
import { isFiniteNumber } from '../core/numbers.ts'
import { textForm } from '../core/text.ts'
import { BASELINE_SAMPLE_LIMIT, creatorBaseline } from '../discover/outlier-score.ts'
import type { CreatorAccount } from './captured-records.ts'

/** Captures so close together are one reading of a profile that was scrolled. */
const BASELINE_SESSION_MS = 30 * 60 * 1000

export type SampleRow = { id: string; views: number | null; pinned?: true }

/**
 * Answers null when there is no list at all. Of rows with the same id the first stays, and
 * unusable views become null without losing the row.
 */
export function sanitizeBaselineSample(sample: unknown): SampleRow[] | null {
  if (!Array.isArray(sample)) return null
  const rows = new Map<string, SampleRow>()
  for (const row of sample.filter(isRecord)) {
    if (rows.size === BASELINE_SAMPLE_LIMIT) break
    const id = textForm(row.id)
    if (!/^\d{1,25}$/.test(id) || rows.has(id)) continue
    const views = isFiniteNumber(row.views) && row.views >= 0 ? Math.round(row.views) : null
    rows.set(id, { id, views, ...(row.pinned === true ? { pinned: true } : {}) })
  }
  return [...rows.values()]
}

/** The newest numbers win; what a creator usually reaches is only replaced by a newer sample. */
export function mergeAccountCapture<Account extends CreatorAccount>(
  stored: JsonRecord | null,
  incoming: Account,
): Account {
  // The incoming summary is dropped, since it is either computed again from the rows or kept as
  // stored.
  const { baselineSample, baselineCapturedAt, baseline: _summary, ...raw } = incoming.raw
  const storedRaw = isRecord(stored?.raw) ? stored.raw : {}
  const sample = sanitizeBaselineSample(baselineSample) ?? []
  const capturedMs = Date.parse(textForm(baselineCapturedAt))
  const account = { ...stored, ...incoming }
  if (sample.length === 0 || Number.isNaN(capturedMs)) {
    return { ...account, raw: { ...raw, ...storedBaseline(storedRaw) } }
  }

  // A missing stored time parses to NaN, which makes this comparison false, so the stored sample
  // is left out.
  const isSameReading =
    Math.abs(capturedMs - Date.parse(textForm(storedRaw.baselineCapturedAt))) <= BASELINE_SESSION_MS
  const earlier = isSameReading ? (sanitizeBaselineSample(storedRaw.baselineSample) ?? []) : []
  const known = new Set(sample.map((row) => row.id))
  // New rows come first, so they win for a shared id and the limit cuts earlier ones.
  const joined = [...sample, ...earlier.filter((row) => !known.has(row.id))].slice(0, BASELINE_SAMPLE_LIMIT)
  const capturedAt = new Date(capturedMs).toISOString()
  const { handle, median, n } = creatorBaseline({
    handle: incoming.handle,
    sample: joined,
    capturedAt,
    followers: incoming.followers,
  })
  return {
    ...account,
    raw: {
      ...raw,
      baselineSample: joined,
      baselineCapturedAt: capturedAt,
      baseline: { handle, median, n, capturedAt },
    },
  }
}

function storedBaseline({ baselineSample, baselineCapturedAt, baseline }: JsonRecord): JsonRecord {
  return Array.isArray(baselineSample) ? { baselineSample, baselineCapturedAt, baseline } : {}
}
