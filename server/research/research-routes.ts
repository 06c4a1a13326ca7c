/*
 * Answers requests to list, follow, start, stop and resume searches, and tells its caller whether
 * the path was one of its own. A request goes to a GET or POST part, which picks a function by
 * path and gets back a status and a value, or null for a foreign path. Jobs are read from the
 * document store, judged by the rules in research-jobs.ts and written back whole, so the store is
 * the state that these functions share. Refusals leave as a thrown AppError, before a job is
 * written.
 */
import type { IncomingMessage } from 'node:http'
import { AppError } from '../../src/models/core/app-error.ts'
import { clipText } from '../../src/models/core/clip-text.ts'
import { type JsonRecord, listOf } from '../../src/models/core/json.ts'
import { clamp, isFiniteNumber } from '../../src/models/core/numbers.ts'
import { textForm } from '../../src/models/core/text.ts'
import { normalizePost } from '../../src/models/research/captured-records.ts'
import {
  isActiveResearch,
  type PublicResearchJob,
  type ResearchJob,
  type ResearchSearch,
  WAITS_FOR_PROGRAM,
} from '../../src/models/research/research-job.ts'
import {
  belongsToWorkspace,
  type Workspace,
  workspaceFromRequest,
} from '../../src/models/workspace/workspaces.ts'
import { body, json } from '../core/reply.ts'
import type { RouteContext, RouteHandler } from '../core/request-road.ts'
import type { ServiceCore } from '../core/service-core.ts'
import { publicJob } from './public-projections.ts'
import {
  admitResearchJob,
  isBridgeInterruptedJob,
  isVisibleSearch,
  keepsBrowserBusy,
  namesPosts,
  newSearch,
  RUN_AT_ONCE,
  runningTopicSearch,
  sameKeyword,
  withEvent,
} from './research-jobs.ts'
import type { FoundPosts } from './research-posts.ts'
import type { ResearchWorkers } from './research-workers.ts'
import { similarResearchQuery } from './similar-topics.ts'
import type { WakeBrowser } from './wake-browser.ts'

const keywordLength = 200
const shownSearches = 8
const mostPostUrls = 20
const restarted = 'Erneut gestartet. Bisherige Treffer bleiben erhalten.'
const notFound = 'Recherche nicht gefunden.'

/**
 * The key is the name that a request sends as its action. A job that does not fit is refused with
 * 409; the message of one that fits becomes both its newest event and the answer.
 */
const actions: Readonly<
  Record<string, { fits: (job: ResearchJob) => boolean; refusal: string; message: string }>
> = {
  cancel: {
    fits: isActiveResearch,
    refusal: 'Diese Suche ist bereits abgeschlossen.',
    message: 'Suche beendet. Geladene Treffer bleiben erhalten.',
  },
  resume: {
    // An error counts here only when the connection was lost; restart takes any job in error,
    // whatever caused it.
    fits: (job) => job.status === 'paused' || isBridgeInterruptedJob(job),
    refusal: 'Nur eine pausierte oder unterbrochene Suche kann fortgesetzt werden.',
    message:
      'Gespeicherte Recherche wird fortgesetzt. Gesicherte Treffer und der aktuelle Cursor bleiben erhalten.',
  },
  restart: {
    fits: ({ status }) => ['pending', 'running', 'paused', 'error', 'blocked'].includes(status),
    refusal: 'Diese Suche läuft nicht mehr. Starte eine neue Suche.',
    message: 'Neu gestartet. Gesicherte Treffer bleiben erhalten.',
  },
}

/**
 * Where null stands in place of an Answer, the path belongs to another handler.
 */
interface Answer {
  status: number
  value: object
}

interface SearchAnswer {
  job: PublicResearchJob
  message: string
}

export interface ResearchRoutesOptions {
  core: Pick<ServiceCore, 'store' | 'now'>
  workspaceFor: (id: string) => Workspace
  workers: ResearchWorkers
  wakeBrowser: WakeBrowser
  /** What a search has found so far, as pages show it. */
  postsOf: FoundPosts
}

