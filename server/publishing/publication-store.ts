import { randomBytes } from 'node:crypto'
import { AppError } from '../../src/models/core/app-error.ts'
import { draftDigest } from '../../src/models/drafts/draft-digest.ts'
import type { Draft } from '../../src/models/drafts/draft-types.ts'
import { drawnContentHash } from '../../src/models/drafts/drawn-content.ts'
import type { SlideshowChannelId } from '../../src/models/publishing/channel-capabilities.ts'
import type { ListedPublication } from '../../src/models/publishing/listed-publication.ts'
import { composeCaption } from '../../src/models/publishing/publication-copy.ts'
import { newsUntil } from '../../src/models/publishing/publication-evidence.ts'
import type { StoredPublication } from '../../src/models/publishing/publication-record.ts'
import { hadOwnFilm, isSamePostedFilm } from '../../src/models/video/posted-film.ts'
import { belongsToWorkspace } from '../../src/models/workspace/workspaces.ts'
import type { DocumentStore } from '../core/document-store.ts'
import type { CopyState } from './copy/publish-copy.ts'
import { normalizePublishCopy, PUBLISH_COPY_FIELDS, type PublishCopy } from './copy/publish-copy-rules.ts'
import { hasVideo } from './publication-glue.ts'
import { versionSince } from './short-since.ts'
import type { VideoServices } from './video-services.ts'

/**
 * What stays of a publication that was removed for good: enough to know its posts again. Missing where the person
 * reported them deleted, and on tombstones of earlier versions.
 */
export interface PurgeTombstone {
  id: string
  workspaceId: string
  createdAt: string
  /** What it was made of, whatever became of its posts. */
  draftId?: string
  automationRunId?: string
  sent?: Delivery
  /** Of what was reported deleted. Numbers from before still name these posts. */
  deletionReport?: StoredPublication['deletionReport']
  channels?: StoredPublication['channels']
}

/** What tells whether slides went to an account before. */
export type Delivery = Pick<
  StoredPublication,
  | 'id'
  | 'createdAt'
  | 'draftId'
  | 'automationRunId'
  | 'status'
  | 'fingerprint'
  | 'imageHashes'
  | 'instagramHashes'
  | 'drawnHash'
  | 'accountTargets'
  | 'targets'
  | 'channels'
  | 'deletionReport'
  | 'recreateOf'
  | 'recreateChannel'
  | 'recreateSourceFingerprint'
  | 'recreateSourceReceiptId'
  | 'recreateSourceHashes'
>

export interface PublicationStore {
  find(id: unknown): StoredPublication | null
  /** The one with this id, unless it belongs to another brand. */
  findOwn(id: unknown, workspaceId: unknown): StoredPublication | null
  /** Shared with other readers: never change what is in it. */
  all(): readonly StoredPublication[]
  /** Everything that was ever sent, what has been removed since included. */
  deliveries(): readonly Delivery[]
  /** Whether its owner has removed it for good. */
  isRemoved(id: string): boolean
  save(publication: StoredPublication): StoredPublication
  draft(id: string): Draft | null
  /**
   * Whether these channels would still get what the person reviewed and sees in the slideshow. Its texts lie in the
   * publication and go out as they were confirmed.
   */
  isStillReviewed(publication: StoredPublication, channels: readonly SlideshowChannelId[]): boolean
  /** Why not, where it isn't. */
  slideshowOf(
    publication: StoredPublication,
    channels: readonly SlideshowChannelId[],
  ): ListedPublication['slideshow']
  /** Whether its slides have been edited since its review, also where it goes on with what was reviewed. */
  isEarlierVersion(publication: StoredPublication): boolean
  /** The same of the film in its video. */
  isEarlierFilm(publication: StoredPublication): boolean
  /** The texts of its posts as they are now. What is typed while one waits is kept beside the slideshow. */
  copyOf(draftId: string): PublishCopy | null
  /** Whether its owner has written other texts since its review, which it goes out without. */
  hasEarlierTexts(publication: StoredPublication): boolean
  /** Names how its slideshow looks now; null where that is gone. */
  presentHash(publication: StoredPublication): string | null
  now(): string
}

