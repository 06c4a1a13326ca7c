import { AppError } from '../../src/models/core/app-error.ts'
import { clipText } from '../../src/models/core/clip-text.ts'
import type { JsonRecord } from '../../src/models/core/json.ts'
import { storageProblem } from '../../src/models/core/storage-problem.ts'
import { isOpenCreation } from '../../src/models/creation/creation-job.ts'
import { holdsItsDraft } from '../../src/models/drafts/post-hold.ts'
import { belongsToWorkspace } from '../../src/models/workspace/workspaces.ts'
import type { DocumentStore } from '../core/document-store.ts'
import type { SaveDraft } from './draft-routes.ts'

/** Why a draft can't go to the trash yet, as the reply that says so. */
export type TrashBlocker = { code: string; error: string; message: string }

const blockers = [
  {
    kind: 'adaptation-job',
    isOpen: isOpenCreation,
    code: 'draft-active-job',
    message: 'Dieser Entwurf wird noch vorbereitet. Warte, bis der Auftrag abgeschlossen ist.',
  },
  {
    kind: 'publication',
    isOpen: ({ status }: JsonRecord) => holdsItsDraft(status),
    code: 'draft-active-publication',
    message:
      'Dieser Entwurf gehört noch zu einem offenen Veröffentlichungsversuch. Prüfe oder schließe ihn zuerst.',
  },
]

export function draftTrashBlocker(
  store: Pick<DocumentStore, 'cachedList'>,
  draft: { id: string },
  workspaceId: string,
): TrashBlocker | null {
  const blocker = blockers.find(({ kind, isOpen }) =>
    store
      .cachedList(kind)
      .some(
        (record) =>
          String(record.draftId) === draft.id && isOpen(record) && belongsToWorkspace(record, workspaceId),
      ),
  )
  return blocker ? { code: blocker.code, error: blocker.message, message: blocker.message } : null
}

export interface CreationEstimate {
  /** Typical duration in seconds; null while too few creations were measured. */
  estimate: number | null
  samples: number
}

const fewestSamples = 3
const longestCreationMs = 3_600_000

export function estimateCreation(jobs: readonly JsonRecord[]): CreationEstimate {
  const durations = jobs
    .filter((job) => job.status === 'completed' && job.createdAt)
    .map((job) => Date.parse(String(job.updatedAt)) - Date.parse(String(job.createdAt)))
    .filter((ms) => ms > 0 && ms < longestCreationMs)
    .sort((a, b) => a - b)
  const typical = durations[Math.floor(durations.length / 2)]
  const isKnown = typical !== undefined && durations.length >= fewestSamples
  return { estimate: isKnown ? Math.round(typical / 1000) : null, samples: durations.length }
}

type CreationJob = JsonRecord & { id: string }

interface PartialDraftOptions {
  store: DocumentStore
  saveDraft: SaveDraft
  /** The draft that an ended remix can still give, or null. */
  partialRemixDraft: (job: JsonRecord) => JsonRecord | null
  /** Creations that ended before this moment are left alone. */
  since: number
}

const endedWithoutDraft = ['cancelled', 'blocked', 'failed', 'error']

/** Keeps what a remix had made when it ended early. Every creation is tried once. */
export function savePartialDrafts({ store, saveDraft, partialRemixDraft, since }: PartialDraftOptions): void {
  for (const job of store.cachedList<CreationJob>('adaptation-job')) {
    if (!endedWithoutDraft.includes(String(job.status)) || !(Date.parse(String(job.updatedAt)) >= since)) {
      continue
    }
    // Earlier versions marked a job before they saved its draft; a restart in between left it without one.
    const { partialDraftId, ...ended } = job
    try {
      const draft = partialRemixDraft(partialDraftId === 'saving' ? ended : job)
      if (!draft) continue
      // Together, so that no restart can save the draft a second time.
      store.transaction(() => {
        const { id, updatedAt } = saveDraft(draft)
        store.put('adaptation-job', { ...job, partialDraftId: id, partialDraftAt: updatedAt })
      })
    } catch (error) {
      // The disk refuses this note, too: the next look may find room.
      if (storageProblem(error)) return
      const reason = error instanceof AppError ? error.message : String(error)
      const partialDraftError = clipText(reason, 200)
      store.put('adaptation-job', { ...job, partialDraftId: 'failed', partialDraftError })
    }
  }
}