/** Searches as people start, follow, stop and resume them. Every decision is made and stored in one go. */
export function createResearchRoutes(options: ResearchRoutesOptions): RouteHandler {
  const { core, workspaceFor, workers, wakeBrowser, postsOf } = options
  const { store, now } = core
  const researchJobs = () => store.cachedList<ResearchJob>('job')

  function wakeUnlessHeard(): void {
    if (!workers.heardLately()) wakeBrowser()
  }

  /** Runs as soon as the browser is free. */
  function runAtOnce(job: ResearchJob, text: string): ResearchJob {
    // With RUN_AT_ONCE in updatedAt, the real time of this change is found only in the new event.
    return store.put('job', {
      ...job,
      status: 'running',
      workerId: null,
      pauseReason: null,
      publicSite: true,
      userInitiated: true,
      updatedAt: RUN_AT_ONCE,
      events: withEvent(job, text, now()),
    })
  }

  // A malformed id, a missing job, a hidden one and one of another workspace all end in the same
  // 404, so the answer does not tell which it was. An id that breaks the pattern is not looked up
  // at all.
  function visibleSearch(id: unknown, workspaceId: string): ResearchJob {
    const job = /^[\w-]{1,80}$/.test(textForm(id)) ? store.get<ResearchJob>('job', textForm(id)) : null
    if (!job || !isVisibleSearch(job) || !belongsToWorkspace(job, workspaceId)) {
      throw new AppError(notFound, { status: 404 })
    }
    return job
  }

  function act(name: string, job: ResearchJob): SearchAnswer {
    // The name must be a key of actions; answerPost checks that before it calls.
    const { fits, refusal, message } = actions[name]!
    if (!fits(job)) throw new AppError(refusal, { status: 409 })
    const cancels = name === 'cancel'
    // Looks at the jobs of all workspaces, but leaves out the job itself: restarting the only
    // running search keeps it running, while a second one has to queue as pending.
    const isBusy = researchJobs().some(({ id, status }) => status === 'running' && id !== job.id)
    const status = cancels ? 'cancelled' : isBusy ? 'pending' : 'running'
    const at = now()
    // A leftover errorCode and resumeAllowed could make a later error pass isBridgeInterruptedJob
    // whatever its cause, so both are cleared. Cancelling leaves workerId and userInitiated as
    // they were.
    const changed = store.put<ResearchJob>('job', {
      ...job,
      status,
      pauseReason: null,
      errorCode: null,
      resumeAllowed: false,
      // Posts that could not be read are visited anew.
      ...(name === 'restart' && !isActiveResearch(job) && namesPosts(job) && { pages: 0 }),
      // Also for a search that a person took over from an older version.
      ...(!cancels && { workerId: null, userInitiated: true }),
      updatedAt: status === 'running' ? RUN_AT_ONCE : at,
      events: withEvent(job, message, at),
    })
    if (!cancels) wakeUnlessHeard()
    return { job: publicJob(changed), message }
  }

  // Tries three ways in order: go on with a paused search of the same keyword, point to the topic
  // search that is under way in this workspace, or create a new one.
  function startSearch(keyword: string, input: JsonRecord, workspaceId: string): Answer {
    const jobs = researchJobs()
    const paused = jobs.find(
      (job) =>
        job.status === 'paused' &&
        !job.adaptationId &&
        !namesPosts(job) &&
        belongsToWorkspace(job, workspaceId) &&
        sameKeyword(job.keyword, keyword),
    )
    // A busy job of any workspace blocks this way. If, say, another workspace is searching, the
    // paused job stays paused and, with no topic search under way here, a new pending one is
    // created beside it.
    if (paused && !jobs.some(keepsBrowserBusy)) {
      const job = runAtOnce(paused, restarted)
      wakeUnlessHeard()
      return { status: 200, value: { job: publicJob(job), message: restarted } }
    }
    const active = runningTopicSearch(jobs, workspaceId)
    if (active) {
      const isSame = sameKeyword(active.keyword, keyword) || similarResearchQuery(active.keyword, keyword)
      // A hidden search leads to a refusal even when the keyword is the same, as its job cannot be
      // handed out.
      if (!isVisibleSearch(active) || !isSame) {
        const text = `Es läuft bereits eine Recherche für „${active.keyword}“. Warte bitte, bis sie abgeschlossen ist.`
        // Whoever asked may not see it anywhere.
        const details = isVisibleSearch(active) ? { job: publicJob(active) } : {}
        throw new AppError(text, { status: 409, details })
      }
      wakeUnlessHeard()
      const message = textForm(active.events?.at(-1)?.text) || 'Die Recherche läuft bereits.'
      return { status: 200, value: { job: publicJob(active), message } }
    }
    // Must come before the job is stored: when an update is required this throws, and no search is
    // left behind that cannot be served.
    const message = waitingMessage()
    // A negative minViews becomes 0, and anything but a finite number becomes 1,000,000. For
    // target, a missing value or 0 gives 30, 45.9 gives 45 and 200 gives 60.
    const wish = {
      workspaceId,
      keyword,
      minViews: isFiniteNumber(input.minViews) ? Math.max(0, input.minViews) : 1_000_000,
      target: clamp(Math.trunc(Number(input.target)) || 30, 1, 60),
      publicSite: true,
    }
    const job = store.put('job', newSearch(wish, { at: now(), text: message }))
    return { status: 201, value: { job: publicJob(job), message } }
  }

  // May open the browser as a side effect, but only when neither the desktop app nor a connected
  // extension can take the search.
  function waitingMessage(): string {
    const { connected, transport, updateRequired } = workers.status()
    if (updateRequired) {
      throw new AppError(
        'Die Recherche-Verbindung braucht ein Update. Öffne die aktuelle Mac-App oder lade die Radarez-Research-Erweiterung in Chrome neu. Deine gespeicherten Ideen bleiben erhalten.',
        { status: 409 },
      )
    }
    if (transport === 'desktop') return 'Die Suche startet direkt im App-Browser.'
    if (connected) return 'TikTok-Recherche gestartet. Die verbundene Erweiterung übernimmt den Auftrag.'
    return wakeBrowser()
      ? 'Chrome wird geöffnet. Die Erweiterung übernimmt die TikTok-Suche automatisch.'
      : WAITS_FOR_PROGRAM
  }

  // Status is not filtered, so finished and cancelled searches are listed too. A creation time
  // that cannot be parsed gives 0, since JSON has no NaN.
  function latestSearches(workspaceId: string): ResearchSearch[] {
    return researchJobs()
      .filter(
        (job) =>
          job.userInitiated === true &&
          !job.adaptationId &&
          // A post that was read is no topic to come back to.
          !namesPosts(job) &&
          Boolean(textForm(job.keyword).trim()) &&
          belongsToWorkspace(job, workspaceId),
      )
      .sort((a, b) => (a.createdAt < b.createdAt ? 1 : -1))
      .slice(0, shownSearches)
      .map(({ id, keyword, createdAt, status }) => ({
        id,
        query: clipText(keyword.trim(), 120),
        at: Date.parse(createdAt) || 0,
        status,
      }))
  }

  /** Named posts, or a topic from an older page: a person's wish, too. */
  function startCapture(input: JsonRecord, workspaceId: string): Answer {
    const keyword = clipText(textForm(input.keyword).trim(), keywordLength)
    if (!keyword) throw new AppError('Bitte eine Nische eingeben.')
    // The limit applies before duplicates and links without a photo path are dropped: of 25 links
    // the first 20 count, and two that normalize to the same address leave 19. If none remain, the
    // request is treated as a topic.
    const urls = listOf(input.postUrls)
      .slice(0, mostPostUrls)
      .map((url) => normalizePost({ url }).url)
    const postUrls = [...new Set(urls)].filter((url) => url.includes('/photo/'))
    const admission = admitResearchJob({ jobs: researchJobs(), workspaceId, keyword, postUrls })
    const at = now()
    if (admission.kind === 'conflict') {
      const text = `Es läuft bereits eine andere Recherche für „${admission.job.keyword}“. Warte bitte, bis sie abgeschlossen ist.`
      throw new AppError(text, { status: 409, details: { job: publicJob(admission.job) } })
    }
    // Goes back into the queue with the real time, unlike runAtOnce. Without userInitiated,
    // willBeStarted would hold a pending job back.
    if (admission.kind === 'requeue') {
      const { job } = admission
      const again = { status: 'pending', workerId: null, pauseReason: null, userInitiated: true } as const
      const events = withEvent(job, restarted, at)
      return { status: 200, value: store.put('job', { ...job, ...again, updatedAt: at, events }) }
    }
    // What remains is reuse-active or merge. A job that nobody had asked for is taken over by
    // setting userInitiated; one that a person already started is returned without a write.
    if (admission.kind !== 'create') {
      const { job } = admission
      if (job.userInitiated === true) return { status: 200, value: job }
      return { status: 200, value: store.put('job', { ...job, userInitiated: true, updatedAt: at }) }
    }
    // Missing or unreadable numbers become 0; a minShare of 500 becomes 100.
    const count = (value: unknown, most: number) => clamp(Number(value) || 0, 0, most)
    // Needs no publicSite to be visible, because newSearch sets userInitiated and no adaptationId
    // is given.
    const wish = {
      workspaceId,
      keyword,
      postUrls,
      minShare: count(input.minShare, 100),
      minViews: count(input.minViews, Number.MAX_SAFE_INTEGER),
      windowDays: count(input.windowDays, 365),
      target: clamp(Number(input.target) || 20, 1, 50),
    }
    const text = 'Wartet auf Start in der Chrome-Erweiterung.'
    return { status: 201, value: store.put('job', newSearch(wish, { at, text })) }
  }

  // Does not ask isVisibleSearch, so captures for a creation can be stopped here as well.
  // Cancelling a job that is no longer active returns it unchanged, so a repeated request does no
  // harm.
  function cancelJob(id: string, workspaceId: string): ResearchJob {
    const job = store.get<ResearchJob>('job', id)
    if (!job || !belongsToWorkspace(job, workspaceId)) throw new AppError('Auftrag nicht gefunden.')
    if (!isActiveResearch(job)) return job
    return store.put('job', { ...job, status: 'cancelled', updatedAt: now() })
  }

  async function followSearch(
    id: unknown,
    workspaceId: string,
  ): Promise<SearchAnswer & { posts: JsonRecord[] }> {
    const stored = visibleSearch(id, workspaceId)
    const job = publicJob(stored)
    return { job, message: job.events.at(-1)?.text || job.status, posts: await postsOf(stored) }
  }

  async function answerGet(request: IncomingMessage, { path, url }: RouteContext): Promise<Answer | null> {
    if (path === '/api/public-research') {
      const jobId = url.searchParams.get('jobId')
      return { status: 200, value: await followSearch(jobId, workspaceFromRequest(request)) }
    }
    if (path !== '/api/research/searches') return null
    const { id } = workspaceFor(workspaceFromRequest(request))
    return { status: 200, value: { searches: latestSearches(id) } }
  }

  async function answerPost(request: IncomingMessage, { path }: RouteContext): Promise<Answer | null> {
    const cancelled = /^\/api\/jobs\/([\w-]{1,80})\/cancel$/.exec(path)?.[1]
    // Leaves before the body is read, because a request stream can be read only once and another
    // handler may need it.
    if (!cancelled && path !== '/api/public-research' && path !== '/api/jobs') return null
    // This is the last await on the way: from here on, jobs are read, judged and stored without
    // another request of this process coming between. An await added further down would let two
    // requests both find no active search and both create one.
    const input = await body(request)
    const workspaceId = workspaceFromRequest(request, input)
    if (cancelled) return { status: 200, value: cancelJob(cancelled, workspaceId) }
    const { id } = workspaceFor(workspaceId)
    if (path === '/api/jobs') return startCapture(input, id)
    // Checked before the action, so cancel, resume and restart need a keyword too.
    const keyword = keywordOf(input)
    const action = textForm(input.action)
    // An unknown or empty action starts a search. Asking for own keys keeps inherited names such
    // as "toString" from reaching act.
    if (!Object.hasOwn(actions, action)) return startSearch(keyword, input, id)
    return { status: 200, value: act(action, visibleSearch(input.jobId, id)) }
  }

  return async (request, response, context) => {
    const { method } = request
    const answer =
      method === 'GET'
        ? await answerGet(request, context)
        : method === 'POST'
          ? await answerPost(request, context)
          : null
    if (answer) json(response, answer.status, answer.value)
    return answer !== null
  }
}

function keywordOf(input: JsonRecord): string {
  // Trimmed first, so that a keyword of blanks counts as missing.
  const keyword = clipText(textForm(input.keyword).trim(), keywordLength)
  if (!keyword) throw new AppError('Bitte einen Suchbegriff eingeben.')
  return keyword
}
