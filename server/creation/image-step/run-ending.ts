import { creationFailure } from '../../../src/models/ai/recovery.ts'
import type { JsonRecord } from '../../../src/models/core/json.ts'
import type { CreationJob } from '../../../src/models/creation/creation-job.ts'
import type { Draft } from '../../../src/models/drafts/draft-types.ts'
import { missingImageIndexes } from '../../../src/models/drafts/pending-images.ts'
import type { CreationFields } from '../creation-records.ts'
import type { RunPictures } from './run-pictures.ts'

interface RunResult {
  job: CreationJob
  pictures: Pick<RunPictures, 'images' | 'trouble'>
  /** Null when it was thrown away meanwhile. */
  draft: Draft | null
  draftId: string | null
  at: string
}

/** How a creation ends whose slideshow is saved: finished, or with pictures that need a decision. */
export function endOfRun({ job, pictures, draft, draftId, at }: RunResult): {
  text: string
  fields: CreationFields
} {
  const { images, trouble } = pictures
  const { limit, failures } = trouble
  const refusal = trouble.refusal ?? (limit ? null : trouble.declined)
  const count = images.length
  const hasGaps = limit !== null || refusal !== null || failures.length > 0
  const missing = hasGaps ? missingImageIndexes(draft?.slides) : []
  const shared: CreationFields = {
    phase: 'images',
    imageTotal: count,
    imagesRunning: 0,
    imagesPending: 0,
    draftId,
    token: null,
    error: null,
    nativeImages: images.filter(Boolean),
    ...(job.textGuard?.status === 'pending' && {
      textGuard: { status: 'skipped' },
      textGenerationStatus: 'complete',
    }),
  }
  if (missing.length === 0) {
    return {
      text: `${count} native Bilder und der Entwurf sind gespeichert.`,
      fields: {
        ...shared,
        status: 'completed',
        nativeImageStatus: 'complete',
        imageCount: count,
        errorDetail: null,
        recovery: null,
        imageLimit: null,
      },
    }
  }
  const total = draft?.slides.length ?? count
  const there = total - missing.length
  const reason: JsonRecord = limit ? { ...limit } : { reason: 'failed', failures }
  return {
    text: limit
      ? `Bild-Limit erreicht: Text und ${there} von ${total} Bildern sind gespeichert. Wähle Fotos für ${missing.length} Slide(s).`
      : `Text und ${there} von ${total} Bildern sind gespeichert. ${missing.length} Bild(er) konnten nicht erstellt werden: neu erzeugen oder Fotos wählen.`,
    fields: {
      ...shared,
      status: 'needsReview',
      nativeImageStatus: limit ? 'limit' : 'partial',
      imageCount: there,
      ...(refusal
        ? creationFailure(refusal.error)
        : // Only its owner can fill an account again; another provider can be chosen at once.
          {
            errorDetail: null,
            recovery: limit?.provider === 'api' && limit.kind === 'plan' ? 'settings' : null,
          }),
      imageLimit: { ...reason, missing, total, at },
    },
  }
}
