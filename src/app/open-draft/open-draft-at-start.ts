import { wishesLeftAlone } from '../../clients/ask-once.ts'
import { dropKeptIdea } from '../../clients/kept-idea.ts'
import { readWorkspaceView, type WorkspaceView } from '../../clients/workspace-scope.ts'
import { isOpenCreation } from '../../models/creation/creation-job.ts'
import type { Draft } from '../../models/drafts/draft-types.ts'
import type { AppController } from '../controller/app-types.ts'
import { lastEditedDraft } from '../controller/navigation-commands.ts'
import { loadStoredDraft } from './load-stored-draft.ts'
import { changeDraft } from './open-draft.ts'
import { deviceStorage } from './saving-commands.ts'
import { type DraftPayload, unsavedFor } from './unsaved-drafts.ts'

/** A brand that opens in the studio shows what was open there, else the draft edited last. */
export async function openDraftAtStart(app: AppController): Promise<void> {
  const { editor } = app.get().draft
  await openAsLeft(app).finally(() => changeDraft(app, editor, { loading: false }))
}

async function openAsLeft(app: AppController): Promise<void> {
  const { page, draft, creation, brandState } = app.get()
  const view = readWorkspaceView(app.workspace.id)
  // The brief is back, and its idea with it.
  if (draft.briefTouched) {
    dropKeptIdea(draft.topic)
    changeDraft(app, draft.editor, { step: 'brief' })
  }
  if (page !== 'studio') return
  if (draft.briefTouched) {
    // An own version is planned while another idea waits.
    if (view.storyboard?.kind === 'remix') await isStoryboardShown(app, view.storyboard)
    return
  }
  if (draft.editor !== creation.editor) return
  if (await isStoryboardShown(app, view.storyboard)) return
  const draftId = view.draftId || new URLSearchParams(location.hash.split('?')[1]).get('draft')
  const isKeptHere = neverSavedDraft(app, draftId) !== null
  if (draftId && (await loadStoredDraft(app, draftId, isKeptHere ? 1 : undefined))) return
  if (draftId && openNeverSavedDraft(app, draftId)) return
  if (!draftId) {
    changeDraft(app, draft.editor, { loading: true })
    await lastCreationAsked(app)
    if (app.get().draft.editor !== draft.editor) return
    changeDraft(app, draft.editor, { loading: false })
  }
  if (!draftId && isCreationShown(app, view.page === 'studio')) {
    app.update((state) => ({ creation: { ...state.creation, studioView: 'progress' } }))
    return
  }
  const last = lastEditedDraft(brandState?.drafts ?? [])
  if (last && (await loadStoredDraft(app, last.id))) return
  changeDraft(app, app.get().draft.editor, { step: 'brief' })
}

/** A plan that was on the screen shows again, unless it is over or can't be had. One that is still written is taken up. */
async function isStoryboardShown(app: AppController, left: WorkspaceView['storyboard']): Promise<boolean> {
  if (!left || wishesLeftAlone('storyboards').length > 0) return false
  const { editor } = app.get().draft
  changeDraft(app, editor, { loading: true })
  const isShown = await app.commands.returnToStoryboard(left).catch(() => false)
  changeDraft(app, editor, { loading: false })
  return isShown
}

/** It may have ended while nobody looked: what is remembered of it decides nothing. */
function lastCreationAsked({ creationJob }: AppController): Promise<void> {
  const isAsked = () => {
    const { job, result, error } = creationJob.getState()
    return !job || result !== null || error !== ''
  }
  if (isAsked()) return Promise.resolve()
  return new Promise((resolve) => {
    const unsubscribe = creationJob.subscribe(() => {
      if (!isAsked()) return
      unsubscribe()
      resolve()
    })
  })
}

/** One that ended is shown again only after a reload. A finished one has opened its draft, a remix is compared. */
function isCreationShown({ creationJob }: AppController, isReload: boolean): boolean {
  const { job } = creationJob.getState()
  if (!job || isOpenCreation(job)) return job !== null
  return isReload && (job.status !== 'completed' || Boolean(job.sourceId))
}

/** The service may have been away ever since the draft was begun. */
function neverSavedDraft(app: AppController, draftId: string | null | undefined): DraftPayload | null {
  const kept = unsavedFor(deviceStorage(app.workspace.id), draftId)
  return kept?.basedOn ? null : kept
}

function openNeverSavedDraft(app: AppController, draftId: string): boolean {
  const kept = neverSavedDraft(app, draftId)
  if (!kept) return false
  const source = kept.sourceId ? { id: kept.sourceId } : null
  app.commands.loadDraft({ ...kept, id: draftId, source } as unknown as Draft)
  changeDraft(app, app.get().draft.editor, {
    draftId: null,
    savedSignature: null,
    stored: null,
    step: 'design',
  })
  return true
}
