import {
  comparisonOfEntry,
  historyPosition,
  leftAt,
  noteComparison,
  noteStep,
  postOfEntry,
  recordPage,
  replaceHash,
  routeOf,
  stepHistory,
} from '../../clients/page-history.ts'
import { dropWishesBut, wishFor } from '../../clients/page-wishes.ts'
import { readWorkspaceView, saveWorkspaceView, type WorkspaceView } from '../../clients/workspace-scope.ts'
import { finishTyping } from '../../kit/finish-typing.ts'
import { isWritingToAssistant } from '../../kit/text-entry.ts'
import type { DraftCard } from '../../models/drafts/draft-card.ts'
import type { EditorContext } from '../../models/editor/slide-operations.ts'
import { isPageId, type PageId } from '../../models/navigation/app-pages.ts'
import { nextReturnPage, returnTarget } from '../navigation/navigation-model.ts'
import { normalizePage } from '../navigation/pages.ts'
import { loadStoredDraft } from '../open-draft/load-stored-draft.ts'
import { briefFields, changeDraft } from '../open-draft/open-draft.ts'
import type { AppController, AppState, CreationState, NavigationCommands, PageMove } from './app-types.ts'
import { isCreationWatched, planInView } from './studio-view.ts'

/** Settings sections with an entry of their own in the menu. */
const DIRECT_SECTIONS = new Set(['brand', 'about', 'privacy', 'terms', 'help'])

export function createNavigationCommands(app: AppController): NavigationCommands {
  const { commands } = app
  /** How far down each list was left, for the buttons that lead back to it. */
  const listAt = new Map<PageId, number>()
  /** The place in the history of what shows. */
  let place = historyPosition().index
  /** The publication from which the editor was entered. */
  let behind: string | null = null

  /** What the studio showed when it was left. A step back leads there again, also to an empty brief. */
  let leftEditor: EditorContext | undefined

  /** Notes how far down the window stands, and answers with where what opens now is to be scrolled to. */
  function leave(opensAt = 0): AppState['scrollTo'] {
    const { scrollY } = window
    const { page, publicationId } = app.get()
    leftAt[place] = scrollY
    if (!publicationId) listAt.set(page, scrollY)
    return opensAt === 0 && scrollY === 0 ? null : { top: opensAt }
  }

  /** Where the user had left the entry on which the window stands now. */
  const knownScroll = () => leftAt[historyPosition().index] ?? 0

  /** A step leads to the comparison from which a slideshow was opened, or on to that slideshow. */
  function showCompared(): void {
    const { page, creation } = app.get()
    const compared = comparisonOfEntry()
    if (page !== 'studio' || compared === undefined) return
    if (compared && app.creationJob.getState().job?.id !== compared) return
    void app.autosaver.flush()
    app.update({ creation: { ...creation, studioView: compared ? 'progress' : 'editor' } })
  }

  function changePage(
    target: string,
    { keepEditor = false, history = 'push', comparison = null }: PageMove = {},
    goesBack = false,
  ) {
    const { page: from, publicationId: left } = app.get()
    const page = normalizePage(target)
    if (page !== from && !isWritingToAssistant()) finishTyping()
    if (target === 'automations') wishFor('plan', { show: 'automations' })
    dropWishesBut(page)
    const { editor } = app.get().draft
    const steppedTo = history === 'none' ? leftEditor : undefined
    if (from === 'studio' && page !== 'studio') {
      leftEditor = editor
      void app.autosaver.flush()
    }
    if (page === 'studio' && !keepEditor && editor !== steppedTo) openLastDraft(app, steppedTo?.draftId)
    const publicationId = history === 'none' ? postOfEntry() : goesBack && from === 'studio' ? behind : null
    if (page === 'studio' && (left || from !== 'studio')) behind = left
    const isListAgain = !publicationId && (goesBack || page === from)
    const opensAt = history === 'none' ? knownScroll() : isListAgain ? listAt.get(page) : 0
    // Whoever asks for what shows already stays where they are.
    const scrollTo = page === from && publicationId === left ? app.get().scrollTo : leave(opensAt)
    app.update(({ returnPage }) => ({
      page,
      publicationId,
      videoOpen: false,
      returnPage: nextReturnPage(from, page, returnPage),
      scrollTo,
      creatorSearch: '',
      error: '',
      brandSheetOpen: false,
    }))
    if (history !== 'none') {
      if (comparison) noteComparison(comparison)
      // From a post to the list around it is a step, too, and so is one from a comparison to its slideshow.
      const isStep = left || comparison
      recordPage(page, { from: isStep ? '' : from, replace: history === 'replace', post: publicationId })
      if (comparison) noteComparison(null)
    } else showCompared()
    place = historyPosition().index
    rememberView(app)
  }

  return {
    changePage: (target, move) => changePage(target, move),
    followRoute(route) {
      const { page } = app.get()
      if (route === 'video') {
        // A step leads back to it, from wherever the window went.
        if (page !== 'studio') changePage('studio', { history: 'none' })
        if (app.get().draft.slides.length === 0) return replaceHash('studio')
        void app.autosaver.flush()
        return app.update({ videoOpen: true })
      }
      if (app.get().videoOpen) finishTyping()
      app.update({ videoOpen: false })
      if (!isPageId(route) && route !== 'strategy') return
      if (normalizePage(route) !== page) return changePage(route, { history: 'none' })
      const { index } = historyPosition()
      if (index !== place) showCompared()
      // State within the page changes its address, too, and leaves the window where it stands.
      app.update({ publicationId: postOfEntry(), ...(index !== place && { scrollTo: leave(knownScroll()) }) })
      place = index
    },
    returnToList() {
      noteStep()
      changePage(returnTarget(app.get().returnPage), {}, true)
    },
    openSettings(section) {
      const isDirect = section && DIRECT_SECTIONS.has(section)
      const address = isDirect ? `settings?section=${section}` : 'settings'
      // From another section, "Back" leads to it again.
      if (app.get().page === 'settings') {
        location.hash = address
        return
      }
      changePage('settings')
      replaceHash(address)
    },
    async showPublicationResult(publicationId) {
      if (!(await commands.flushOpenDraft())) return
      const { page, publicationId: shown } = app.get()
      if (shown === publicationId) return
      app.update({ publicationId, scrollTo: leave() })
      recordPage(page, { post: publicationId })
      place = historyPosition().index
    },
    openVideo() {
      const { page, draft } = app.get()
      if (page !== 'studio' || draft.slides.length === 0) return
      void app.autosaver.flush()
      app.update({ videoOpen: true })
      recordPage('video', { from: 'studio' })
    },
    closeVideo() {
      void app.autosaver.flush()
      // The studio was left through an entry of its own: one step back leads to it.
      if (routeOf(location.hash) === 'video' && historyPosition().canBack) return stepHistory('back')
      app.update({ videoOpen: false })
      recordPage('studio', { from: 'video', replace: true })
    },
  }
}

