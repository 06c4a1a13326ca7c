import { isRecord } from '../../models/core/json.ts'

/** Pages that the editor's "back" can lead to. */
const RETURN_PAGES = Object.freeze([
  'workspace',
  'discover',
  'resources',
  'library',
  'published-library',
  'plan',
  'automations',
  'results',
])

export function returnTarget(from: string, fallback = 'workspace'): string {
  return RETURN_PAGES.includes(from) ? from : fallback
}

/** The page that "back" leads to after a move from `current` to `next`. */
export function nextReturnPage(current: string, next: string, previous = 'workspace'): string {
  return next === 'studio' && RETURN_PAGES.includes(current) ? current : previous
}

const DRAFT_POSITIONS_KEY = 'radarez:draft-slide:v1'
const POSITIONS_MAX = 60

interface DraftPosition {
  index: number
  /** Epoch milliseconds of the last change. */
  at: number
}

/** Whatever is stored under a draft's id may be damaged. */
type StoredPositions = Record<string, Partial<DraftPosition> | null | undefined>

export interface DraftPositions {
  /** The slide that a reopened draft shows. */
  get(draftId: string | null | undefined, slideCount?: number): number
  set(draftId: string | null | undefined, index: number): void
}

/** Remembers the selected slide of the drafts that were edited last. */
export function createDraftPositions(
  storage: Pick<Storage, 'getItem' | 'setItem'>,
  key: string = DRAFT_POSITIONS_KEY,
  now: () => number = Date.now,
): DraftPositions {
  const read = (): StoredPositions => {
    try {
      const stored: unknown = JSON.parse(storage.getItem(key) ?? '{}')
      return isRecord(stored) ? (stored as StoredPositions) : {}
    } catch {
      return {}
    }
  }
  return {
    get(draftId, slideCount = Number.POSITIVE_INFINITY) {
      const index = draftId ? read()[draftId]?.index : undefined
      if (typeof index !== 'number' || !Number.isInteger(index) || index < 0) return 0
      return Math.min(index, Math.max(0, slideCount - 1))
    },
    set(draftId, index) {
      if (!draftId || !Number.isInteger(index) || index < 0) return
      const positions = read()
      if (positions[draftId]?.index === index) return
      const newest = Object.entries({ ...positions, [draftId]: { index, at: now() } })
        .sort(([, a], [, b]) => (b?.at ?? 0) - (a?.at ?? 0))
        .slice(0, POSITIONS_MAX)
      try {
        storage.setItem(key, JSON.stringify(Object.fromEntries(newest)))
      } catch {
        // The draft then opens on its first slide.
      }
    },
  }
}

interface CreationState {
  status?: unknown
  draftId?: unknown
  /** Null while there is no draft that can be opened. */
  missingPhotos?: unknown
}

export interface StudioState {
  studioView?: string
  /** A creation was started from this page. */
  creating?: boolean
  job?: CreationState | null
  remix?: boolean
  /** Why a creation could not start. */
  error?: string
}

/** What the studio shows: the editor, the progress of a creation, or a remix beside the post it is made from. */
export function studioScreen({
  studioView = 'editor',
  creating = false,
  job = null,
  remix = false,
  error = '',
}: StudioState = {}): 'editor' | 'progress' | 'compare' {
  if (studioView !== 'progress' || (!creating && !job)) return 'editor'
  const stopped = job ? ['blocked', 'error', 'cancelled'].includes(String(job.status)) : error !== ''
  // Only the progress leads back to a version that lies in the trash.
  const isThrownAway = Boolean(job?.draftId) && job?.missingPhotos === null
  return remix && !stopped && !isThrownAway ? 'compare' : 'progress'
}
