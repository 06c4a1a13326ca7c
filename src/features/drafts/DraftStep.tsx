import { type JSX, useEffect, useState } from 'react'
import { loadPatiently } from '../../clients/load-patiently.ts'
import type { StatusRecord } from '../../models/status/status-types.ts'
import { useActivityCenter } from '../activity/activity-context.ts'

type Buttons = typeof import('../publications/PostStepButtons.tsx').PostStepButtons
let loaded: Buttons | undefined

const needsOwner = ['needs-you', 'failed', 'uncertain']

/** Below a slideshow's card: what its latest post needs of its owner. Most have nothing there. */
export function DraftStep({
  draftId,
  status,
}: {
  draftId: string
  status: StatusRecord | null | undefined
}): JSX.Element | null {
  return status && needsOwner.includes(status.state) ? <NextStep draftId={draftId} /> : null
}

function NextStep({ draftId }: { draftId: string }) {
  const activity = useActivityCenter()
  const row = activity?.draftRow(draftId)
  const [PostStepButtons, setButtons] = useState(() => loaded)
  useEffect(() => {
    if (loaded) return
    loadPatiently(() => import('../publications/PostStepButtons.tsx')).then(
      (file) => {
        loaded = file.PostStepButtons
        setButtons(() => loaded)
      },
      () => {
        // The post's own page has the same buttons.
      },
    )
  }, [])
  if (!activity || !row?.post) return null
  return (
    <div className="draft-step">
      {PostStepButtons && (
        <PostStepButtons
          post={row.post}
          most={1}
          size="compact"
          quiet
          onOpen={() => activity.open(row)}
          onRenew={(wish) => activity.renew(wish)}
        />
      )}
    </div>
  )
}