/** An empty editor shows the draft that a step leads back to, or that was edited last, else the brief for a new one. */
function openLastDraft(app: AppController, leftId?: string | null): void {
  const { draft, brandState, creation } = app.get()
  // It waits for the slideshow that is being made.
  if (creation.studioView === 'progress' && app.creationJob.getState().job) return
  if (draft.slides.length > 0 || draft.briefTouched || draft.studioBusy) return
  const drafts = brandState?.drafts ?? []
  const last = drafts.find(({ id, trashedAt }) => id === leftId && !trashedAt) ?? lastEditedDraft(drafts)
  changeDraft(app, draft.editor, { step: last ? 'design' : 'brief' })
  if (last) void loadStoredDraft(app, last.id)
}

export function lastEditedDraft(drafts: readonly DraftCard[]): DraftCard | undefined {
  return drafts
    .filter(({ trashedAt }) => !trashedAt)
    .reduce<DraftCard | undefined>(
      (last, draft) => (last && last.updatedAt >= draft.updatedAt ? last : draft),
      undefined,
    )
}

/** Remembers where the user is, for a reload of the window and for the way back from another brand. */
export function rememberView(app: AppController): void {
  const { page, draft } = app.get()
  const view = viewOf(app.get())
  // Whoever watches a creation comes back to it, and not to the slideshow that was open before.
  if (page === 'studio' && isCreationWatched(app)) view.draftId = null
  // What was left there is still being opened.
  const left = page === 'studio' && draft.loading ? readWorkspaceView(app.workspace.id) : view
  saveWorkspaceView({ ...view, draftId: left.draftId, storyboard: left.storyboard }, app.workspace.id)
}

function viewOf({ page, keyword, filters, draft, creation }: AppState): WorkspaceView {
  const { draftId } = draft
  // Also a new one, before anything was typed.
  const isBriefOpen = page === 'studio' && creation.studioView === 'editor' && draft.step === 'brief'
  const hasBrief = draft.slides.length === 0 && (draft.briefTouched || isBriefOpen)
  const brief = hasBrief ? { brief: briefFields(draft) } : {}
  // A draft that was never saved may be kept on the device under the id it will get.
  const openId = draftId ?? (draft.slides.length > 0 ? draft.editor.draftId : null)
  return { page, keyword, filters, draftId: openId, ...brief, ...(page === 'studio' && planOf(creation)) }
}

function planOf(creation: CreationState): Pick<WorkspaceView, 'storyboard'> {
  const { studioView, storyboard } = creation
  if (studioView !== 'storyboard' || !storyboard) return {}
  const { kind, brief, options } = storyboard
  return { storyboard: { kind, brief, options, id: planInView(creation) } }
}
