/*
 * Builds the context value with which screens show long-running work and act on it. Feed items,
 * the publication history, the followed creation and the stored marks go through the rules and
 * come out as sections of rows; until the rules have loaded, the sections are empty. Stopping,
 * resuming and restarting run through `act`, which admits one action at a time, keeps the failure
 * text and asks the feed for a fresh reading. Marks live in local storage with a copy in state, so
 * a change must go through `mark` to be seen.
 */
import { type ReactNode, useEffect, useEffectEvent, useState, useSyncExternalStore } from 'react'
import { wishFor } from '../../clients/page-wishes.ts'
import {
  invalidatePublicationHistory,
  usePublicationHistory,
} from '../../clients/publication-history-client.ts'
import { ActivityCenterContext, type ActivityCenterValue } from '../../features/activity/activity-context.ts'
import type { DraftOpening } from '../../features/frame/screen-props.ts'
import { closeDialogs } from '../../kit/modal-stack.ts'
import type {
  ActivityFeedItem,
  ActivityRow,
  ActivitySections,
  FollowedCreation,
} from '../../kit/status/activity-rows.ts'
import { dropToastAction, showToast } from '../../kit/toast-stack.ts'
import { AppError } from '../../models/core/app-error.ts'
import type { StatusRecord } from '../../models/status/status-types.ts'
import { useAppState } from '../controller/app-store.ts'
import type { AppController } from '../controller/app-types.ts'
import { watchPage } from '../controller/studio-view.ts'
import { FINISH_TOAST } from './activity-texts.ts'
import { markedNotices, markNotices, unmarkNotices } from './notice-marks.ts'
import { useActivityFeed } from './use-activity-feed.ts'
import { useActivityRules } from './use-activity-rules.ts'
import {
  canOpenBrowser,
  canRestart,
  canStop,
  openResearchBrowser,
  steerSearch,
  stopWork,
} from './work-actions.ts'

const NOT_DONE = 'Die Aktion konnte nicht ausgeführt werden.'
const NOTHING: ActivitySections = {
  running: [],
  attention: [],
  recent: [],
  hidden: [],
  all: [],
  tickets: [],
}
const HISTORY_FAILED = 'Veröffentlichungsstatus konnte nicht geladen werden.'

interface ActivityCenterProviderProps {
  app: AppController
  children: ReactNode
}

