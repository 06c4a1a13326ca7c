import './DraftGrid.css'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { DeckCard } from '../../kit/DeckCard.tsx'
import { DraftArtwork } from '../../kit/DraftArtwork.tsx'
import { displayRelativeDate, draftDisplayTitle } from '../../models/drafts/draft-presentation.ts'
import type { Draft } from '../../models/drafts/draft-types.ts'

/** Saved slideshows as cards, in the order given. */
export function DraftGrid({
  drafts,
  onDraft,
}: {
  drafts: readonly Draft[]
  onDraft: (draft: Draft) => void
}) {
  const { t } = useLocale()
  return (
    <ul className="draft-grid">
      {drafts.map((draft) => (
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
