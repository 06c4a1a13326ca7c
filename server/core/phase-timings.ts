import { type JsonRecord, recordOf } from '../../src/models/core/json.ts'
import { isFiniteNumber } from '../../src/models/core/numbers.ts'

// How long the phases of a creation take: numbers and names only, never a prompt, a text or a path.

const numberFields = [
  'batch',
  'slides',
  'index',
  'attempt',
  'ms',
  'firstEventMs',
  'imageStartMs',
  'doneMs',
  'retryNotices',
]
const textFields = { phase: 40, model: 40, effort: 12, exit: 12, startedAt: 40, kind: 20 }
const exits = ['ok', 'stall', 'timeout', 'error', 'cancelled', 'skipped']

/** The fields that may be kept, reduced to harmless characters. */
export function timingEntry(value: unknown): JsonRecord {
  const given = recordOf(value)
  const entry: JsonRecord = {}
  for (const field of numberFields) {
    if (isFiniteNumber(given[field])) entry[field] = Math.round(given[field])
  }
  for (const [field, length] of Object.entries(textFields)) {
    const text = typeof given[field] === 'string' ? given[field].replace(/[^\w.:+-]/g, '') : ''
    if (text) entry[field] = text.slice(0, length)
    else if (field === 'phase') entry.phase = 'unknown'
  }
  if (entry.exit && !exits.includes(String(entry.exit))) entry.exit = 'error'
  return entry
}

export function timingLine(scope: string, id: string, value: unknown): string {
  const { phase, startedAt: _left, ...fields } = timingEntry(value)
  const name = id.replace(/[^\w-]/g, '').slice(0, 8) || '-'
  const parts = Object.entries(fields).map(([field, part]) => `${field}=${part}`)
  return [`[timing] ${scope}=${name}`, `phase=${phase}`, ...parts].join(' ')
}

export type RecordTiming = (entry: JsonRecord) => void

/** Does the work and records how long it took, whether it succeeds or not. */
export async function timed<Result>(
  record: RecordTiming,
  phase: string,
  work: () => Promise<Result>,
  extra: JsonRecord = {},
): Promise<Result> {
  const start = performance.now()
  const note = (exit: string) => record({ phase, ...extra, ms: performance.now() - start, exit })
  try {
    const result = await work()
    note('ok')
    return result
  } catch (error) {
    const message = error instanceof Error ? error.message : ''
    note(/abgebrochen|cancel/i.test(message) ? 'cancelled' : 'error')
    throw error
  }
}
