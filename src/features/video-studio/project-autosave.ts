import { autosaveRetryDelay, isPurged } from '../../clients/draft-autosave.ts'
import { subscribeChanges, whenGreeted } from '../../clients/live-events.ts'
import { noteUnsaved } from '../../clients/page-work.ts'
import { dropFilm, keepFilm, keptFilm } from '../../clients/unsaved-films.ts'
import { loadProject, saveProject } from '../../clients/video-studio-client.ts'
import { AppError, isRefused } from '../../models/core/app-error.ts'
import type { Slide } from '../../models/slide/slide-types.ts'
import { isSameFilm, joinFilms } from '../../models/video/join-films.ts'
import { normalizeProject } from '../../models/video/project-normalizer.ts'
import {
  projectFromSlides,
  reconcileWithSlides,
  toLegacySlides,
} from '../../models/video/project-reconcile.ts'
import { commit, type VideoProject } from '../../models/video/video-project.ts'
import { type ProjectHistory, recordChange, redoChange, startHistory, undoChange } from './project-history.ts'

export const PROJECT_SAVE_DELAY_MS = 900
const WRITE_BACK_DELAY_MS = 300

const JOINED = 'In einem anderen Fenster geändert. Neuester Stand geladen.'
const REPLACED =
  'In einem anderen Fenster geändert. Neuester Stand geladen. „Rückgängig“ holt deine Fassung zurück.'

const NOT_SAVED_YET = 'Dein Video ist noch nicht gespeichert. Versuche es gleich noch einmal.'

export type SaveStatus = 'saved' | 'pending' | 'saving' | 'error'

export const SAVE_STATUS_LABELS: Readonly<Record<SaveStatus, string>> = {
  saved: 'Gespeichert',
  pending: 'Ungespeicherte Änderungen',
  saving: 'Speichert …',
  error: 'Nicht gespeichert · wird erneut versucht',
}

interface FlushOptions {
  /** The request must outlive its page. */
  keepalive?: boolean
}

interface SchedulerParts {
  save: (project: VideoProject, options: FlushOptions) => Promise<void>
  delayMs?: number
  setTimer?: (run: () => void, delayMs: number) => unknown
  clearTimer?: (timer: unknown) => void
}

/** Saves the last of several changes once the user pauses. Saves never overlap. */
export function createProjectSaveScheduler({
  save,
  delayMs = PROJECT_SAVE_DELAY_MS,
  setTimer = (run, delay) => setTimeout(run, delay),
  clearTimer = (timer) => clearTimeout(timer as ReturnType<typeof setTimeout>),
}: SchedulerParts) {
  let waiting: VideoProject | null = null
  let timer: unknown = null
  let lastSave: Promise<void> = Promise.resolve()

  const stopTimer = () => {
    if (timer !== null) clearTimer(timer)
    timer = null
  }
  const flush = ({ keepalive = false }: FlushOptions = {}): Promise<void> => {
    stopTimer()
    if (!waiting) return lastSave
    // What waits when its turn comes: the save before it may fail, or meet what another window has saved.
    lastSave = lastSave.then(() => {
      const project = waiting
      waiting = null
      return project ? save(project, { keepalive }) : undefined
    })
    return lastSave
  }
  return {
    schedule(project: VideoProject, delay = delayMs) {
      waiting = project
      stopTimer()
      timer = setTimer(() => void flush(), delay)
    },
    flush,
    cancel() {
      stopTimer()
      waiting = null
    },
    get pending() {
      return waiting !== null
    },
  }
}

/** Saves what there is before the page goes away. Answers how to stop. */
export function bindPageExitFlush(
  flush: (options?: FlushOptions) => void,
  page: Window | undefined = globalThis.window,
): () => void {
  if (!page) return () => {}
  const leaving = () => flush({ keepalive: true })
  const hidden = () => {
    if (page.document.visibilityState === 'hidden') leaving()
  }
  const blurred = () => flush()
  page.addEventListener('pagehide', leaving)
  page.addEventListener('beforeunload', leaving)
  page.document.addEventListener('visibilitychange', hidden)
  page.addEventListener('blur', blurred)
  return () => {
    page.removeEventListener('pagehide', leaving)
    page.removeEventListener('beforeunload', leaving)
    page.document.removeEventListener('visibilitychange', hidden)
    page.removeEventListener('blur', blurred)
  }
}

