/*
 * Saves the open draft through the service and falls back to a copy on the device when that fails.
 * A save takes a snapshot of the state, sends it through the editor's queue and writes the answer
 * back with the signature of that snapshot, so later typing still counts as unsaved. Leaving a
 * draft waits for uploads, runs a few rounds of saving and only then relies on the device copy.
 * Copies go to storage scoped by workspace id.
 */
import { apiRequest } from '../../clients/json-request.ts'
import { dropUnsaved, stashUnsavedDraft } from '../../clients/unsaved-drafts.ts'
import { scopedStorage } from '../../clients/workspace-scope.ts'
import { AppError } from '../../models/core/app-error.ts'
import { draftSignature } from '../../models/drafts/draft-signature.ts'
import type { Draft } from '../../models/drafts/draft-types.ts'
import { queueDraftSave } from '../../models/editor/slide-operations.ts'
import { normalizeContentLanguage } from '../../models/language/content-language.ts'
import type { AppController, AppState, SavingCommands } from './app-types.ts'
import { changeDraft, draftPayload, hasUnsavedEdits } from './open-draft.ts'

const UPLOAD_WAIT_MS = 20_000
/** Someone who keeps typing while the draft is left must not hold it open for ever. */
const SAVES_BEFORE_LEAVING = 3

const KEPT_HERE =
  'Deine letzten Änderungen sind auf diesem Gerät gesichert und werden gespeichert, sobald Radarez wieder erreichbar ist.'
const NOT_KEPT =
  'Deine letzten Änderungen konnten weder gespeichert noch auf diesem Gerät gesichert werden. Lass den Entwurf offen und versuche es erneut.'

export function createSavingCommands(app: AppController): SavingCommands {
  const workspaceId = app.workspace.id

  return {
    hasUnsavedEdits: () => hasUnsavedEdits(app.get()),

    async saveDraft() {
      const { draft, pendingTrash } = app.get()
      const { editor } = draft
      // Thrown before the counter goes up and outside the try, so a refused save leaves nothing to
      // undo and stashes no copy. A draft without an id passes.
      if (draft.draftId && pendingTrash === draft.draftId) {
        throw new AppError('Dieser Entwurf wird gerade in den Papierkorb verschoben.')
      }
      const payload = draftPayload(app.get())
      const startedAt = Date.now()
      // A counter and not a flag, because saves can overlap: two of them take it from 0 to 2, and
      // the first to end leaves 1, so the draft still counts as saving.
      changeDraft(app, editor, ({ saving }) => ({ saving: saving + 1 }))
      try {
        const saved = await queueDraftSave(editor, payload, (body) =>
          apiRequest<Draft>('drafts', body, { workspaceId }),
        )
        changeDraft(app, editor, {
          // Of what was sent: whatever was typed since then is still to be saved.
          savedSignature: draftSignature(payload),
          storedAt: saved.updatedAt,
          draftId: saved.id,
          draftLanguage: normalizeContentLanguage(saved.language),
        })
        dropUnsaved(deviceStorage(workspaceId), saved.id, startedAt)
        app.commands.placeDrafts([saved])
        return saved
      } catch (error) {
        // A closed window or a crash must not take along what the service could not take.
        stashUnsavedDraft(deviceStorage(workspaceId), { ...payload, id: editor.draftId })
        // The device copy doesn't turn the failure into a success: callers still get the error.
        throw error
      } finally {
        changeDraft(app, editor, ({ saving }) => ({ saving: saving - 1 }))
      }
    },

    async flushOpenDraft() {
      const { editor } = app.get().draft
      const isLeft = ({ draft }: AppState) => draft.editor !== editor || draft.slides.length === 0
      // Running out of time resolves as well, so uploads may still be under way when the rounds
      // begin.
      await stateBecomes(app, (state) => isLeft(state) || state.draft.uploading === 0, UPLOAD_WAIT_MS)
      for (let attempt = 0; attempt < SAVES_BEFORE_LEAVING; attempt += 1) {
        if (isLeft(app.get()) || !hasUnsavedEdits(app.get())) return true
        const { saved, error } = await app.autosaver.flush()
        if (error) break
        // The autosave is off while the brief covers the slides.
        if (!saved && hasUnsavedEdits(app.get())) {
          const ownSave = await app.commands.saveDraft().catch(() => null)
          if (!ownSave) break
        }
      }
      // Asked again because the third round ends the loop without another look at the state.
      if (isLeft(app.get()) || !hasUnsavedEdits(app.get())) return true
      if (!keepOpenDraft(app)) {
        app.commands.fail(NOT_KEPT)
        return false
      }
      app.commands.notify(KEPT_HERE)
      return true
    },
  }
}

/** Leaves what is unsaved on this device, at once. False when the browser refuses to keep it. */
export function keepOpenDraft(app: AppController, { sent = false } = {}): boolean {
  const state = app.get()
  // The editor's id replaces any id in the payload, and `sent` is left out entirely unless it is
  // true.
  const payload = { ...draftPayload(state), id: state.draft.editor.draftId, ...(sent && { sent }) }
  return stashUnsavedDraft(deviceStorage(app.workspace.id), payload)
}

export function deviceStorage(workspaceId: string) {
  return scopedStorage(localStorage, workspaceId)
}

/**
 * Resolves when the condition holds or the time is up, without telling which, so callers must look
 * at the state again.
 */
function stateBecomes(
  app: AppController,
  isSo: (state: AppState) => boolean,
  timeoutMs: number,
): Promise<void> {
  // Subscribers hear only of changes: a condition that holds already could otherwise wait for the
  // whole timeout.
  if (isSo(app.get())) return Promise.resolve()
  return new Promise((resolve) => {
    // Uses `timer` and `unsubscribe`, which are set further down, so it must not run before both
    // exist.
    const finish = () => {
      clearTimeout(timer)
      unsubscribe()
      resolve()
    }
    const timer = setTimeout(finish, timeoutMs)
    const unsubscribe = app.subscribe(() => {
      if (isSo(app.get())) finish()
    })
  })
}
