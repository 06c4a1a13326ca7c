import './DraftGrid.css'
import { startTransition, useEffect, useState } from 'react'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { DeckCard } from '../../kit/DeckCard.tsx'
import { DraftArtwork } from '../../kit/DraftArtwork.tsx'
import { displayRelativeDate, draftDisplayTitle } from '../../models/drafts/draft-presentation.ts'
import type { Draft } from '../../models/drafts/draft-types.ts'

const FIRST_CARDS = 24

/** Saved slideshows as cards, in the order given. */
export function DraftGrid({
  drafts,
  onDraft,
}: {
  drafts: readonly Draft[]
  onDraft: (draft: Draft) => void
}) {
  const { t } = useLocale()
  // The page shows with what fits on it; the rest of a long list follows without holding anything up.
  const [whole, setWhole] = useState(false)
  useEffect(() => startTransition(() => setWhole(true)), [])
  const shown = whole ? drafts : drafts.slice(0, FIRST_CARDS)
  return (
    <ul className="draft-grid">
      {shown.map((draft) => (
        <li key={draft.id}>
          <DeckCard
            picture={<DraftArtwork draft={draft} />}
            single={draft.slides.length < 2}
            title={draftDisplayTitle({ ...draft })}
            meta={t('{count} Slides · {date}', {
              count: draft.slides.length,
              date: displayRelativeDate(draft.updatedAt),
            })}
            onOpen={() => onDraft(draft)}
          />
        </li>
      ))}
    </ul>
  )
}