export interface ProjectSessionParts {
  draftId: string | null
  /** The draft's slides as they are now. */
  slides: () => readonly Slide[]
  setSlides?: (slides: Slide[]) => void
  notify: (message: string, tone: 'warn') => void
  /** Its slideshow was deleted for good elsewhere, and goes on as another one once it is saved. */
  saveDraft?: () => void
  load?: typeof loadProject
  save?: typeof saveProject
  timers?: Pick<SchedulerParts, 'setTimer' | 'clearTimer'>
}

export interface ProjectState {
  present: VideoProject
  steps: number
  canUndo: boolean
  canRedo: boolean
  saveStatus: SaveStatus
  /** The service doesn't answer with the film: this one was only made from the slides. */
  isAwaited: boolean
}

/** Takes what was begun in a studio that was left, such as a recording on its way, into the one on the screen. */
const takers = new Map<string | null, (project: VideoProject) => void>()

/** Of studios that were left before their film was saved. */
const left = new Map<string, ProjectSession>()
/** What could be undone when a studio was left. */
const histories = new Map<string, ProjectHistory>()

/**
 * For a studio that opens. Whoever comes back before their film was saved goes on with it: the save of another session
 * would count as somebody else's, and take the place of what was changed since.
 */
export function openProjectSession(parts: ProjectSessionParts): ProjectSession {
  const before = left.get(parts.draftId ?? '')
  before?.showIn(parts)
  return before ?? createProjectSession(parts)
}

/** For whoever sends the film, which is to show what its studio showed last. */
export async function loadSavedFilm(draftId: string, load = loadProject): Promise<VideoProject | null> {
  await left.get(draftId)?.flush()
  if (left.has(draftId)) throw new AppError(NOT_SAVED_YET)
  return load(draftId)
}

