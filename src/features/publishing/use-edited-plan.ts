import { useEffect, useEffectEvent, useRef, useState } from 'react'
import { usePublicationHistory } from '../../clients/publication-history-client.ts'
import { closeToast, showToast } from '../../kit/toast-stack.ts'
import type { ListedPublication } from '../../models/publishing/listed-publication.ts'

const NOTICE = 'edited-plan'

interface EditedPlanOptions {
  draftId: string | null
  /** Something is not saved yet. */
  dirty: boolean
  /** The video studio stands in front, and says it itself. */
  isCovered: boolean
  /** Rises each time that somebody opens the publishing panel. */
  panelRequest: number
  /** Opens the publishing panel. */
  onReview: (planned: ListedPublication) => void
}

/** Tells whoever edits a slideshow that its planned post still shows the version before. */
export function useEditedPlan({
  draftId,
  dirty,
  isCovered,
  panelRequest,
  onReview,
}: EditedPlanOptions): void {
  const { publications, refresh } = usePublicationHistory()
  const own = publications.filter((post) => post.draftId === draftId && post.planned && !post.trashedAt)
  // Another one may have its new version already.
  const planned = own.find(({ slideshow }) => slideshow === 'edited') ?? own[0]
  const isEdited = planned?.slideshow === 'edited'

  const wasDirty = useRef(dirty)
  const lookAgain = useEffectEvent(() => {
    if (planned) refresh().catch(() => {})
  })
  useEffect(() => {
    if (wasDirty.current && !dirty) lookAgain()
    wasDirty.current = dirty
  }, [dirty])

  // Whoever is in the panel is where the notice leads, and has its buttons below it.
  const [isThere, setThere] = useState(false)
  useEffect(() => setThere(panelRequest > 0), [panelRequest])
  useEffect(() => {
    if (dirty || isCovered) setThere(false)
  }, [dirty, isCovered])

  const review = useEffectEvent(() => planned && onReview(planned))
  useEffect(() => {
    if (!isEdited || isThere || isCovered) return
    showToast({
      id: NOTICE,
      tone: 'warn',
      message: 'Dein geplanter Beitrag zeigt noch die frühere Version. So geht er nicht raus.',
      duration: Number.POSITIVE_INFINITY,
      isOfPage: true,
      action: { label: 'Neue Version prüfen', onClick: () => review() },
    })
    return () => closeToast(NOTICE)
  }, [isEdited, isThere, isCovered])
}