/** Gathers the brand's long-running work, and everything that can be done about it. */
export function ActivityCenterProvider({ app, children }: ActivityCenterProviderProps) {
  const { creationJob, workspace } = app
  const history = usePublicationHistory({ workspaceId: workspace.id })
  const { job } = useSyncExternalStore(creationJob.subscribe, creationJob.getState)
  const { items, elsewhere, finished, dismissFinished, readSoon } = useActivityFeed(workspace.id)
  const rules = useActivityRules()
  const now = useClock(items.some(({ kind, status }) => kind === 'job' && status === 'running'))
  const [marks, setMarks] = useState(() => readMarks(workspace.id))
  // `running` names the action under way and is what `act` checks. `error` keeps the last failure
  // until another action starts or the panel is opened or closed.
  const [action, setAction] = useState({ running: '', error: '' })
  const [panelOpen, showPanel] = useState(false)
  // Lives as long as the provider and is changed in place by `keepSame`, so that remembering a
  // status causes no redraw.
  const [remembered] = useState(() => new Map<string, StatusRecord>())
  // The ticket of what shows is marked.
  useAppState(app, ({ page, publicationId, creation }) => `${page} ${publicationId} ${creation.studioView}`)
  // What it would open belongs to the brand that is left.
  useEffect(() => () => dropToastAction(FINISH_TOAST), [])

  const sections =
    rules?.buildActivitySections({
      items,
      creationJob: job as FollowedCreation | null,
      publications: history.publications,
      dismissed: marks.dismissed,
      now,
    }) ?? NOTHING
  // One signature missing from the read marks is enough: a row with the signatures a and b, of
  // which only a was read, is unread.
  const unread = [...sections.attention, ...sections.recent].filter(
    ({ notify, signatures }) => notify && signatures.some((signature) => !marks.read.includes(signature)),
  )

  // A press while another action runs is dropped, not queued.
  async function act(running: string, work: () => Promise<unknown>, failure = NOT_DONE): Promise<void> {
    if (action.running) return
    // Clearing the old error first lets the same message count as a change, so that `tellOutside`
    // can tell of a second failure too.
    setAction({ running, error: '' })
    try {
      await work()
      setAction({ running: '', error: '' })
    } catch (error) {
      // An error with an empty message, or a thrown value that is no `Error`, falls back to
      // `failure`.
      setAction({ running: '', error: (error instanceof Error && error.message) || failure })
    }
    // Asked after a failure as well, since part of the work may have been done before it broke
    // off.
    readSoon()
  }

  /** Whoever stopped something beside the pages has no list in view that could say it. */
  const tellOutside = useEffectEvent(() => {
    // As an effect event this sees the current `panelOpen` without depending on it, so opening or
    // closing the panel does not repeat the toast.
    if (action.error && !panelOpen) showToast({ tone: 'error', message: action.error })
  })
  // biome-ignore lint/correctness/useExhaustiveDependencies: each failure is told once
  useEffect(() => tellOutside(), [action.error])

  function setPanelOpen(open: boolean): void {
    // It has been read, or told already.
    setAction(({ running }) => ({ running, error: '' }))
    // Nobody tells of a slideshow that was thrown away.
    if (open) readSoon()
    showPanel(open)
  }

  function mark(change: () => void): void {
    change()
    setMarks(readMarks(workspace.id))
  }

  // True means that nothing is left to do: the draft opens, or the person has moved on meanwhile.
  // False means that the draft is missing, trashed or unreadable, and the caller goes on to its
  // next choice.
  async function openDraft(draftId: string | undefined, opening?: DraftOpening): Promise<boolean> {
    const isThere = watchPage(app)
    const draft = draftId ? await app.commands.readDraft(draftId).catch(() => null) : null
    if (!isThere()) return true
    if (!draft || draft.trashedAt) return false
    void app.commands.openDraft(draft, opening)
    return true
  }

  const value: ActivityCenterValue = {
    ...sections,
    unread,
    finished: (finished && !isInView(app, finished) && rules?.feedActivityRow(finished)) || null,
    dismissFinished,
    now,
    loading: history.loading || !rules,
    error: action.error || (history.error ? HISTORY_FAILED : ''),
    stopping: action.running,
    panelOpen,
    setPanelOpen,
    canStop,
    canRestart,
    canOpenBrowser,
    stop: (row) =>
      act(row.key, async () => {
        // The creation followed here is cancelled through `creationJob`, whose state also holds
        // the reason if that fails; throwing it lets `act` show it. Other work goes through
        // `stopWork`.
        const isFollowed = row.creationId && row.creationId === job?.id
        if (!isFollowed) await stopWork(row)
        else if (!(await creationJob.cancel())) throw new AppError(creationJob.getState().error)
        if (row.kind !== 'publication') return
        invalidatePublicationHistory(workspace.id)
        // Its ticket goes as if it had only been put away, and the feed tells nothing of posts.
        if (!row.sending || panelOpen || isShown(app, row)) return
        showToast({
          id: FINISH_TOAST,
          message: 'Von dir gestoppt',
          name: row.title,
          duration: 7000,
          action: { label: 'Ansehen', onClick: () => value.open(row) },
        })
      }),
    resume: (row) => act(row.key, () => steerSearch(row, 'resume')),
    restart(row) {
      const { key, creationId } = row
      // If it stops once more, its person wants to hear of it.
      value.restore(row)
      // A creation goes on on its own page, which the panel would cover.
      if (creationId) setPanelOpen(false)
      // The suffix tells a restart from a stop or resume of the same row, which run under the bare
      // key.
      return act(`${key}:restart`, () =>
        creationId ? app.commands.retryCreation(creationId) : steerSearch(row, 'restart'),
      )
    },
    openResearchBrowser: () =>
      act(
        'browser',
        () => openResearchBrowser(workspace.id),
        'Der Recherche-Browser ließ sich nicht öffnen.',
      ),
    renew({ draftId, slotAt, channels, renews }) {
      setPanelOpen(false)
      void app.commands.openDraftById(draftId, { publish: true, planAt: slotAt, channels, renews })
    },
    // The order of the checks decides. A finished creation opens its draft; if that was trashed,
    // `openDraft` answers false and the creation's own page opens instead. After that come a
    // publication, a draft, and last the bare route.
    async open(row) {
      const { kind, objectId, draftId, creationId, publicationId = row.postId, route, status } = row
      setPanelOpen(false)
      if (!(await closeDialogs())) return
      if (kind === 'creator-ideas') return app.commands.createPost()
      if (kind === 'sticker-job') {
        if (await openDraft(draftId, { stickers: true })) return
        // The wish is left before the page changes, so that it is there when the page opens.
        wishFor('studio', { stickersFor: null })
        return app.commands.changePage('studio')
      }
      if (kind === 'channel-post') {
        wishFor('published-library', { channelPost: objectId ?? '' })
        return app.commands.changePage('published-library')
      }
      if (status.state === 'succeeded' && (await openDraft(draftId))) return
      if (creationId) void app.commands.openCreation(creationId)
      else if (publicationId) void app.commands.showPublicationResult(publicationId)
      // Where it is gone, the page would show another slideshow.
      else if (draftId && route !== 'plan') void app.commands.openDraftById(draftId)
      else if (route) {
        // The page may show another search.
        if (kind === 'job' && objectId) wishFor('discover', { follow: objectId })
        if (route === 'plan' && !draftId) wishFor('plan', { show: 'automations' })
        app.commands.changePage(route)
      }
    },
    markRead: (rows) => mark(() => markNotices('read', signaturesOf(rows), workspace.id)),
    dismiss: (row) => mark(() => markNotices('dismissed', row.signatures, workspace.id)),
    isDismissed: (row) => row.signatures.some((signature) => marks.dismissed.includes(signature)),
    restore: (row) => mark(() => unmarkNotices('dismissed', row.signatures, workspace.id)),
    isShown: (row) => isShown(app, row),
    // Undefined until both the rules and the history are there, since the feed alone could
    // overlook a post. The draft's own row goes before the channels where it is live elsewhere.
    draftStatus(draftId) {
      if (!rules || history.loading) return undefined
      const status = value.draftRow(draftId)?.status ?? rules.elsewhereStatus(elsewhere[draftId])
      return status && keepSame(remembered, draftId, status)
    },
    draftRow: (draftId) =>
      rules?.draftActivityRow(draftId, {
        rows: sections.all,
        attention: sections.attention,
        publications: history.publications,
      }) ?? null,
    trashObstacle: (draftId) =>
      rules?.trashObstacle(draftId, { rows: sections.all, publications: history.publications }) ?? '',
    // Rows without a creation are passed over even if they share the source; of several creations,
    // the first in the list counts.
    sourceStatus: (sourceId) =>
      sections.all.find((row) => row.creationId && row.sourceId === sourceId)?.status ?? null,
  }
  return <ActivityCenterContext value={value}>{children}</ActivityCenterContext>
}

