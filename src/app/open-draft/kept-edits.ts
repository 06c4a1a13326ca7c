import { isPurged } from '../../clients/draft-autosave.ts'
import { subscribeChanges } from '../../clients/live-events.ts'
import type { Draft } from '../../models/drafts/draft-types.ts'
import type { AppController } from '../controller/app-types.ts'
import { loadedAhead } from '../navigation/lazy-screen.ts'
import { deviceStorage, keptFilms, sendDraft, storedElsewhere } from './saving-commands.ts'
import {
  besideId,
  type DraftPayload,
  draftVersion,
  joinStored,
  retryUnsavedDrafts,
  saveName,
} from './unsaved-drafts.ts'

const RETRY_MS = 15_000
const SAVED_BESIDE =
  '„{title}“ wurde inzwischen an anderer Stelle geändert oder gelöscht. Was du hier ohne Verbindung geschrieben hattest, ist jetzt eine eigene Slideshow.'

const keptStoryboards = loadedAhead(() => import('../../clients/unsaved-storyboards.ts'))
const keptTexts = loadedAhead(() => import('../../features/publishing/unsaved-texts.ts'))

/** Saves edits that had to stay on this device, as soon as the service takes them. Ends with the returned function. */
export function saveKeptEdits(app: AppController): () => void {
  let saving = false

  function persistFor(workspaceId: string) {
    return async (payload: DraftPayload) => {
      // The open draft saves itself: an older copy sent beside it could arrive last.
      const isOpen = payload.id === app.get().draft.editor.draftId
      if (isOpen && app.commands.hasUnsavedEdits()) throw new Error('Saved by its editor')
      if (app.commands.isTranslating(payload.id)) throw new Error('Saved with its translation')
      return saveKept(app, payload, workspaceId)
    }
  }

  async function save(): Promise<void> {
    if (saving) return
    saving = true
    try {
      const own = app.workspace.id
      app.commands.placeDrafts(await retryUnsavedDrafts(deviceStorage(own), persistFor(own)))
      const { saveKeptStoryboards } = await keptStoryboards()
      await saveKeptStoryboards(own)
      // Whoever changed the brand while the service was away was promised the same.
      for (const { id } of app.get().brandState?.workspaces ?? []) {
        if (id === own) continue
        await retryUnsavedDrafts(deviceStorage(id), persistFor(id))
        await saveKeptStoryboards(id)
      }
      const { saveKeptFilms } = await keptFilms()
      await saveKeptFilms()
      const { saveKeptTexts } = await keptTexts()
      await saveKeptTexts()
    } finally {
      saving = false
    }
  }

  const saveNow = () => void save()
  const timer = setInterval(saveNow, RETRY_MS)
  window.addEventListener('online', saveNow)
  // The service greets everyone when it is back.
  const endChanges = subscribeChanges((frame) => {
    if (frame === 'hello') saveNow()
  })
  saveNow()
  return () => {
    clearInterval(timer)
    window.removeEventListener('online', saveNow)
    endChanges()
  }
}

/**
 * Saves edits together with what was stored since they began; null when both changed the same. The name stays that of
 * the edits as they are kept: when the answer is lost, it tells that they have arrived.
 */
export async function saveJoined(
  payload: DraftPayload,
  workspaceId: string,
  name = saveName(payload),
): Promise<Draft | null> {
  try {
    return await sendDraft(payload, workspaceId, name)
  } catch (error) {
    const stored = storedElsewhere(error)
    if (!stored) throw error
    const joined = joinStored(stored, payload)
    if (!joined || draftVersion(joined) === draftVersion(stored)) return joined && stored
    return saveJoined({ ...joined, base: stored }, workspaceId, name)
  }
}

async function saveKept(app: AppController, payload: DraftPayload, workspaceId: string): Promise<Draft> {
  const saved = await saveJoined(payload, workspaceId).catch((error) => {
    if (isPurged(error)) return null
    throw error
  })
  if (saved) return saved
  // Someone changed the same since, or deleted the draft: these edits become one of their own, and only once.
  const beside = await sendDraft({ ...payload, id: besideId(payload) }, workspaceId).catch((error) => {
    const copy = storedElsewhere(error)
    if (copy) return copy
    throw error
  })
  const { copyFilm } = await keptFilms()
  if (payload.id) await copyFilm(payload.id, beside.id).catch(() => {})
  app.commands.warn(SAVED_BESIDE, { title: beside.title })
  return beside
}
