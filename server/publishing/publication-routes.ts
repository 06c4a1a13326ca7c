/*
 * Answers requests for publications and leaves every other path to the handlers after it by
 * returning false. The bare address lists or prepares; everything else is a POST that names an id
 * and an action, looked up in one table. Such a request passes the brand check, the action's own
 * admission, the reading of its body and then the action, in that order. Trash and purge take a
 * separate way through a shared queue. Where an action brings a film with it, the film is queued
 * before the reply describes how its Short stands.
 */
import type { IncomingMessage } from 'node:http'
import { AppError } from '../../src/models/core/app-error.ts'
import type { JsonRecord } from '../../src/models/core/json.ts'
import { textForm } from '../../src/models/core/text.ts'
import { PUBLICATION_MAX_BODY_BYTES } from '../../src/models/publishing/publication-limits.ts'
import { belongsToWorkspace, workspaceFromRequest } from '../../src/models/workspace/workspaces.ts'
import type { CoreStore } from '../core/document-store.ts'
import { body, json } from '../core/reply.ts'
import type { RouteHandler } from '../core/request-road.ts'
import { createWorkQueue } from '../core/work-queue.ts'
import type { PlannedTimes } from './post-facts.ts'
import type { PublicPublication } from './public-view.ts'
import { enqueueVideoSafely, hasVideo, warmPublicationMusic, withShorts } from './publication-glue.ts'
import { createPublicationLibrary } from './publication-library.ts'
import type { Publisher } from './publisher.ts'
import type { VideoServices } from './video-services.ts'

interface PublicationRoutesOptions {
  data: string
  store: CoreStore
  publisher: Publisher
  video: VideoServices
  now: () => string
  workspaceFor: (id: string) => unknown
  plannedTimes: () => PlannedTimes
}

/**
 * One entry of the table of actions. `run` receives the id from the path and the body with the
 * resolved workspace in it, and what it returns is sent as JSON, with status 200 unless another is
 * given.
 */
interface Action {
  /** Most bytes of the request; the usual limit when absent. */
  limit?: number
  /** Checked before the request is read. */
  admit?: (id: string, request: IncomingMessage) => void
  status?: number
  run: (id: string, input: JsonRecord) => unknown
}

/**
 * `/api/publications/p-1/schedule` gives the id `p-1` and the name `schedule`. For
 * `/api/publications/trash` the word `trash` lands in the place of the id and the name stays
 * empty. Longer paths match as well, so the handler compares the whole path again.
 */
const actionPath = /^\/api\/publications\/([\w-]+)(?:\/([a-z-]+))?(?=\/|$)/
const smallBody = 20_000

/**
 * Used alike for a missing publication and for one of another brand, so the two can't be told
 * apart.
 */
const notFound = () => new AppError('Veröffentlichung nicht gefunden.', { status: 404 })

