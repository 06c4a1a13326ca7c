import { AppError } from '../../src/models/core/app-error.ts'
import type { SlideshowChannelId } from '../../src/models/publishing/channel-capabilities.ts'
import { publicationQueueMessage } from '../../src/models/publishing/publication-messages.ts'
import type { StoredPublication } from '../../src/models/publishing/publication-record.ts'
import { blocksPublicationQueue } from '../../src/models/publishing/publication-state.ts'
import { sameChannelAccount } from './account-binding.ts'
import type { PublicationStore } from './publication-store.ts'

/** The attempt about to start. */
export interface Attempt
  extends Pick<StoredPublication, 'draftId' | 'imageHashes' | 'targets' | 'accountTargets'>,
    Partial<Pick<StoredPublication, 'republishOf' | 'republishRequestId'>> {
  channels: readonly SlideshowChannelId[]
}

const settledStatuses: readonly string[] = ['published', 'uncertain', 'blocked', 'pending-review', 'reported']

/** One desktop program sends one publication at a time, whatever the brand. */
export interface PublicationQueue {
  /** True from a claim to its end. */
  busy: boolean
  blocker(attempt: Attempt): StoredPublication | undefined
  assertAvailable(attempt: Attempt): void
  runningBeside(id: string): boolean
}

export function createPublicationQueue(publications: PublicationStore): PublicationQueue {
  const blocks = (attempt: Attempt) => (publication: StoredPublication) => {
    const { republishOf, republishRequestId, channels } = attempt
    const isRepublish = Boolean(republishOf && republishRequestId)
    if (isRepublish && settledStatuses.includes(publication.status)) return false
    if (publication.status === 'publishing') return true
    // What is unclear on another account of one channel holds up neither that channel nor the others.
    return channels.some(
      (channel) =>
        sameChannelAccount(publication, attempt, channel) &&
        blocksPublicationQueue(publication, { ...attempt, channels: [channel] }),
    )
  }
  const queue: PublicationQueue = {
    busy: false,
    blocker: (attempt) => publications.all().find(blocks(attempt)),
    assertAvailable(attempt) {
      const blocker = queue.blocker(attempt)
      if (blocker) {
        const code = blocker.status === 'publishing' ? 'publisher-busy' : 'uncertain'
        throw new AppError(publicationQueueMessage(blocker), { code })
      }
      if (queue.busy) {
        throw new AppError(
          'Der Publisher beendet gerade einen Auftrag. Bitte den Status in einem Moment erneut prüfen.',
          { code: 'publisher-busy' },
        )
      }
    },
    runningBeside: (id) =>
      publications.all().some((publication) => publication.id !== id && publication.status === 'publishing'),
  }
  return queue
}
