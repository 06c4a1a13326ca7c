import { createHash } from 'node:crypto'
import type { IncomingMessage, ServerResponse } from 'node:http'
import { AppError } from '../../src/models/core/app-error.ts'
import { type JsonRecord, recordOf } from '../../src/models/core/json.ts'
import { CONFIRMATIONS } from '../../src/models/publishing/confirmations.ts'
import type { StoredPublication } from '../../src/models/publishing/publication-record.ts'
import {
  belongsToWorkspace,
  WORKSPACE_HEADER,
  workspaceFromRequest,
} from '../../src/models/workspace/workspaces.ts'
import type { CoreStore } from '../core/document-store.ts'
import { etagMatches, writeCompressibleBody } from '../core/http-cache.ts'
import {
  compressStateResponse,
  createStateResponseCache,
  needsCompression,
  type StateResponse,
  stateResponseEtag,
  writeStateResponse,
} from '../core/state-response-cache.ts'
import { comparePosts, type FactSources, openPostFacts } from './post-facts.ts'
import { type PublicPublication, publicView } from './public-view.ts'
import { withShorts } from './publication-glue.ts'
import { activePublicationStatuses, purgeLineageBlocker } from './publication-mutations.ts'
import { tombstoneOf } from './publication-store.ts'
import { removePictures } from './sent-notes.ts'
import { hasActiveVideoWork, type VideoServices, type VideoWorkRecord } from './video-services.ts'

interface LibraryOptions extends FactSources {
  data: string
  store: CoreStore
  video: VideoServices
  now: () => string
  history: () => PublicPublication[]
  workspaceFor: (id: string) => unknown
}

const notFound = (code?: string) => new AppError('Veröffentlichung nicht gefunden.', { status: 404, code })

/** A film is drawn from hundreds of pictures. Named in the list, they would make it thirty times as long. */
const shownFilm = ({ videoProject: film }: PublicPublication) =>
  film && {
    videoProject: { ...film, files: undefined, plan: { ...recordOf(film.plan), overlay: undefined } },
  }

/** Where the pictures of a post lie, and what proves them, only the service reads: it is nearly half of each post. */
const WITHOUT_FILES = {
  imagePaths: undefined,
  instagramHashes: undefined,
  videoImagePaths: undefined,
  videoImageHashes: undefined,
  optimizedInstagramImages: undefined,
  optimizedTiktokImages: undefined,
}

