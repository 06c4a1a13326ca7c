import { isPurged } from '../../clients/draft-autosave.ts'
import { apiRequest } from '../../clients/json-request.ts'
import { keepTypedIdea } from '../../clients/kept-idea.ts'
import { isSnapshot } from '../../clients/state-reader.ts'
import { requestId, type ScopedStorage, scopedStorage } from '../../clients/workspace-scope.ts'
import { AppError } from '../../models/core/app-error.ts'
import { textForm } from '../../models/core/text.ts'
import { isOpenCreation } from '../../models/creation/creation-job.ts'
import { draftSignature } from '../../models/drafts/draft-signature.ts'
import type { Draft } from '../../models/drafts/draft-types.ts'
import { mergeLateImages, queueDraftSave } from '../../models/editor/slide-operations.ts'
import { normalizeContentLanguage } from '../../models/language/content-language.ts'
import type { AppController, AppState, SavingCommands } from '../controller/app-types.ts'
import { loadedAhead } from '../navigation/lazy-screen.ts'
import {
  BEING_TRANSLATED,
  briefFields,
  changeDraft,
  coverName,
  draftPayload,
  hasUnsavedEdits,
  isBriefStarted,
  isTranslated,
  receive,
  savedTitle,
} from './open-draft.ts'
import {
  type DraftPayload,
  draftVersion,
  dropUnsaved,
  saveName,
  stashUnsavedDraft,
} from './unsaved-drafts.ts'

export const keptFilms = loadedAhead(() => import('../../clients/unsaved-films.ts'))

const SETTLE_WAIT_MS = 20_000
/** A line that died in silence never answers. What was sent may have arrived all the same. */
const SAVE_TIMEOUT_MS = 20_000
/** Someone who keeps typing while the draft is left must not hold it open for ever. */
const SAVES_BEFORE_LEAVING = 3

const KEPT_HERE =
  'Deine letzten Änderungen sind auf diesem Gerät gesichert und werden gespeichert, sobald Radarez wieder erreichbar ist.'
const KEPT_HERE_ONLY = 'Deine letzten Änderungen sind nur auf diesem Gerät gesichert: {reason}'
const BECOMES_A_COPY =
  'Diese Slideshow wurde gleichzeitig an anderer Stelle geändert. Deine Fassung wird als eigene Slideshow gespeichert.'
const OUTLIVES =
  'Diese Slideshow wurde an anderer Stelle endgültig gelöscht. Deine Fassung wird als eigene Slideshow gespeichert.'
const NOT_KEPT =
  'Deine letzten Änderungen konnten weder gespeichert noch auf diesem Gerät gesichert werden. Lass den Entwurf offen und versuche es erneut.'

