import { useEffect, useMemo, useState } from 'react'
import { type DraftCard, draftCard } from '../../models/drafts/draft-card.ts'
import type { Draft } from '../../models/drafts/draft-types.ts'
import { useAppState } from '../controller/app-store.ts'
import type { AppController } from '../controller/app-types.ts'
import { deviceStorage } from './saving-commands.ts'
import { subscribeUnsaved, unsavedDrafts, unsavedFor } from './unsaved-drafts.ts'

const NO_CARDS: DraftCard[] = []

/** The brand's slideshows as the user left them: with edits that only this device has so far. */
export function useKeptCards(app: AppController): DraftCard[] {
  const cards = useAppState(app, ({ brandState }) => brandState?.drafts ?? NO_CARDS)
  const [changes, setChanges] = useState(0)
  useEffect(() => subscribeUnsaved(() => setChanges((count) => count + 1)), [])
  // biome-ignore lint/correctness/useExhaustiveDependencies: each change is read from the device
  return useMemo(() => {
    const device = deviceStorage(app.workspace.id)
    if (unsavedDrafts(device).length === 0) return cards
    return cards.map((card) => withKeptEdits(card, unsavedFor(device, card.id) as Partial<Draft> | null))
  }, [app, cards, changes])
}

function withKeptEdits(card: DraftCard, kept: Partial<Draft> | null): DraftCard {
  if (!kept) return card
  const { id, createdAt, updatedAt, trashedAt, archivedAt, example, automation } = card
  const draft = { ...kept, id, createdAt, updatedAt, trashedAt, archivedAt, example, automation } as Draft
  return { ...draftCard(draft), keptHere: draft }
}