function readMarks(workspaceId: string) {
  return { read: markedNotices('read', workspaceId), dismissed: markedNotices('dismissed', workspaceId) }
}

function signaturesOf(rows: readonly ActivityRow[]): string[] {
  return rows.flatMap(({ signatures }) => signatures)
}

/** Whether the page is the one to which a work leads. */
function isShown(
  app: AppController,
  { creationId, publicationId }: Pick<ActivityRow, 'creationId' | 'publicationId'>,
): boolean {
  const { page, creation, publicationId: post } = app.get()
  // A post on show decides alone: a row without its `publicationId` is not shown, even if its
  // creation is the one in progress.
  if (post) return post === publicationId
  const isProgress = page === 'studio' && creation.studioView === 'progress'
  return isProgress && Boolean(creationId) && app.creationJob.getState().job?.id === creationId
}

/** Whether the studio shows the very slideshow that was made. */
function isInView(app: AppController, { creationId, draftId }: ActivityFeedItem): boolean {
  // Work without a creation is never in view. No publication is handed to `isShown`, so that half
  // answers false while a post is on show.
  const { page, creation, draft } = app.get()
  const isOpen = page === 'studio' && creation.studioView === 'editor' && draft.draftId === draftId
  return Boolean(creationId) && (isOpen || isShown(app, { creationId }))
}

/** The same object while nothing in it changes, so that long lists of drafts need not draw again. */
function keepSame(known: Map<string, StatusRecord>, draftId: string, status: StatusRecord): StatusRecord {
  // Compared as JSON text, so the order of keys counts too; a mere change of order costs one
  // redraw.
  const last = known.get(draftId)
  if (last && JSON.stringify(last) === JSON.stringify(status)) return last
  known.set(draftId, status)
  return status
}

/** Ages and stalled searches move on without news from the service. */
function useClock(isSearching: boolean): number {
  const [now, setNow] = useState(Date.now)
  useEffect(() => {
    // Ten seconds while a search runs, else a minute. A change between the two starts the interval
    // anew, and `now` moves at its first tick.
    const clock = setInterval(() => setNow(Date.now()), isSearching ? 10_000 : 60_000)
    return () => clearInterval(clock)
  }, [isSearching])
  return now
}
