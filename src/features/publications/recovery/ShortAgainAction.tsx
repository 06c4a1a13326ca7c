import type { JSX } from 'react'
import { usePublicationHistory } from '../../../clients/publication-history-client.ts'
import {
  brandOf,
  preselectedRepublishChannels,
  republishAvailability,
} from '../../../clients/publication-recovery.ts'
import type { ButtonLook } from '../../../kit/Button.tsx'
import type { ListedPublication } from '../../../models/publishing/listed-publication.ts'
import { RepublishAction } from '../RepublishAction.tsx'

const only = ['youtube']

/** Sends a Short anew that never reached YouTube; nothing where another post has brought it there, or does. */
export function ShortAgainAction({
  job,
  look,
  onResult,
}: {
  job: ListedPublication
  look: ButtonLook
  onResult: ((publication: ListedPublication) => void) | undefined
}): JSX.Element | null {
  const { publications } = usePublicationHistory({ workspaceId: brandOf(job) })
  const isOffered =
    republishAvailability(job, only, brandOf(job)).visible &&
    preselectedRepublishChannels(job, publications).includes('youtube')
  if (!isOffered) return null
  return (
    <div className="result-row-steps">
      <div>
        <RepublishAction
          job={job}
          channels={only}
          look={look}
          blocked={false}
          onResult={(publication) => onResult?.(publication)}
        />
      </div>
    </div>
  )
}
