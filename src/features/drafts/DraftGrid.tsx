/*
 * Lays out one card per draft, with its status chip and, below it, the next step of its post. The
 * grid looks up each status in the activity center and hands it down as a prop, so a card can skip
 * drawing when its own props are unchanged.
 */
import './DraftGrid.css'
import { memo } from 'react'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { DeckCard } from '../../kit/DeckCard.tsx'
import { DraftArtwork } from '../../kit/DraftArtwork.tsx'
import type { DraftCard } from '../../models/drafts/draft-card.ts'
import { displayRelativeDate, draftDisplayTitle } from '../../models/drafts/draft-presentation.ts'
import type { StatusRecord } from '../../models/status/status-types.ts'
import { useActivityCenter } from '../activity/activity-context.ts'
import { DraftChip } from './DraftChip.tsx'
import { DraftStep } from './DraftStep.tsx'

/** Saved slideshows as cards, in the order given. */
export function DraftGrid({
  drafts,
  onDraft,
}: {
  drafts: readonly DraftCard[]
  onDraft: (draft: DraftCard) => void
}) {
  // Without an activity center each card gets `null`, so its chip tells how complete the draft is
  // instead of staying empty.
  const activity = useActivityCenter()
  return (
    <ul className="draft-grid">
      {drafts.map((draft) => (
        <li key={draft.id}>
          <DraftDeck
            draft={draft}
            status={activity ? activity.draftStatus(draft.id) : null}
            onDraft={onDraft}
          />
        </li>
      ))}
    </ul>
  )
}

interface DraftDeckProps {
  draft: DraftCard
  /**
   * `undefined` means not known yet, and the chip stays away; `null` means there is none.
   */
  status: StatusRecord | null | undefined
  /**
   * Compared by identity in `memo`: a new function on each render of the parent would draw every
   * card again.
   */
  onDraft: (draft: DraftCard) => void
}

// News of one slideshow must not draw hundreds of others again.
const DraftDeck = memo(function DraftDeck({ draft, status, onDraft }: DraftDeckProps) {
  const { t } = useLocale()
  const title = draftDisplayTitle({ ...draft })
  return (
    <>
      <DeckCard
        picture={<DraftArtwork draft={draft} />}
        single={draft.slideCount < 2}
        chip={<DraftChip draft={draft} status={status} />}
        progress={status?.state === 'running' ? status.progress : null}
        title={title}
        openLabel={t('Entwurf öffnen: {v0}', { v0: title })}
        meta={t('{count} Slides · {date}', {
          count: draft.slideCount,
          date: displayRelativeDate(draft.updatedAt),
        })}
        onOpen={() => onDraft(draft)}
      />
      <DraftStep draftId={draft.id} status={status} />
    </>
  )
})