/** The open video project: what it was and is, and how it reaches the service and the draft's slides. */
function createProjectSession(parts: ProjectSessionParts) {
  const { load = loadProject, save = saveProject, timers } = parts
  let { draftId, slides, setSlides, notify, saveDraft } = parts
  let history = startHistory(projectFromSlides(slides()))
  /** The project as the service has it, or as it was made from the slides. */
  let stored = history.present
  let baseRevision = 0
  /** Sent, without an answer: the service may have them. */
  let unanswered: VideoProject[] = []
  let isLoaded = !draftId
  let isAwaited = false
  let isTouched = false
  let isOpen = false
  let gesture: { hasStep: boolean } | null = null
  let failures = 0
  let saveStatus: SaveStatus = 'saved'
  /** What the service couldn't answer is tried again as soon as it is back. */
  let endWaiting: (() => void) | undefined
  let writeBackTimer: ReturnType<typeof setTimeout> | undefined

  /** What showed last, so that nothing is drawn anew as long as neither changes. */
  let last = { film: history.present, slides: slides(), shown: history.present }
  /**
   * The film as these slides show it. That alone is not saved: whoever takes back the deletion of a slide has its
   * captions and movements again.
   */
  function onSlides(film: VideoProject, now: readonly Slide[]): VideoProject {
    if (last.film !== film || last.slides !== now) {
      last = { film, slides: now, shown: reconcileWithSlides(film, now) }
    }
    return last.shown
  }
  const shownFilm = () => onSlides(history.present, slides())
  const meetSlides = ({ past, future, steps }: ProjectHistory): ProjectHistory => {
    const meet = (film: VideoProject) => reconcileWithSlides(film, slides())
    return { past: past.map(meet), present: shownFilm(), future: future.map(meet), steps }
  }

  const listeners = new Set<() => void>()
  let state: ProjectState = read()
  function read(): ProjectState {
    const { present, past, future, steps } = history
    const canUndo = past.length > 0
    return { present, steps, canUndo, canRedo: future.length > 0, saveStatus, isAwaited }
  }
  const tell = () => {
    state = read()
    noteUnsaved(listeners, saveStatus === 'saving' || (isOpen && saveStatus === 'pending'))
    if (!isOpen && saveStatus === 'saved') left.delete(draftId ?? '')
    for (const listener of [...listeners]) listener()
  }

  const scheduler = createProjectSaveScheduler({ save: saveStep, ...timers })

  async function saveStep(project: VideoProject, { keepalive }: FlushOptions): Promise<void> {
    const savedFor = draftId
    if (!savedFor || !isLoaded) return
    saveStatus = 'saving'
    tell()
    endWaiting?.()
    try {
      unanswered = [...unanswered.filter((sent) => sent !== project), project]
      const answer = await save(savedFor, project, baseRevision, { keepalive })
      if (savedFor !== draftId) return
      failures = 0
      if (answer.conflict) meet(answer.project)
      else {
        baseRevision = answer.project.revision
        stored = project
        unanswered = []
        if (!isOpen) takers.get(draftId)?.(answer.project)
      }
      saveStatus = scheduler.pending ? 'pending' : 'saved'
      if (history.present === stored) void dropFilm(savedFor)
    } catch (error) {
      failures++
      saveStatus = 'error'
      keep()
      if (isPurged(error)) saveDraft?.()
      else {
        // Such as a full disk, where trying again won't help.
        if (failures === 1 && isOpen && error instanceof AppError && error.status) {
          notify(error.message, 'warn')
        }
        if (!scheduler.pending) scheduler.schedule(project, autosaveRetryDelay(failures))
        endWaiting = whenGreeted(() => void scheduler.flush())
      }
    }
    tell()
  }

  /** On this device, for whoever opens the film next. */
  function keep(): void {
    const { present } = history
    if (draftId && isTouched && present !== stored) keepFilm({ draftId, project: present, base: stored })
  }

  function adopt(project: VideoProject): void {
    scheduler.cancel()
    baseRevision = project.revision
    history = startHistory(normalizeProject(project, slides()))
    stored = history.present
  }

  /** The service has another film than this one went on from. What was changed here stays, or is one step away. */
  function meet(found: VideoProject, isFromHere = false): void {
    const mine = history.present
    const repaired = (project: VideoProject) => normalizeProject(project, slides())
    // A save whose answer was lost is nobody else's.
    const own = unanswered.find((sent) => isSameFilm(normalizeProject(sent), normalizeProject(found)))
    const base = repaired(own ?? stored)
    const theirs = repaired(found)
    unanswered = []
    if (own || isSameFilm(base, theirs)) {
      baseRevision = found.revision
      stored = own ?? theirs
      // Saved once more, it would be news to the other window, which would answer in the same way.
      if (isSameFilm(repaired(mine), theirs)) {
        scheduler.cancel()
        stored = mine
      }
      scheduleSave()
      return
    }
    const joined = joinFilms({ base, mine: repaired(mine), theirs })
    // Nobody is there who could take it back: it waits for them.
    if (!joined && !isOpen) {
      keep()
      return
    }
    /** What can still be undone or done again, with theirs in it: up to where both changed the same. */
    const withTheirs = (steps: readonly VideoProject[]) => {
      const films = steps.map((step) => joinFilms({ base, mine: repaired(step), theirs }))
      const end = films.indexOf(null)
      return (end < 0 ? films : films.slice(0, end)) as VideoProject[]
    }
    const { past, future, steps } = history
    adopt(found)
    if (!joined) history = recordChange(startHistory(mine), history.present)
    else {
      history = {
        past: withTheirs(past.toReversed()).toReversed(),
        present: joined === theirs ? history.present : commit({ ...joined, revision: found.revision }, {}),
        future: withTheirs(future),
        steps,
      }
    }
    if (isOpen && !(joined && isFromHere)) notify(joined ? JOINED : REPLACED, 'warn')
    scheduleSave()
  }

  function take(project: VideoProject): void {
    if (!isLoaded) return
    meet(project, true)
    if (history.present === stored && saveStatus !== 'saving') saveStatus = 'saved'
    tell()
  }

  /** Another window may have saved the film. Whoever is at it here meets that with their own next save. */
  async function follow(): Promise<void> {
    const askedFor = draftId
    const isAtRest = () => isOpen && isLoaded && draftId === askedFor && !gesture && saveStatus !== 'saving'
    if (!askedFor || !isAtRest()) return
    const found = await load(askedFor).catch(() => null)
    if (found && found.revision > baseRevision && isAtRest()) take(found)
  }

  function show(next: ProjectHistory): void {
    history = next
    clearTimeout(writeBackTimer)
    writeBackTimer = setTimeout(writeBack, WRITE_BACK_DELAY_MS)
    scheduleSave()
    tell()
  }

  /** The menu also asks where there is nothing to undo or do again. */
  function turn(next: ProjectHistory | null): void {
    if (!next) return
    isTouched = true
    show(next)
  }

  function scheduleSave(): void {
    if (!draftId || history.present === stored) return
    if (saveStatus !== 'saving') saveStatus = 'pending'
    if (isLoaded) scheduler.schedule(history.present)
  }

  /**
   * The slides carry their own timing for posts without a video project. The film also knows by it which ones it had
   * before: they get theirs with its first change, whatever that was, and those that it has yet to meet get none. A
   * studio that was left, where a recording may still arrive, doesn't know what was written on them since.
   */
  function writeBack(): void {
    clearTimeout(writeBackTimer)
    const film = history.present
    if (!isOpen || !isTouched || !setSlides || shownFilm() !== film) return
    const current = slides()
    const timed = toLegacySlides(film, current)
    if (slideTimingKey(timed) === slideTimingKey(current)) return
    setSlides(timed.map(withoutProposal))
  }

  function flush(options?: FlushOptions): Promise<void> {
    writeBack()
    // A page that goes may take its requests along.
    if (options?.keepalive || !isLoaded) keep()
    return scheduler.flush(options)
  }

  async function loadStored(): Promise<void> {
    const loadedFor = draftId
    if (!loadedFor) return
    const kept = keptFilm(loadedFor)
    if (kept) {
      stored = normalizeProject(kept.base, slides())
      history = startHistory(normalizeProject(kept.project, slides()))
      unanswered = [kept.project]
      isTouched = true
      tell()
    }
    let found: VideoProject | null | undefined
    for (let attempt = 1; found === undefined; attempt++) {
      found = await load(loadedFor).catch((error) => (isRefused(error) ? null : undefined))
      if (found === undefined) {
        isAwaited = !kept
        tell()
        await new Promise<void>((again) => {
          setTimeout(again, autosaveRetryDelay(attempt))
          endWaiting = whenGreeted(again)
        })
        endWaiting?.()
      }
      if (!isOpen || draftId !== loadedFor) return
    }
    isLoaded = true
    isAwaited = false
    if (!found) scheduleSave()
    else if (isTouched) meet(found)
    else {
      adopt(found)
      const before = histories.get(loadedFor)
      // Its slides may have been edited since.
      if (before && isSameFilm(normalizeProject(before.present, slides()), stored)) {
        history = { ...meetSlides(before), present: stored }
      }
    }
    if (history.present === stored) saveStatus = 'saved'
    tell()
  }

  const session = {
    subscribe(listener: () => void) {
      listeners.add(listener)
      return () => {
        listeners.delete(listener)
      }
    },
    state: () => state,
    flush,
    onSlides,
    showIn(page: ProjectSessionParts) {
      ;({ slides, setSlides, notify, saveDraft } = page)
    },
    change(next: VideoProject | ((now: VideoProject) => VideoProject)) {
      const shown = shownFilm()
      const project = typeof next === 'function' ? next(shown) : next
      if (project === history.present || project === shown) return
      isTouched = true
      // Slides were edited since: whoever undoes this sees what they saw before it.
      if (shown !== history.present) history = meetSlides(history)
      // All of a drag is one step to undo.
      const goesOn = gesture?.hasStep
      show(goesOn ? { ...history, present: project } : recordChange(history, project))
      if (gesture) gesture.hasStep = true
    },
    gesture: {
      begin() {
        gesture = { hasStep: false }
      },
      end() {
        gesture = null
      },
    },
    undo: () => turn(undoChange(history)),
    redo: () => turn(redoChange(history)),
    /** Changes the project without a step to undo: whatever is undone or done again later keeps it. */
    silent(update: (project: VideoProject) => VideoProject) {
      const present = update(history.present)
      if (present === history.present) return
      show({ ...history, past: history.past.map(update), present, future: history.future.map(update) })
    },
    setDraftId(id: string | null) {
      if (id === draftId) return
      if (takers.delete(draftId)) takers.set(id, take)
      draftId = id
      baseRevision = 0
      isLoaded = !id
      void loadStored()
    },
    /** Answers how to leave: what is not saved yet, is saved then. */
    open() {
      isOpen = true
      left.delete(draftId ?? '')
      takers.set(draftId, take)
      if (!isLoaded) void loadStored()
      const unbind = bindPageExitFlush((options) => void flush(options))
      const endChanges = subscribeChanges((frame, { kinds }) => {
        if (frame === 'hello' || (Array.isArray(kinds) && kinds.includes('video-project'))) void follow()
      })
      return () => {
        unbind()
        endChanges()
        void flush()
        isOpen = false
        if (draftId && isLoaded) {
          left.set(draftId, session)
          histories.set(draftId, history)
        }
        tell()
        if (takers.get(draftId) === take) takers.delete(draftId)
      }
    },
  }
  return session
}

export type ProjectSession = ReturnType<typeof createProjectSession>

const slideTimingKey = (slides: readonly Slide[]): string =>
  JSON.stringify(
    slides.map(({ videoDurationSeconds, videoTransition }) => [videoDurationSeconds, videoTransition]),
  )

/** Older drafts carry what was once proposed for their video. */
function withoutProposal(slide: Slide): Slide {
  const { videoSuggestion, videoTimingReason, videoWordCount, videoWarnings, ...kept } = slide as Slide & {
    [proposal: string]: unknown
  }
  return kept as Slide
}
