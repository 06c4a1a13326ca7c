import type { AppController } from '../controller/app-types.ts'
import { followStoredDraft } from './follow-stored-draft.ts'
import { keepDraftSaved } from './keep-draft-saved.ts'
import { saveKeptEdits } from './kept-edits.ts'
import { leaveEditor, returnToEditor } from './late-answer.ts'

/**
 * Everything that keeps the open slideshow's edits safe while its brand is open: they are saved after every pause,
 * joined with those of other windows, and kept on this device while the service is away. Screens change the draft
 * through its setters and call `saveDraft` or `flushOpenDraft`; nothing else is needed. Ends with the returned function.
 */
export function careForOpenDraft(app: AppController): () => void {
  returnToEditor(app)
  const ends = [keepDraftSaved(app), followStoredDraft(app), onceLoaded(app, () => goOn(app))]
  return () => {
    for (const end of ends) end()
    leaveEditor(app)
  }
}

/** With what the page before this one has left. */
function goOn(app: AppController): () => void {
  app.commands.takeUpTranslations()
  return saveKeptEdits(app)
}

/** Begins when the brand's first state is there. */
function onceLoaded(app: AppController, begin: () => () => void): () => void {
  if (app.get().brandState) return begin()
  let end = app.subscribe(() => {
    if (!app.get().brandState) return
    end()
    end = begin()
  })
  return () => end()
}
