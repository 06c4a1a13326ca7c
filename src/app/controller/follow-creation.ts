import { type JobAnswer, stopJob, terminal } from '../../clients/local-jobs.ts'
import { readWorkspaceView } from '../../clients/workspace-scope.ts'
import { showToast } from '../../kit/toast-stack.ts'
import { listOf } from '../../models/core/json.ts'
import { textForm } from '../../models/core/text.ts'
import { isOpenCreation } from '../../models/creation/creation-job.ts'
import type { Draft } from '../../models/drafts/draft-types.ts'
import { mergeLateImages } from '../../models/editor/slide-operations.ts'
import { FINISH_TOAST } from '../activity/activity-texts.ts'
import { changeDraft, isBriefStarted, receive } from '../open-draft/open-draft.ts'
import type { AppController } from './app-types.ts'

/** Follows the brand's creation until the returned function is called, also one that was started before. */
export function followCreation(app: AppController): () => void {
  const { creationJob, commands } = app
  const known = creationJob.getState().job
  // Told when it ended, though the window may have been reloaded since; or waiting for photos, which a person gave.
  let told = known?.status === 'completed' || known?.status === 'needsReview' ? known.id : null
  let wasRunning = false
  let placed = ''
  let heard: JobAnswer | null = null

  function follow(): void {
    const { job, result, submitting } = creationJob.getState()
    if (result !== heard) offerStopOfAll(app, listOf(result?.variants).map(textForm))
    heard = result
    const isRunning = isOpenCreation(job)
    const { creation, draft } = app.get()
    const isElsewhere =
      creation.storyboard !== null || isBriefStarted(draft) || isOpeningOther(app, result?.draft)
    if (isRunning && !wasRunning && creation.editor === draft.editor && !isElsewhere) {
      app.update({ creation: { ...creation, studioView: 'progress' } })
    }
    if (creation.creating && job && terminal(job.status) && !submitting) {
      app.update((state) => ({ creation: { ...state.creation, creating: false } }))
    }
    wasRunning = isRunning
    // Until the next reading, the list would still have this one in the trash.
    const made = isRunning ? result?.draft : null
    const version = made ? `${made.id} ${made.updatedAt}` : ''
    if (made && version !== placed) commands.placeDrafts([made])
    placed = version
    if (isRunning) told = null
    else if (job?.status === 'needsReview') told = job.id
    // One that had to be saved beside it waits for the same.
    const isOwed = draft.slides.some(({ imagePending }) => imagePending?.startsWith(`${job?.id}:`))
    if (isOwed || result?.draft?.id === draft.draftId) {
      const slides = mergeLateImages(draft.slides, result?.draft)
      // Undo must not take back a picture that has just arrived.
      if (slides !== draft.slides) receive(app, draft.editor, 'edits of others', { slides })
    }
  }

  creationJob.setOnComplete((draft) => {
    commands.placeDrafts([draft])
    if (creationJob.getState().job?.id !== told) finishCreation(app, draft)
  })
  const unsubscribe = creationJob.subscribe(follow)
  const endJob = creationJob.open()
  return () => {
    endJob()
    unsubscribe()
    creationJob.setOnComplete(undefined)
  }
}

/** Whoever comes back, as after a reload, finds the slideshow that was open, and not what is made beside it. */
function isOpeningOther({ get, workspace }: AppController, made: Draft | null | undefined): boolean {
  const { draftId } = get().draft.loading ? readWorkspaceView(workspace.id) : {}
  return Boolean(draftId) && draftId !== made?.id
}

/** Whoever stops the variant that they follow may mean them all. */
function offerStopOfAll({ workspace, commands }: AppController, others: string[]): void {
  if (others.length === 0) return
  const stopOthers = () =>
    void Promise.all(
      others.map((jobId) => stopJob('public-adapt', { jobId }, workspace.id).catch(commands.fail)),
    )
  showToast({
    message: 'Die anderen Varianten entstehen weiter.',
    duration: 20_000,
    action: { label: 'Auch stoppen', onClick: stopOthers },
  })
}

function finishCreation(app: AppController, draft: Draft): void {
  const { commands, creationJob } = app
  const { creation, draft: open, page } = app.get()
  const isWatched = page === 'studio' && creation.studioView === 'progress'
  if (creation.remix || creationJob.getState().result?.remix) {
    // Whoever watches has both before them.
    if (isWatched) return
    commands.notify('Deine neue Version ist fertig. Vergleiche sie mit dem Original.', {}, FINISH_TOAST)
    return
  }
  const isPlanning = creation.studioView === 'storyboard' && creation.storyboard !== null
  const isOther = isBriefStarted(open) || isPlanning || isOpeningOther(app, draft)
  const isFree = open.editor === creation.editor && !isOther
  if (isFree) {
    commands.loadDraft(draft)
    changeDraft(app, app.get().draft.editor, { step: 'design' })
    app.update((state) => ({ creation: { ...state.creation, studioView: 'editor' } }))
  } else if (isWatched) {
    void commands.openDraft(draft)
  } else if (open.draftId !== draft.id) {
    // Whoever has turned to another slideshow, or begun one, is not called back from it.
    commands.notifySaved(draft)
    return
  }
  commands.notify(
    'Deine eigene Version ist fertig. Texte und Bilder kannst du jetzt direkt anpassen.',
    {},
    FINISH_TOAST,
  )
}