/** The list of publications, which pages ask for every few seconds, and its trash. */
export function createPublicationLibrary({
  data,
  store,
  video,
  now,
  history,
  workspaceFor,
  ...sources
}: LibraryOptions) {
  const responses = createStateResponseCache({ limit: 4 })
  /** When the next planned publication is due; the list must be made anew then, although nothing was written. */
  let nextDue = Number.POSITIVE_INFINITY
  let firstComparison: Promise<void> | undefined

  function factsNow(): ReturnType<typeof openPostFacts> {
    const isLeft = ({ status, cancelled }: VideoWorkRecord) =>
      status === 'failed' || status === 'waiting-social' || cancelled === true
    const left = video.history().filter(isLeft)
    const leftShorts = new Set(left.map(({ publicationId }) => publicationId))
    return openPostFacts(store.cachedList<StoredPublication>('publication'), sources, leftShorts)
  }
  const stamp = (publicationRevision: number, videoRevision: string, facts = factsNow()) => {
    // A post's slideshow and its time in the plan change without it.
    const others = createHash('sha1')
      .update(JSON.stringify([...facts]))
      .digest('base64url')
    return `${store.revisions().bootId}:${publicationRevision}:${videoRevision}:${others}|`
  }

  function buildList(workspaceId: string): { text: string; publicationRevision: number } {
    const works = video.history()
    const all = history()
    const { publicationRevision } = store.revisions()
    const planned = all.filter(({ status }) => status === 'scheduled')
    nextDue = Math.min(
      ...planned.map(({ scheduledAt }) => Date.parse(scheduledAt ?? '') || Number.POSITIVE_INFINITY),
    )
    const facts = factsNow()
    const publications = withShorts(all, works)
      .filter((publication) => belongsToWorkspace(publication, workspaceId))
      .map((publication) => ({
        ...publication,
        ...facts.get(publication.id),
        ...shownFilm(publication),
        ...WITHOUT_FILES,
      }))
    return { text: JSON.stringify({ publications }), publicationRevision }
  }

  async function sendEntry(
    request: IncomingMessage,
    response: ServerResponse,
    entry: StateResponse,
  ): Promise<void> {
    if (needsCompression(request, entry)) await compressStateResponse(request, entry)
    writeStateResponse(request, response, entry, listHeaders)
  }

  async function sendList(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const workspaceId = workspaceFromRequest(request)
    workspaceFor(workspaceId)
    store.syncExternalWrites()
    const posts = store.cachedList<StoredPublication>('publication')
    // What fails there fails again below, where it is told.
    firstComparison ??= comparePosts(posts, sources).catch(() => {})
    await firstComparison
    const isDue = nextDue <= Date.parse(now())
    const before = video.revision()
    if (before !== null && !isDue) {
      const key = stamp(store.revisions().publicationRevision, before) + workspaceId
      const etag = stateResponseEtag(`publications|${key}`)
      if (etagMatches(request.headers['if-none-match'], etag)) {
        response.writeHead(304, { 'Content-Type': jsonType, ETag: etag, ...listHeaders }).end()
        return
      }
      const known = responses.get(key)
      if (known) return sendEntry(request, response, known)
    }
    const { text, publicationRevision } = buildList(workspaceId)
    const after = video.revision()
    if (before === null || after !== before) {
      const headers = { 'Content-Type': jsonType, 'Cache-Control': 'no-store' }
      return writeCompressibleBody(request, response, 200, headers, text)
    }
    const current = stamp(publicationRevision, after)
    const key = current + workspaceId
    responses.deleteWhere((stored) => !stored.startsWith(current))
    const etag = stateResponseEtag(`publications|${key}`)
    await sendEntry(request, response, responses.set(key, [Buffer.from(text)], etag))
  }

  function named(ids: readonly string[], workspaceId: string): StoredPublication[] {
    return ids.map((id) => {
      const publication = store.get<StoredPublication>('publication', id)
      if (!publication || !belongsToWorkspace(publication, workspaceId)) throw notFound()
      return publication
    })
  }

  /** Moves publications to the trash or back. */
  function trash(input: JsonRecord, workspaceId: string): { publications: PublicPublication[] } {
    const ids = readIds(input.ids)
    const publications = named(ids, workspaceId)
    const { trashed } = input
    if (typeof trashed !== 'boolean') {
      throw new AppError('Bitte Zurücklegen oder Wiederherstellen auswählen.')
    }
    const works = trashed ? video.history() : []
    const isActive = ({ id, status }: StoredPublication) =>
      activePublicationStatuses.includes(status) || hasActiveVideoWork(works, id)
    if (trashed && publications.some(isActive)) {
      throw new AppError(
        'Ein aktiver Veröffentlichungsversuch oder laufender YouTube-Auftrag kann nicht in den Papierkorb gelegt werden.',
        { status: 409, code: 'publication-active' },
      )
    }
    const trashedAt = trashed ? now() : null
    const stored = store.transaction(
      () =>
        publications.map((publication) =>
          store.put('publication', {
            ...publication,
            trashedAt,
            // Out of the plan, too: it would go out of the trash at its time.
            ...(trashed && { scheduledAt: null }),
            // Its automation would take it for one that it took back itself, and prepare another.
            ...(trashed && publication.status === 'ready' && { automationRunId: undefined }),
          }),
        ),
      { durable: true },
    )
    return { publications: stored.map(publicView) }
  }

  function assertRemovable(ids: readonly string[], workspaceId: string): StoredPublication[] {
    const publications = named(ids, workspaceId)
    if (publications.some(({ trashedAt }) => !trashedAt)) {
      throw new AppError('Nur Veröffentlichungen im Papierkorb können dauerhaft entfernt werden.', {
        status: 409,
        code: 'publication-not-trashed',
      })
    }
    if (publications.some(({ status }) => activePublicationStatuses.includes(status))) {
      throw new AppError('Ein aktiver Veröffentlichungsversuch kann nicht dauerhaft entfernt werden.', {
        status: 409,
        code: 'publication-active',
      })
    }
    return publications
  }

  function assertNotNeeded(ids: readonly string[], workspaceId: string): void {
    const publications = store.list('publication')
    if (!purgeLineageBlocker({ publications, ids, workspaceId })) return
    throw new AppError('Eine aktive oder fortsetzbare neuere Veröffentlichung benötigt diesen Ursprung.', {
      status: 409,
      code: 'publication-lineage-active',
    })
  }

  /** What was sent stays known, so that the same slides don't go out a second time. */
  function remove(ids: readonly string[], workspaceId: string): void {
    const publications = assertRemovable(ids, workspaceId)
    assertNotNeeded(ids, workspaceId)
    const createdAt = now()
    store.transaction(
      () => {
        for (const publication of publications) {
          const tombstone = tombstoneOf(publication, { workspaceId, createdAt })
          store.putRow('publication-purge-tombstone', tombstone)
          store.removeDoc('publication', publication.id)
        }
      },
      { durable: true },
    )
    store.noteWrite('publication-purge-tombstone', { workspaceId })
    for (const id of ids) store.rememberPurgedPublication(id)
  }

  async function purge(
    input: JsonRecord,
    workspaceId: string,
  ): Promise<{ removedPublicationIds: readonly string[] }> {
    if (input.confirm !== CONFIRMATIONS.purge) {
      throw new AppError('Die dauerhafte Löschbestätigung ist ungültig.')
    }
    const ids = readIds(input.ids)
    const films = filmsOf(assertRemovable(ids, workspaceId))
    const removedPublicationIds = await video.purge(ids, workspaceId, {
      validate() {
        assertRemovable(ids, workspaceId)
        assertNotNeeded(ids, workspaceId)
      },
      remove: () => remove(ids, workspaceId),
    })
    // The posts are gone, whatever holds on to a file of theirs.
    await Promise.allSettled(removedPublicationIds.map((id) => removePictures(data, id)))
    await video.removeFiles(films, filmsOf(store.list('publication')))
    return { removedPublicationIds }
  }

  return { sendList, trash, purge }
}

const filmsOf = (publications: readonly StoredPublication[]) =>
  publications.flatMap(({ videoProject }) => videoProject ?? [])

const jsonType = 'application/json; charset=utf-8'
const listHeaders = { 'Cache-Control': 'private, no-cache', Vary: WORKSPACE_HEADER }

function readIds(value: unknown): string[] {
  const ids = Array.isArray(value) ? value : []
  const isList =
    ids.length >= 1 &&
    ids.length <= 100 &&
    ids.every((id) => typeof id === 'string' && /^[\w-]{1,100}$/.test(id))
  if (!isList) throw new AppError('Bitte konkrete Veröffentlichungen auswählen.')
  return [...new Set(ids as string[])]
}
