import { runsInDesktop } from '../../clients/desktop-bridge.ts'
import { AUTOSAVE_DELAY_MS } from '../../clients/draft-autosave.ts'
import { keepIdea, releaseTypedIdeas } from '../../clients/kept-idea.ts'
import { subscribeChanges } from '../../clients/live-events.ts'
import { pageWorks } from '../../clients/page-work.ts'
import { isSnapshot } from '../../clients/state-reader.ts'
import { hasDirtyDialog } from '../../kit/modal-stack.ts'
import type { AppController, AppState } from '../controller/app-types.ts'
import { rememberView } from '../controller/navigation-commands.ts'
import { createDraftPositions } from '../navigation/navigation-model.ts'
import { briefFields, isBriefStarted, isTranslated, openDraftSignature } from './open-draft.ts'
import { deviceStorage, keepOpenDraft, keepOpenIdea } from './saving-commands.ts'
import { dropUnsaved } from './unsaved-drafts.ts'

/**
 * Saves the open draft after every pause, at once when the user turns away, and leaves what is unsaved on this device
 * when the page goes. Ends with the returned function.
 */
export function keepDraftSaved(app: AppController): () => void {
  const { autosaver } = app
  const positions = createDraftPositions(deviceStorage(app.workspace.id))
  /** As it was kept last. Most changes of the page leave it alone. */
  let kept: AppState['draft'] | null = null
  /** The slideshow that was edited since it was saved. One that is being opened still gets what was kept of it. */
  let edited: AppState['draft']['editor'] | null = null
  /** A crash must not take along what is typed while the autosave waits for a translation, new texts or an idea. */
  let pause: ReturnType<typeof setTimeout> | undefined

  function follow(): void {
    const { brandState, draft, page } = app.get()
    const revision = openDraftSignature(app.get())
    const dirty = revision !== '' && revision !== draft.savedSignature
    // What was taken back, or has arrived another way, must not come again from this device.
    if (revision !== '' && !dirty && edited === draft.editor) {
      dropUnsaved(deviceStorage(app.workspace.id), draft.editor.draftId, Date.now())
    }
    edited = dirty && draft.savedSignature !== null ? draft.editor : null
    clearTimeout(pause)
    const waits = isTranslated(app.get()) || draft.studioBusy || draft.step === 'brief'
    // Whoever has left it for another page is done with it.
    const isInBrief = draft.step === 'brief' && (page === 'studio' || draft.studioBusy)
    if (edited && waits) pause = setTimeout(() => keepOpenDraft(app), AUTOSAVE_DELAY_MS)
    autosaver.update({
      enabled:
        brandState !== null &&
        !isSnapshot(brandState) &&
        draft.slides.length > 0 &&
        !isInBrief &&
        !isTranslated(app.get()),
      dirty,
      blocked: draft.studioBusy,
      revision,
    })
    const idea = isBriefStarted(draft) ? draft : null
    if (idea !== kept) keepOpenIdea(app)
    kept = idea
    if (draft.slides.length > 0) positions.set(draft.draftId, draft.slideIndex)
  }

  const saveNow = () => {
    if (!isTranslated(app.get())) void autosaver.flush()
    else if (app.commands.hasUnsavedEdits()) keepOpenDraft(app)
  }
  // A phone may end a hidden page without a word, and a save that waits for its answer has only what it began with.
  const saveWhenHidden = () => {
    if (!document.hidden) return
    if (app.commands.hasUnsavedEdits()) keepOpenDraft(app)
    saveNow()
  }
  // A page that goes takes its requests with it, and an interface that breaks its unsaved edits.
  const leave = () => {
    if (app.get().brandState === null) return
    app.get().draft.editor.settle?.()
    if (app.commands.hasUnsavedEdits()) keepOpenDraft(app)
    rememberView(app)
  }
  const leavePage = () => {
    leave()
    // A reload shows the brief again; after that, the next new slideshow begins with its idea.
    const { draft } = app.get()
    if (isBriefStarted(draft)) keepIdea(briefFields(draft))
    saveNow()
  }

  /** Not for an idea alone. The desktop program asks by itself. */
  const askBeforeLoss = (event: Event) => {
    if (runsInDesktop()) return
    if (hasDirtyDialog() || pageWorks()) return event.preventDefault()
    if (isBriefStarted(app.get().draft)) return
    if (app.commands.hasUnsavedEdits() && !keepOpenDraft(app)) event.preventDefault()
  }

  follow()
  void releaseTypedIdeas(app.workspace.id)
  const unsubscribe = app.subscribe(follow)
  // The service greets everyone when it is back.
  const endChanges = subscribeChanges((frame) => {
    if (frame === 'hello' && autosaver.state.failed) saveNow()
  })
  const listeners: [EventTarget, string, (event: Event) => void][] = [
    [window, 'beforeunload', askBeforeLoss],
    [window, 'pagehide', leavePage],
    [window, 'blur', saveNow],
    [window, 'online', saveNow],
    [document, 'visibilitychange', saveWhenHidden],
    [document, 'focusout', saveNow],
  ]
  for (const [target, event, listener] of listeners) target.addEventListener(event, listener)
  return () => {
    leave()
    unsubscribe()
    clearTimeout(pause)
    endChanges()
    for (const [target, event, listener] of listeners) target.removeEventListener(event, listener)
    autosaver.update({ enabled: false })
  }
}