export function createPublicationStore(
  store: DocumentStore,
  now: () => string,
  postedFilm: VideoServices['postedFilm'],
): PublicationStore {
  const find = (id: unknown) => store.get<StoredPublication>('publication', String(id ?? ''))
  const all = () => store.cachedList<StoredPublication>('publication')
  const tombstones = () => store.cachedList<PurgeTombstone>('publication-purge-tombstone')
  const draft = (id: string) => store.get<Draft>('draft', String(id ?? ''))
  const draftsById = createIndex<Draft>()
  const copiesById = createIndex<CopyState>()
  const drawnHashOf = remembered<Draft>(drawnContentHash)
  const digestOf = remembered<Draft>(draftDigest)

  function slideshowOf(
    publication: StoredPublication,
    channels: readonly SlideshowChannelId[],
  ): ListedPublication['slideshow'] {
    const current = currentDraft(publication)
    const { resumedHash, resumedFilm } = publication
    const isChangedSince =
      Boolean(resumedHash) &&
      (resumedHash !== presentHash(publication) || !isPresentFilm(resumedFilm, current))
    if (isFixed(publication, channels) && !isChangedSince) return undefined
    if (!current || current.trashedAt) return 'away'
    const isSame =
      hasSameSlides(publication, current) && (!isWaiting(publication) || hasSameFilm(publication, current))
    return isSame ? undefined : 'edited'
  }

  /** After the clock was set back, what is sent must still count as later than all that a page knows. */
  function withNews(publication: StoredPublication): StoredPublication {
    if (newsTimes(publication) === newsTimes(find(publication.id))) return publication
    const latest = newsUntil(all())
    return Date.parse(now()) < latest ? { ...publication, newsAt: latest + 1 } : publication
  }

  const currentDraft = ({ draftId }: StoredPublication) =>
    draftsById(store.cachedList<Draft>('draft')).get(draftId)

  const copyStateOf = (draftId: string) =>
    copiesById(store.cachedList<CopyState>('publish-copy-state')).get(draftId)
  const copyOf = (draftId: string) =>
    copyStateOf(draftId)?.pending ?? normalizePublishCopy(draft(draftId)?.publishCopy)

  function presentHash(publication: StoredPublication): string | null {
    const current = currentDraft(publication)
    return current && !current.trashedAt ? drawnHashOf(current) : null
  }

  /** Posts of earlier versions know the whole record alone. */
  const hasSameSlides = ({ drawnHash, draftHash }: StoredPublication, current: Draft) =>
    drawnHash === drawnHashOf(current) || draftHash === digestOf(current)

  /** Once it is being sent, its film goes out as it was confirmed. */
  const isWaiting = ({ status }: StoredPublication) => status === 'ready' || status === 'scheduled'

  function hasSameFilm(publication: StoredPublication, current: Draft): boolean {
    const { filmName, videoProject } = publication
    if (!filmName || !hasVideo(publication)) return true
    // Planned on a phone, it goes without the film from the start.
    if (!videoProject && hadOwnFilm(filmName)) return true
    return isPresentFilm(filmName, current)
  }

  const isPresentFilm = (name: string | null | undefined, current: Draft | undefined) =>
    !name || !current || isSamePostedFilm(name, postedFilm(current) ?? name)

  return {
    find,
    findOwn(id, workspaceId) {
      const publication = find(id)
      if (publication && !belongsToWorkspace(publication, workspaceId)) {
        throw new AppError('Veröffentlichung gehört zu einer anderen Marke.')
      }
      return publication
    },
    all,
    deliveries: () => [...all(), ...tombstones().flatMap(({ sent }) => sent ?? [])],
    isRemoved: (id) => tombstones().some((removed) => removed.id === id),
    save: (publication) => store.put('publication', withNews(publication)),
    draft,
    isStillReviewed: (publication, channels) => slideshowOf(publication, channels) === undefined,
    slideshowOf,
    isEarlierVersion(publication) {
      const current = currentDraft(publication)
      return current !== undefined && !hasSameSlides(publication, current)
    },
    isEarlierFilm(publication) {
      const current = currentDraft(publication)
      return current !== undefined && !hasSameFilm(publication, current)
    },
    copyOf,
    hasEarlierTexts(publication) {
      const { draftId, captions, tiktokTitle, channels } = publication
      const typed = copyStateOf(draftId)?.typed
      const reviewedAt = Date.parse(versionSince(publication, all()))
      const written = PUBLISH_COPY_FIELDS.filter((field) => (typed?.[field]?.at ?? 0) > reviewedAt)
      const copy = written.length > 0 && copyOf(draftId)
      if (!copy) return false
      const isOther = (channel: 'tiktok' | 'instagram') =>
        (written.includes(channel) || written.includes('hashtags')) &&
        composeCaption(copy[channel], copy.hashtags) !== captions?.[channel]
      const hasOtherTitle = written.includes('title') && copy.title.trim() !== tiktokTitle
      const takesTitle = Boolean(channels.tiktok || publication.youtubeEnabled)
      return (
        (takesTitle && (hasOtherTitle || isOther('tiktok'))) ||
        (Boolean(channels.instagram) && isOther('instagram'))
      )
    },
    presentHash,
    now,
  }
}

