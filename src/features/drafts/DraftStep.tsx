import { type JSX, useEffect, useState } from 'react'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { loadPatiently } from '../../clients/load-patiently.ts'
import { scopedStorage } from '../../clients/workspace-scope.ts'
import { Button } from '../../kit/Button.tsx'
import type { StatusRecord } from '../../models/status/status-types.ts'
import { useActivityCenter } from '../activity/activity-context.ts'

type Buttons = typeof import('../publications/PostStepButtons.tsx').PostStepButtons
let loaded: Buttons | undefined

const needsOwner = ['needs-you', 'failed', 'uncertain']

const KEPT_KEY = 'radarez:cards-with-step'

function cardsWithStep(): string[] {
  try {
    const kept: unknown = JSON.parse(scopedStorage(localStorage).getItem(KEPT_KEY) ?? '[]')
    return Array.isArray(kept) ? kept : []
  } catch {
    return []
  }
}

/** Below a slideshow's card: what its latest post needs of its owner. Most have nothing there. */
export function DraftStep({
  draftId,
  status,
}: {
  draftId: string
  status: StatusRecord | null | undefined
}): JSX.Element | null {
  // Until the posts are known, a card that had a step keeps its place, so that nothing below it jumps.
  const [hadStep] = useState(() => cardsWithStep().includes(draftId))
  const hasStep = status ? needsOwner.includes(status.state) : status === undefined && hadStep
  useEffect(() => {
    const kept = cardsWithStep()
    if (status === undefined || kept.includes(draftId) === hasStep) return
    const next = hasStep ? [...kept, draftId] : kept.filter((id) => id !== draftId)
    try {
      scopedStorage(localStorage).setItem(KEPT_KEY, JSON.stringify(next))
    } catch {
      // The next time, what is below moves once.
    }
  }, [draftId, status, hasStep])
  if (!hasStep) return null
  return status ? <NextStep draftId={draftId} /> : <div className="draft-step" />
}

function NextStep({ draftId }: { draftId: string }) {
  const activity = useActivityCenter()
  const { t } = useLocale()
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
  if (!activity || !row) return null
  // The card has no room to say so, and one press would plan it a second time.
  const mayBeOut = row.post?.planned?.lastError?.code === 'older-copy'
  if (row.kind === 'channel-post' || row.route === 'plan' || mayBeOut) {
    return (
      <div className="draft-step">
        <Button size="compact" onClick={() => activity.open(row)}>
          {t(row.route === 'plan' || mayBeOut ? 'Details ansehen' : 'Beitrag öffnen')}
        </Button>
      </div>
    )
  }
  if (!row.post) return null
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
