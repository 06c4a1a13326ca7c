import { type JSX, useEffect, useState } from 'react'
import { apiRequest } from '../../clients/json-request.ts'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { Button } from '../../kit/Button.tsx'
import { ErrorBanner } from '../../kit/ErrorBanner.tsx'
import type { CreationProgress } from '../../models/creation/creation-progress.ts'
import { creationSteps } from '../../models/creation/creation-steps.ts'
import { photoGaps } from '../../models/drafts/pending-images.ts'
import type { Slide } from '../../models/slide/slide-types.ts'

interface MissingPicturesProps {
  draftId: string
  slides: readonly Slide[]
  onOpenCreation: (jobId: string) => void
}

/** Leads from a slideshow to the creation that still owes it pictures. */
export function MissingPictures({
  draftId,
  slides,
  onOpenCreation,
}: MissingPicturesProps): JSX.Element | null {
  const { t } = useLocale()
  const [job, setJob] = useState<CreationProgress['job'] | null>(null)
  const count = photoGaps(slides).length
  useEffect(() => {
    if (count === 0) return
    const ended = new AbortController()
    const path = `public-adapt?draftId=${encodeURIComponent(draftId)}`
    apiRequest<Partial<CreationProgress>>(path, undefined, { signal: ended.signal }).then(
      (answer) => setJob(answer.job ?? null),
      () => {
        // The slideshow can be edited without it.
      },
    )
    return () => ended.abort()
  }, [draftId, count])

  const steps = job && count > 0 ? creationSteps(job, count) : []
  if (!job || !steps.includes('continue')) return null
  return (
    <ErrorBanner
      tone="warning"
      title={
        count === 1
          ? t('Text und alle anderen Bilder sind gespeichert. 1 Slide braucht noch ein Foto.')
          : t('Text und fertige Bilder sind gespeichert. {count} Slides brauchen noch ein Foto.', { count })
      }
      action={
        <Button size="compact" onClick={() => onOpenCreation(job.id)}>
          {t(steps.includes('choose-photos') ? 'Fehlende Bilder ersetzen' : 'Erstellung fortsetzen')}
        </Button>
      }
    />
  )
}