/** How pages, the phone and the desktop program reach publications. */
export function createPublicationRoutes({
  data,
  store,
  publisher,
  video,
  now,
  workspaceFor,
  plannedTimes,
}: PublicationRoutesOptions): RouteHandler {
  const { history, factsOf, versionOf, hasShortSince } = publisher
  const library = createPublicationLibrary({
    data,
    store,
    video,
    now,
    history: () => history({ isLook: true }),
    workspaceFor,
    factsOf,
    versionOf,
    hasShortSince,
    plannedTimes,
    isSignedOut: video.isSignedOut,
    isExchanged: video.isExchanged,
  })
  // One queue for both trash and purge; with one each they could still overlap.
  const inTurn = createWorkQueue()
  const enqueue = (id: string) => enqueueVideoSafely(store, video, id)

  /** The page that shows it next says how its Short stands, too. */
  const withShort = (publication: PublicPublication) =>
    withShorts([publication], video.history())[0] ?? publication

  async function withVideo(preparation: Promise<PublicPublication>): Promise<PublicPublication> {
    // Waits for the preparation first: if that fails, nothing is queued.
    const publication = await preparation
    if (hasVideo(publication)) await enqueue(publication.id)
    return withShort(publication)
  }

  // All refusals come before the publisher is called, so a missing YouTube channel or a trashed
  // draft leaves no publication behind. A draft id that isn't found passes here; only one in the
  // trash is stopped.
  async function prepare(request: IncomingMessage): Promise<PublicPublication> {
    const input = await body(request, PUBLICATION_MAX_BODY_BYTES)
    const workspaceId = workspaceFromRequest(request, input)
    workspaceFor(workspaceId)
    if (input.youtubeEnabled === true) await requireYoutubeChannel(input.youtubeChannelId, workspaceId)
    if (store.get('draft', textForm(input.draftId))?.trashedAt) {
      throw new AppError('Dieser Entwurf liegt im Papierkorb und kann nicht vorbereitet werden.', {
        status: 409,
        code: 'draft-trashed',
      })
    }
    await warmPublicationMusic(video, input)
    // The workspace comes after the spread, so the resolved one replaces whatever the body held.
    return withVideo(publisher.prepare({ ...input, workspaceId }))
  }

  async function requireYoutubeChannel(channelId: unknown, workspaceId: string): Promise<void> {
    if (!channelId) throw new AppError('Wähle einen verbundenen YouTube-Kanal, bevor du veröffentlichst.')
    const channel = await video.resolveChannel(textForm(channelId), { workspaceId })
    // Both conditions must hold: a channel marked `connected` whose credentials aren't configured
    // is still refused. A missing state becomes the text `undefined`, which matches neither word.
    const isConnected = ['connected', 'legacy'].includes(String(channel.connectionState))
    if (isConnected && channel.credentialConfigured === true) return
    throw new AppError(
      'Der gewählte YouTube-Kanal ist noch nicht per OAuth verbunden. Es wurde nichts gesendet.',
    )
  }

  function admitYoutube(id: string, request: IncomingMessage): void {
    // Looks at the publications of all brands, so one being sent anywhere holds back a new Short.
    if (store.cachedList('publication').some(({ status }) => status === 'publishing')) {
      throw new AppError('Eine Veröffentlichung läuft noch. Bitte ihren Abschluss abwarten.')
    }
    admitOwn(id, request)
  }

  // Also refuses an id that doesn't exist, which the general check in the handler lets through.
  function admitOwn(id: string, request: IncomingMessage): void {
    const publication = store.get('publication', id)
    if (!publication || !belongsToWorkspace(publication, workspaceFromRequest(request))) throw notFound()
  }

  const actions: Readonly<Record<string, Action>> = {
    'youtube-start': { status: 202, admit: admitYoutube, run: publisher.startShort },
    /** Where YouTube doesn't know a Short any more, its post says so from then on. */
    'short-look': { admit: admitOwn, run: async (id) => ({ isGone: await video.isGone(id) }) },
    'youtube-recreate': { status: 202, admit: admitYoutube, run: video.recreateDeleted },
    'channel-recreate': {
      status: 201,
      run: (id, input) => withVideo(publisher.prepareChannelVersion(id, input)),
    },
    republish: {
      status: 201,
      admit: admitOwn,
      run: (id, input) => withVideo(publisher.republish(id, input)),
    },
    'desktop-manifest': { run: publisher.desktopManifest },
    'desktop-start': {
      run(id, input) {
        // The claim comes first, so a start that throws queues nothing. The reply doesn't wait for
        // the queue.
        const claim = publisher.desktopStart(id, input)
        void enqueue(id)
        return claim
      },
    },
    'desktop-progress': {
      async run(id, input) {
        const publication = publisher.desktopProgress(id, input)
        // Whoever reports can read the state of the Short right after.
        await enqueue(id)
        return publication
      },
    },
    'desktop-resume': { run: (id, input) => withShort(publisher.desktopResume(id, input)) },
    'desktop-call-off': { limit: 4096, run: publisher.callOff },
    'desktop-abandon': { limit: 4096, run: publisher.abandonDesktop },
    'report-deleted': {
      run(id, input) {
        // Stays undefined where the publication has no Short; the report then goes on without a
        // status.
        const short = video.history().find(({ publicationId }) => publicationId === id)
        return publisher.reportDeleted(id, input, { youtubeStatus: short?.status })
      },
    },
    'channel-deleted': { run: publisher.reportChannel },
    'manual-report': { run: publisher.reportManual },
    reconcile: { run: publisher.reconcile },
    'link-post': { run: publisher.linkPost },
    'auto-confirm': { run: publisher.autoConfirmStatus },
    publish: { run: publisher.publish },
    schedule: { run: (id, input) => withShort(publisher.schedule(id, input)) },
    cancel: { run: (id, input) => withShort(publisher.cancel(id, input)) },
  }

  /** Trash and purge look at many publications at once, so they never run beside each other. */
  async function changeLibrary(request: IncomingMessage, change: 'trash' | 'purge'): Promise<unknown> {
    const input = await body(request, smallBody)
    const workspaceId = workspaceFromRequest(request, input)
    workspaceFor(workspaceId)
    // The async wrapper turns an error thrown at once into a rejected promise, like any later
    // failure.
    return inTurn(async () => library[change](input, workspaceId))
  }

  return async (request, response, { path }) => {
    const isPost = request.method === 'POST'
    if (path === '/api/publications') {
      if (isPost) json(response, 201, await prepare(request))
      else if (request.method === 'GET') await library.sendList(request, response)
      else return false
      return true
    }
    const match = actionPath.exec(path)
    if (!match) return false
    const [, id = '', name = ''] = match
    const workspaceId = workspaceFromRequest(request)
    workspaceFor(workspaceId)
    const publication = store.get('publication', id)
    // Runs before the action is looked up, so another brand gets the same 404 for real and
    // invented actions. An unknown id passes on to the action.
    if (publication && !belongsToWorkspace(publication, workspaceId)) throw notFound()
    if (isPost && (path === '/api/publications/trash' || path === '/api/publications/purge')) {
      // The path was just compared with both addresses, so the id can only be one of these two
      // words.
      json(response, 200, await changeLibrary(request, id as 'trash' | 'purge'))
      return true
    }
    // A name such as `constructor` fits the pattern too. Asking for own keys keeps it from finding
    // something inherited by the table.
    const action = Object.hasOwn(actions, name) ? actions[name] : undefined
    if (!isPost || !action || path !== `/api/publications/${id}/${name}`) return false
    // Comes before the body is read, so a refused request costs no reading.
    action.admit?.(id, request)
    const input = await body(request, action.limit)
    // The workspace is worked out again, now with the body at hand, and placed last so that it
    // wins over a field of the same name.
    const result = await action.run(id, { ...input, workspaceId: workspaceFromRequest(request, input) })
    json(response, action.status ?? 200, result)
    return true
  }
}
