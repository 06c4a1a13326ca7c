import { subscribeChanges } from '../../clients/live-events.ts'
import { isSnapshot } from '../../clients/state-reader.ts'
import { closeToast, showToast } from '../../kit/toast-stack.ts'
import { isRefused } from '../../models/core/app-error.ts'
import type { DraftCard } from '../../models/drafts/draft-card.ts'
import { draftDisplayTitle } from '../../models/drafts/draft-presentation.ts'
import type { AppController } from '../controller/app-types.ts'
import { changeDraft, isTranslated } from './open-draft.ts'

const IN_TRASH = 'open-draft-in-trash'

/**
 * Shows what another window, a phone or a creation saves of the open draft, until the returned function is called.
 */
export function followStoredDraft(app: AppController): () => void {
  let seen = app.get().brandState
  let { editor } = app.get().draft
  /** It is no longer among those edited last. */
  let missed: DraftCard | undefined
  /** Saved elsewhere while the open draft was busy: it shows as soon as it can. */
  let awaited: DraftCard | undefined
  /** When it was thrown away, as its person has been told: whoever closes the notice knows it. */
  let told: DraftCard['trashedAt']

  /** Edits that can't be joined are told apart by the next save. */
  function canJoin(id: string, updatedAt: string): boolean {
    const { draft } = app.get()
    const isBusy = draft.saving > 0 || isTranslated(app.get())
    return draft.draftId === id && !isBusy && updatedAt > (draft.stored?.updatedAt ?? '')
  }

  async function joinAwaited(): Promise<void> {
    const card = awaited
    if (!card || !canJoin(card.id, card.updatedAt)) return
    awaited = undefined
    const isRead = await app.commands.readDraft(card.id).then((stored) => {
      if (canJoin(card.id, stored.updatedAt)) app.commands.joinStoredDraft(stored)
      return stored.updatedAt >= card.updatedAt
    }, isRefused)
    // While the service is away, there is at most an older one that the window remembers.
    if (!isRead) awaited ??= card
  }

  // A creation brings its pictures along.
  const endCreation = app.creationJob.subscribe(() => {
    const stored = app.creationJob.getState().result?.draft
    if (stored && canJoin(stored.id, stored.updatedAt)) app.commands.joinStoredDraft(stored)
  })
  const endState = app.subscribe(() => {
    void joinAwaited()
    const { brandState, draft, pendingTrash } = app.get()
    // The translation comes with its answer, as a step that can be undone.
    // One that was read before others saved it is older than its card.
    if ((brandState === seen && draft.editor === editor) || isTranslated(app.get())) return
    if (draft.editor !== editor) told = undefined
    editor = draft.editor
    const isOpen = ({ id }: DraftCard) => id === draft.draftId
    const known = isSnapshot(brandState)
      ? undefined
      : [...(seen?.drafts ?? []), missed].find((it) => it && isOpen(it))
    seen = brandState
    missed = undefined
    const card = brandState?.drafts.find(isOpen)
    // Brought back elsewhere, it takes what was written on it meanwhile.
    if (known?.trashedAt && card && !card.trashedAt) void app.autosaver.flush()
    if (card || !draft.draftId || pendingTrash) told = tellOfTrash(app, card, told)
    else if (known && brandState?.allDrafts) tellOfEnd(app, known)
    else if (known) {
      // Only the whole list knows whether it is old, in the trash, or gone.
      missed = known
      app.commands.needPart('allDrafts')
    }
    if (!card || card.trashedAt) return
    awaited = card
    void joinAwaited()
  })
  // The connection may have ended between the list and the slideshow.
  const endChanges = subscribeChanges((frame) => {
    if (frame === 'hello') void joinAwaited()
  })
  return () => {
    endChanges()
    endCreation()
    endState()
  }
}

/** It looks as saved as before, and its window has the last of it. */
function tellOfEnd(app: AppController, card: DraftCard): void {
  const { editor } = app.get().draft
  showToast({
    id: IN_TRASH,
    name: draftDisplayTitle({ ...card }),
    message: 'Diese Slideshow wurde an anderer Stelle endgültig gelöscht.',
    tone: 'warn',
    duration: Number.POSITIVE_INFINITY,
    action: {
      label: 'Behalten',
      // Its save finds that the old one is gone, and makes it one of its own.
      onClick: () => {
        if (app.get().draft.editor !== editor) return
        changeDraft(app, editor, { savedSignature: null })
        void app.autosaver.flush()
      },
    },
  })
}

/** Nothing that is written from then on can be saved, unless it is brought back. */
function tellOfTrash(
  app: AppController,
  card: DraftCard | undefined,
  told: DraftCard['trashedAt'],
): DraftCard['trashedAt'] {
  const { pendingTrash } = app.get()
  if (card?.trashedAt && (card.trashedAt === told || pendingTrash === card.id)) return told
  const restore = async () => {
    await app.commands.trashDraft({ id: card!.id }, false)
    await app.autosaver.flush()
  }
  if (!card?.trashedAt) closeToast(IN_TRASH)
  else {
    showToast({
      id: IN_TRASH,
      name: draftDisplayTitle({ ...card }),
      message: 'Dieser Entwurf liegt im Papierkorb und kann nicht gespeichert werden.',
      tone: 'warn',
      duration: Number.POSITIVE_INFINITY,
      action: { label: 'Wiederherstellen', onClick: () => void restore() },
    })
  }
  return card?.trashedAt
}
