import { foldText } from '../core/text.ts'
import { isSeenTo, isServed } from './post-steps.ts'
import { channelsWithShort } from './publication-evidence.ts'
import {
  type HistoryGroup,
  type HistoryState,
  publicationHistoryState,
  readTime,
} from './publication-history.ts'
import type { PublicationRecord } from './publication-types.ts'

// The attempts of one draft stand together in the history.

export interface PublicationGroup<Item extends PublicationRecord = PublicationRecord> {
  key: string
  draftId: string | null
  workspaceId: string
  /** Newest first. */
  occurrences: Item[]
  /** The newest one, unless another took its place: two windows may have prepared the same slides, or a planned post
   * brought the Short that had stopped. */
  latest: Item
  latestState: HistoryState
  reviewOccurrences: Item[]
}

const createdAt = ({ createdAt: own, youtube }: PublicationRecord) => readTime(own || youtube?.createdAt)
/** The time that the history shows: of a planned post, that at which it went out. */
const sentAt = (post: PublicationRecord) => readTime(post.startedAt) || createdAt(post)

const isServedInFull = (post: PublicationRecord): boolean => {
  const channels = channelsWithShort(post)
  return channels.length > 0 && channels.every(([channel]) => isServed({ ...post }, channel))
}

export function groupPublicationOccurrences<Item extends PublicationRecord>(
  publications: readonly Item[] = [],
): PublicationGroup<Item>[] {
  const groups = new Map<string, { draftId: string; workspaceId: string; occurrences: Item[] }>()
  for (const publication of publications) {
    const draftId = String(publication.draftId ?? '').trim()
    const workspaceId = publication.workspaceId || publication.workspace?.id || 'main'
    const key = draftId
      ? `draft:${workspaceId}:${draftId}`
      : `occurrence:${publication.id || `${workspaceId}:${groups.size}`}`
    const group = groups.get(key)
    if (group) group.occurrences.push(publication)
    else groups.set(key, { draftId, workspaceId, occurrences: [publication] })
  }
  return [...groups]
    .map(([key, { draftId, workspaceId, occurrences }]) => {
      occurrences.sort((a, b) => createdAt(b) - createdAt(a))
      const isInPlace = (item: Item) =>
        !isServedInFull(item) && !occurrences.some(({ id }) => id !== undefined && id === item.replacedBy)
      const latest = occurrences.find(isInPlace) ?? occurrences[0]!
      return {
        key,
        draftId: draftId || null,
        workspaceId,
        occurrences,
        latest,
        latestState: publicationHistoryState(latest),
        reviewOccurrences: occurrences.filter(
          (item) => publicationHistoryState(item).group === 'review' && !isSeenTo(item, occurrences),
        ),
      }
    })
    .sort((a, b) => sentAt(b.latest) - sentAt(a.latest))
}

/** An older attempt that needs review counts, too; every other filter looks at the latest one alone. */
export function publicationGroupMatchesFilter(
  group: PublicationGroup,
  filter: HistoryGroup | 'all',
): boolean {
  if (filter === 'all') return true
  return filter === 'review' ? group.reviewOccurrences.length > 0 : group.latestState.group === filter
}

export function publicationGroupMatchesQuery<Item extends PublicationRecord>(
  group: PublicationGroup<Item>,
  query: unknown,
  titleOf: (publication: Item) => string = () => '',
): boolean {
  const needle = foldText(String(query ?? '').trim())
  return needle === '' || group.occurrences.some((item) => foldText(titleOf(item)).includes(needle))
}

export function publicationGroupTimestamp(group: PublicationGroup): number {
  return sentAt(group.latest)
}

export interface PublicationMedia {
  images: string[]
  hashes: string[]
  slideCount: number
}

function mediaOf({ images, imageHashes }: PublicationRecord): PublicationMedia {
  const media = { images: (images ?? []).filter(Boolean), hashes: (imageHashes ?? []).filter(Boolean) }
  return { ...media, slideCount: media.images.length || media.hashes.length }
}

/** The slides that stand for a group: those of its latest attempt, else of an older one with the same content. */
export function publicationDisplayMedia({ latest, occurrences }: PublicationGroup): PublicationMedia {
  const own = mediaOf(latest)
  const fingerprint = latest.fingerprint?.trim()
  if (own.slideCount > 0 || !fingerprint) return own
  const older = occurrences
    .filter((item) => item !== latest && item.fingerprint?.trim() === fingerprint)
    .map(mediaOf)
    .find(({ slideCount }) => slideCount > 0)
  return older ?? own
}