/** Changes with every attempt, and with everything that is found out about one. */
const newsTimes = (post: StoredPublication | null): string =>
  JSON.stringify(
    post && [
      post.startedAt,
      ...Object.values(post.channels ?? {}).map(({ completedAt, foundAt }) => [completedAt, foundAt]),
    ],
  )

/** Goes on with the reviewed files and texts, whatever became of the draft. */
function isFixed(
  { recreateOf, republishOf, resumeImmutable, resumeChannels }: StoredPublication,
  channels: readonly SlideshowChannelId[],
): boolean {
  const isResumed = resumeImmutable === true && channels.every((channel) => resumeChannels?.includes(channel))
  return Boolean(recreateOf || republishOf || isResumed)
}

/** Lists ask for it again and again, and a shared document never changes. */
function remembered<T extends object>(hash: (document: T) => string): (document: T) => string {
  const known = new WeakMap<T, string>()
  return (document) => {
    const value = known.get(document) ?? hash(document)
    known.set(document, value)
    return value
  }
}

/** Finds documents of a shared list, which is another one after every change. */
function createIndex<T extends { id: string }>(): (list: readonly T[]) => ReadonlyMap<string, T> {
  let known: readonly T[] = []
  let index = new Map<string, T>()
  return (list) => {
    if (list !== known) index = new Map(list.map((document) => [document.id, document]))
    known = list
    return index
  }
}

/** Proves that a person reviewed this very publication. */
export function newReviewToken(): string {
  return randomBytes(24).toString('hex')
}

export const tombstoneOf = (
  publication: StoredPublication,
  removal: Pick<PurgeTombstone, 'workspaceId' | 'createdAt'>,
): PurgeTombstone => {
  const { id, draftId, automationRunId, deletionReport } = publication
  const sent = deliveryOf(publication)
  const posts = postsOf(publication)
  const isGone = deletionReport || Object.values(posts).some(({ deletedAt }) => deletedAt)
  const gone = isGone && { deletionReport, channels: posts }
  return { ...removal, id, draftId, automationRunId, sent, ...gone }
}

const postsOf = ({ channels }: StoredPublication): StoredPublication['channels'] =>
  Object.fromEntries(
    Object.entries(channels ?? {}).map(([channel, { status, url, confirmation, deletedAt }]) => [
      channel,
      { status, url, confirmation, ...(deletedAt && { deletedAt }) },
    ]),
  )

/** What is kept of its posts. After a deletion report nothing is left that could be posted twice. */
export function deliveryOf(publication: StoredPublication): Delivery | undefined {
  if (publication.deletionReport) return undefined
  const { id, createdAt, draftId, status, fingerprint, imageHashes, instagramHashes, drawnHash } = publication
  const { automationRunId, accountTargets, targets, recreateOf, recreateChannel } = publication
  const { recreateSourceFingerprint, recreateSourceReceiptId, recreateSourceHashes } = publication
  return {
    id,
    createdAt,
    draftId,
    automationRunId,
    status,
    fingerprint,
    imageHashes,
    instagramHashes,
    drawnHash,
    accountTargets,
    targets,
    channels: postsOf(publication),
    recreateOf,
    recreateChannel,
    recreateSourceFingerprint,
    recreateSourceReceiptId,
    recreateSourceHashes,
  }
}
