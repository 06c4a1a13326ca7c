import { useEffect, useState } from 'react'
import { knownSlideView, readSlideView, type SlideView } from '../clients/draft-reads.ts'
import type { DraftCard } from '../models/drafts/draft-card.ts'
import type { PreviewDraft } from './draft-preview.ts'

interface PreviewWish {
  index: number
  /** Nothing is read before. */
  wanted: boolean
  /** Raised to try again after a failure. */
  attempt: number
}

/** What is needed to draw one slide: of a card it is read first, and until then the last version stays. */
export function usePreviewDraft(
  source: PreviewDraft | DraftCard,
  { index, wanted, attempt }: PreviewWish,
): { draft: PreviewDraft | undefined; unread: boolean } {
  const whole = 'slides' in source ? source : (source as DraftCard).keptHere
  const card = whole ? null : (source as DraftCard)
  const [last, setLast] = useState<{ name: string; view: SlideView }>()
  const [unread, setUnread] = useState<DraftCard>()
  const name = `${card?.id}/${index}`

  // biome-ignore lint/correctness/useExhaustiveDependencies: another attempt reads it again
  useEffect(() => {
    if (!card || !wanted) return
    let current = true
    readSlideView(card, index).then(
      (view) => {
        if (!current) return
        setLast({ name, view })
        setUnread(undefined)
      },
      () => {
        if (current) setUnread(card)
      },
    )
    return () => {
      current = false
    }
  }, [card, name, wanted, attempt])

  if (!card) return { draft: whole as PreviewDraft, unread: false }
  const draft = knownSlideView(card, index) ?? (last?.name === name ? last.view : undefined)
  return { draft, unread: unread === card }
}