export function createSavingCommands(app: AppController): SavingCommands {
  const workspaceId = app.workspace.id

  return {
    hasUnsavedEdits: () => hasUnsavedEdits(app.get()),

    async saveDraft({ costsTranslation = false } = {}) {
      // Whoever sends or exports it would also get its first language.
      if (isTranslated(app.get()) && !costsTranslation) throw new AppError(BEING_TRANSLATED)
      const { draft, pendingTrash } = app.get()
      const { editor } = draft
      if (draft.draftId && pendingTrash === draft.draftId) {
        throw new AppError('Dieser Entwurf wird gerade in den Papierkorb verschoben.')
      }
      let payload = draftPayload(app.get())
      let version = ''
      let startedAt = 0
      changeDraft(app, editor, ({ saving }) => ({ saving: saving + 1 }))
      try {
        const saved = await queueDraftSave(editor, {}, ({ id }) => {
          // A save that waited for another one takes along what was typed, or joined from elsewhere, meanwhile.
          if (app.get().draft.editor === editor) payload = draftPayload(app.get())
          version = draftVersion(payload)
          startedAt = Date.now()
          changeDraft(app, editor, ({ unanswered }) => ({
            unanswered: [...unanswered.filter((other) => other !== version), version],
          }))
          return sendDraft({ ...payload, id }, workspaceId)
        })
        changeDraft(app, editor, ({ brand, unanswered, stored, coverBefore }) => ({
          // It keeps the name that it was made under: a brand renamed later changes no slideshow.
          brand: brand || textForm(payload.brand),
          // Of what was sent: whatever was typed since then is still to be saved.
          savedSignature: draftSignature(payload),
          stored: saved,
          coverBefore: coverName(stored?.slides) || coverBefore,
          unanswered: unanswered.slice(unanswered.indexOf(version) + 1),
          draftId: saved.id,
          draftLanguage: normalizeContentLanguage(saved.language),
        }))
        // A deletion that was undone brings back slides that wait for a picture, though their creation has ended.
        if (!isOpenCreation(app.creationJob.getState().job)) {
          const { slides } = app.get().draft
          const settled = mergeLateImages(slides, saved)
          if (settled !== slides) receive(app, editor, 'edits of others', { slides: settled })
        }
        // What was kept while it was on its way, such as by a hidden page, has arrived as well if nothing was typed since.
        const isAllSaved = app.get().draft.editor === editor && !hasUnsavedEdits(app.get())
        dropUnsaved(deviceStorage(workspaceId), saved.id, isAllSaved ? Date.now() : startedAt)
        app.commands.placeDrafts([saved])
        return saved
      } catch (error) {
        const stored = storedElsewhere(error)
        if (stored && app.get().draft.editor === editor) {
          if (!app.commands.joinStoredDraft(stored)) becomeCopy(app, BECOMES_A_COPY)
          return await app.commands.saveDraft({ costsTranslation })
        }
        if (isPurged(error) && app.get().draft.editor === editor) {
          becomeCopy(app, OUTLIVES)
          return await app.commands.saveDraft({ costsTranslation })
        }
        // A closed window or a crash must not take along what the service could not take.
        // A page that is left ends its requests, too: what was typed since then is kept already and must stay.
        if (app.get().draft.editor === editor) keepOpenDraft(app)
        else stashUnsavedDraft(deviceStorage(workspaceId), { ...payload, id: editor.draftId })
        throw error
      } finally {
        changeDraft(app, editor, ({ saving }) => ({ saving: saving - 1 }))
      }
    },

    async flushOpenDraft() {
      const { editor } = app.get().draft
      editor.settle?.()
      const isLeft = ({ draft }: AppState) => draft.editor !== editor || draft.slides.length === 0
      const isAway = isSnapshot(app.get().brandState)
      if (isAway || isTranslated(app.get())) {
        const isKept = !hasUnsavedEdits(app.get()) || keepOpenDraft(app)
        // Where this device keeps nothing, what was typed counts more than the translation.
        if (isAway || isKept) return true
      }
      // What was taken back while its save is on its way looks saved, until that has arrived.
      const isSettled = ({ draft }: AppState) => draft.uploading + draft.saving === 0
      await stateBecomes(app, (state) => isLeft(state) || isSettled(state), SETTLE_WAIT_MS)
      let refusal = ''
      for (let attempt = 0; attempt < SAVES_BEFORE_LEAVING; attempt += 1) {
        if (isLeft(app.get()) || !hasUnsavedEdits(app.get())) return true
        const { saved, error } = await app.autosaver.flush()
        if (error) {
          refusal = error instanceof AppError && error.status ? error.message : ''
          break
        }
        // The autosave is off while the brief covers the slides.
        if (!saved && hasUnsavedEdits(app.get())) {
          const ownSave = await app.commands.saveDraft({ costsTranslation: true }).catch(() => null)
          if (!ownSave) break
        }
      }
      if (isLeft(app.get()) || !hasUnsavedEdits(app.get())) return true
      if (!keepOpenDraft(app)) {
        app.commands.fail(NOT_KEPT)
        return false
      }
      if (refusal) app.commands.warn(KEPT_HERE_ONLY, { reason: refusal })
      else app.commands.warn(KEPT_HERE)
      return true
    },
  }
}

export function sendDraft(
  { base: _base, unanswered: _unanswered, ...draft }: DraftPayload,
  workspaceId: string,
  name = saveName(draft),
): Promise<Draft> {
  return apiRequest<Draft>(
    'drafts',
    { ...draft, saveName: name },
    { workspaceId, timeoutMs: SAVE_TIMEOUT_MS },
  )
}

/** What is stored, when a save was refused because it would have replaced edits made elsewhere. */
export function storedElsewhere(error: unknown): Draft | null {
  return error instanceof AppError && error.code === 'draft-changed' ? (error.details.draft as Draft) : null
}

/** The open draft goes on as one of its own, beside the stored one. */
function becomeCopy(app: AppController, why: string): void {
  const { draft } = app.get()
  const { editor } = draft
  const [original, copy] = [editor.draftId, requestId()]
  dropUnsaved(deviceStorage(app.workspace.id), original, Date.now())
  editor.draftId = copy
  if (original) void keptFilms().then(({ copyFilm }) => copyFilm(original, copy).catch(() => {}))
  const translation = { status: 'idle' } as const
  const anew = { draftId: null, stored: null, savedSignature: null, unanswered: [], translation }
  // With nothing stored, its name no longer follows the cover.
  receive(app, editor, 'edits of others', { ...anew, draftTitle: savedTitle(draft) })
  app.commands.warn(why)
}

/** Leaves what is unsaved on this device, at once. False when the browser refuses to keep it. */
export function keepOpenDraft(app: AppController): boolean {
  const state = app.get()
  const payload = { ...draftPayload(state), id: state.draft.editor.draftId }
  return stashUnsavedDraft(deviceStorage(app.workspace.id), payload)
}

/** Leaves an idea that is typed on this device, too. False when the browser refuses to keep it. */
export function keepOpenIdea(app: AppController): boolean {
  const { draft } = app.get()
  return keepTypedIdea(isBriefStarted(draft) ? briefFields(draft) : null, app.workspace.id)
}

export function deviceStorage(workspaceId: string): ScopedStorage {
  // Where the user lets websites keep nothing, `localStorage` itself fails: only those who can bear it touch it.
  const storage = () => scopedStorage(localStorage, workspaceId)
  return {
    getItem: (key) => storage().getItem(key),
    setItem: (key, value) => storage().setItem(key, value),
    removeItem: (key) => storage().removeItem(key),
  }
}

export function stateBecomes(
  app: AppController,
  isSo: (state: AppState) => boolean,
  timeoutMs: number,
): Promise<void> {
  if (isSo(app.get())) return Promise.resolve()
  return new Promise((resolve) => {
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
