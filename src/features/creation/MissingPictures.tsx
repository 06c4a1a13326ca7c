/*
 * Asks the service for a draft's creation job while slides lack photos, and shows a warning with
 * one button if that job can go on. The number of gaps decides whether to ask at all, and together
 * with the answer it gives the possible steps. Live events repeat the request, so the warning can
 * come and go during editing.
 */
import { type JSX, useEffect, useState } from 'react'
import { apiRequest } from '../../clients/json-request.ts'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { subscribeChanges } from '../../clients/live-events.ts'
import { Button } from '../../kit/Button.tsx'
import { ErrorBanner } from '../../kit/ErrorBanner.tsx'
import { listOf } from '../../models/core/json.ts'
import type { CreationProgress } from '../../models/creation/creation-progress.ts'
import { creationSteps } from '../../models/creation/creation-steps.ts'
import { photoGaps } from '../../models/drafts/pending-images.ts'
import type { Slide } from '../../models/slide/slide-types.ts'
import { DROPPED_PICTURES } from '../../models/status/status.ts'

interface MissingPicturesProps {
  draftId: string
  slides: readonly Slide[]
  onOpenCreation: (jobId: string) => void
  onContinueCreation: (jobId: string) => void
}

/** Leads from a slideshow to the creation that still owes it pictures. */
export function MissingPictures({
  draftId,
  slides,
  onOpenCreation,
  onContinueCreation,
}: MissingPicturesProps): JSX.Element | null {
  const { t } = useLocale()
  const [job, setJob] = useState<CreationProgress['job'] | null>(null)
  const count = photoGaps(slides).length
  // The effect depends on this boolean, not on the count: going from 3 gaps to 2 neither asks
  // again nor subscribes anew, while going from 1 to 0 runs the cleanup.
  const hasGaps = count > 0
  useEffect(() => {
    if (!hasGaps) return
    const ended = new AbortController()
    const path = `public-adapt?draftId=${encodeURIComponent(draftId)}`
    const read = () =>
      apiRequest<Partial<CreationProgress>>(path, undefined, { signal: ended.signal }).then(
        (answer) => setJob(answer.job ?? null),
        () => {
          // The slideshow can be edited without it.
        },
      )
    void read()
    // It may end while one edits, also with the service; a slide that has come back is missed once it is saved.
    const endChanges = subscribeChanges((frame, { kinds }) => {
      // Other frames count only if they name one of these two kinds, so unrelated news costs no
      // request; `hello` counts whatever it carries.
      const isMeant = listOf(kinds).some((kind) => kind === 'adaptation-job' || kind === 'draft')
      if (frame === 'hello' || isMeant) void read()
    })
    return () => {
      endChanges()
      ended.abort()
    }
  }, [draftId, hasGaps])

  // `job` keeps its last answer once the gaps are filled, so they are checked here again.
  const steps = job && hasGaps ? creationSteps(job, count) : []
  if (!job || !steps.includes('continue')) return null
  // Decides the handler and the label together. The price is left out here, since this button only
  // opens the creation.
  const canChoose = steps.includes('choose-photos')
  /** Pictures that may have been paid for are asked for again. */
  const price = job.droppedPictures ? DROPPED_PICTURES : job.errorCode ? job.errorDetail : null
  return (
    <ErrorBanner
      tone="warning"
      title={
        count === 1
          ? t('Text und alle anderen Bilder sind gespeichert. 1 Slide braucht noch ein Foto.')
          : t('Text und fertige Bilder sind gespeichert. {count} Slides brauchen noch ein Foto.', { count })
      }
      action={
        <Button size="compact" onClick={() => (canChoose ? onOpenCreation : onContinueCreation)(job.id)}>
          {t(canChoose ? 'Fehlende Bilder ersetzen' : 'Erstellung fortsetzen')}
        </Button>
      }
    >
      {!canChoose && price && t(price)}
    </ErrorBanner>
  )
}
