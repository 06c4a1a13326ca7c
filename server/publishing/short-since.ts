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

/** Whether another post of its slideshow took the Short that a post has yet to bring to the same channel since. */
export function hasShortSince(
  planned: StoredPublication,
  posts: readonly StoredPublication[],
  history: () => readonly VideoWorkRecord[],
  counts: (work: VideoWorkRecord) => boolean = isServed,
): boolean {
  const { id, draftId, youtubeEnabled, youtubeChannelId, createdAt, republishOf } = planned
  // Sent again by name, an earlier version doesn't bring what this one corrects.
  const isEarlier = (post: StoredPublication) =>
    republishOf === undefined &&
    posts.some((source) => source.id === post.republishOf && source.createdAt < createdAt) &&
    !sameSlides(post, planned)
  const others = posts.filter(
    (post) =>
      post.id !== id &&
      post.draftId === draftId &&
      post.youtubeEnabled === true &&
      post.youtubeChannelId === youtubeChannelId &&
      !post.youtubeDeletionReport &&
      !post.deletionReport?.channels.includes('youtube') &&
      !isEarlier(post),
  )
  if (youtubeEnabled !== true || others.length === 0) return false
  const works = history()
  const workOf = (post: StoredPublication) => works.find(({ publicationId }) => publicationId === post.id)
  const own = workOf(planned)
  if (own && !isUnsent(own)) return false
  return others.some((post) => {
    const work = workOf(post)
    if (!work || !counts(work) || (isBeforeUpload(work) && isHeldBack(post, work))) return false
    const startedAt = post.startedAt || textForm(recordOf(work.youtubeStartApproval).approvedAt)
    // Going on with its other channels starts a post anew, but not the Short that was out by then.
    const outAt = mayHaveLeft(work) ? textForm(work.updatedAt) : ''
    if (work.status === 'published' && outAt && outAt <= createdAt) return false
    // A repetition shows nothing newer than what was on its way when it was asked for.
    return startedAt > createdAt || (republishOf !== undefined && outAt > createdAt)
  })
}
