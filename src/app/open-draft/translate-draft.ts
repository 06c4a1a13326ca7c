import { askOnce } from '../../clients/ask-once.ts'
import { lastingFetch } from '../../clients/workspace-scope.ts'
import type { Draft } from '../../models/drafts/draft-types.ts'
import { joinEdits } from '../../models/drafts/join-edits.ts'
import type { AppController } from '../controller/app-types.ts'
import { editedFields, storedFields, type Translation } from './draft-commands.ts'
import { shownFor } from './late-answer.ts'
import { draftPayload, hasUnsavedEdits, openDraftSignature, receive } from './open-draft.ts'

const NOT_TRANSLATED = 'Die Übersetzung ist fehlgeschlagen.'
const TEXTS_KEPT = '{count} Texte blieben unverändert, weil Formatierung verloren gegangen wäre.'

/** Lets AI translate a slideshow, and shows it where it is open. After a reload it waits for what was asked before. */
export async function translate(app: AppController, wish: Translation, takesUp: boolean): Promise<void> {
  const { draftId } = wish
  if (!takesUp && hasUnsavedEdits(app.get())) {
    const saved = await app.commands.saveDraft({ costsTranslation: true })
    // Saved as one of its own, it is offered its own translation.
    if (saved.id !== draftId) return
  }
  const { draft, kept } = await askOnce<{ draft: Draft; kept?: number }>('drafts/translate', wish, {
    workspaceId: app.workspace.id,
    failure: NOT_TRANSLATED,
    fetchImpl: lastingFetch,
    takesUp,
  })
  const shown = shownFor(app)
  const isOpen = shown.get().draft.draftId === draftId
  if (isOpen) showTranslated(shown, draft)
  shown.commands.placeDrafts([draft])
  if (kept && isOpen) shown.commands.warn(TEXTS_KEPT, { count: kept })
}

/** The slideshow stays open, with all that can be undone. What was typed in the last moment stays as it is. */
function showTranslated(app: AppController, stored: Draft): void {
  const state = app.get()
  const { editor, slideIndex, stored: base } = state.draft
  // A phone that slept hears of it late, when it has long been there and was written on.
  if (base && base.updatedAt >= stored.updatedAt) return
  const asStored = { ...storedFields(app, stored), slideIndex, stored }
  const edits =
    base && hasUnsavedEdits(state)
      ? joinEdits({ base, mine: draftPayload(state), theirs: stored, mineWins: true })
      : null
  receive(app, editor, 'answer', {
    ...(edits ? { ...editedFields(app, stored, edits), slideIndex } : asStored),
    savedSignature: openDraftSignature({ ...state, draft: { ...state.draft, ...asStored } }),
    stored,
    unanswered: [],
  })
}
