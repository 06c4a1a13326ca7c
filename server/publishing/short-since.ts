import { recordOf } from '../../src/models/core/json.ts'
import { textForm } from '../../src/models/core/text.ts'
import { failedBeforeUpload, isBeforeUpload } from '../../src/models/publishing/publication-evidence.ts'
import type { StoredPublication } from '../../src/models/publishing/publication-record.ts'
import { channelIssue } from './channels/registry.ts'
import { sameSlides } from './prior-delivery.ts'
import type { VideoWorkRecord } from './video-services.ts'

const neverLeft: readonly unknown[] = ['skipped', 'rendered']

/** It is on YouTube, may be, or goes there by itself. */
function isServed(work: VideoWorkRecord): boolean {
  const { status, cancelled, failurePhase } = work
  if (status === 'failed') {
    return failurePhase === 'during-upload' || channelIssue('youtube', work)?.code === 'hidden-short'
  }
  return !neverLeft.includes(status) && cancelled !== true
}

/** It is on YouTube, or may be. */
export const mayHaveLeft = (work: VideoWorkRecord): boolean => isServed(work) && !isBeforeUpload(work)

/** Its owner has stopped it, and not taken that back since. */
export const isHeldBack = (
  { cancelledAt }: Pick<StoredPublication, 'cancelledAt'>,
  { youtubeStartApproval }: VideoWorkRecord,
): boolean => Boolean(cancelledAt) && recordOf(youtubeStartApproval).takesBack !== cancelledAt

const isUnsent = (work: VideoWorkRecord) =>
  isBeforeUpload(work) || (work.status === 'failed' && failedBeforeUpload(work))

/** Whether two posts bring the same Short: a corrected film makes another one of the same slides. */
export const isSameShort = (a: StoredPublication, b: StoredPublication): boolean =>
  sameSlides(a, b) && a.videoProject?.planHash === b.videoProject?.planHash

/** Since when a version of the slideshow exists: sending it again makes it no newer. */
export function versionSince(post: StoredPublication, posts: readonly StoredPublication[]): string {
  const sourceId = post.republishOf ?? post.recreateOf
  const source = sourceId && posts.find(({ id }) => id === sourceId)
  return source ? versionSince(source, posts) : post.createdAt
}

/** When a Short went out or, where it has yet to, was sent off. What failed is looked at again for days. */
function leftAt({ startedAt }: StoredPublication, work: VideoWorkRecord): string {
  const outAt = mayHaveLeft(work) && work.status !== 'failed' ? textForm(work.updatedAt) : ''
  return outAt || startedAt || textForm(recordOf(work.youtubeStartApproval).approvedAt)
}

/**
 * Whether a post has no Short to bring any more: since its owner asked for it, another post has taken the same one, or
 * that of a later version, to the same channel.
 */
export function hasShortSince(
  planned: StoredPublication,
  posts: readonly StoredPublication[],
  history: () => readonly VideoWorkRecord[],
  counts: (work: VideoWorkRecord) => boolean = isServed,
): boolean {
  const { id, draftId, youtubeEnabled, youtubeChannelId, createdAt } = planned
  const others = posts.filter(
    (post) =>
      post.id !== id &&
      post.draftId === draftId &&
      post.youtubeEnabled === true &&
      post.youtubeChannelId === youtubeChannelId &&
      !post.youtubeDeletionReport &&
      !post.deletionReport?.channels.includes('youtube'),
  )
  if (youtubeEnabled !== true || others.length === 0) return false
  const works = history()
  const workOf = (post: StoredPublication) => works.find(({ publicationId }) => publicationId === post.id)
  const own = workOf(planned)
  if (own && !isUnsent(own)) return false
  return others.some((post) => {
    const work = workOf(post)
    if (!work || !counts(work) || (isBeforeUpload(work) && isHeldBack(post, work))) return false
    const isLater = versionSince(post, posts) > versionSince(planned, posts)
    return leftAt(post, work) > createdAt && (isLater || isSameShort(post, planned))
  })
}
