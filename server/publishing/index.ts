import type { JsonRecord } from '../../src/models/core/json.ts'
import type { OptimizedImage } from '../../src/models/publishing/publication-record.ts'
import type { ServiceCore } from '../core/service-core.ts'
import { createApiChannelRoutes, createApiChannelServices } from './channels/api-channel-routes.ts'
import { channelIssue } from './channels/registry.ts'
import { youtube } from './channels/youtube.ts'
import { MEDIA_OPTIMIZATION_VERSION, verifyOptimizedImage } from './media-optimization.ts'
import type { PlannedTimes } from './post-facts.ts'
import { enqueueVideoSafely, warmPublicationMusic, withShorts } from './publication-glue.ts'
import { createPublicationRoutes } from './publication-routes.ts'
import { createPublisher } from './publisher.ts'
import { recallSentPosts, withSentNotes } from './sent-notes.ts'
import { type MusicRequest, resolveMusic } from './video-request.ts'
import { type VideoServices, withoutVideo } from './video-services.ts'

interface PublishingOptions {
  core: ServiceCore
  workspaceFor: (id: string) => unknown
  /** The time of each post in the plan. */
  plannedTimes?: () => PlannedTimes
  /** Shorts, reels and their music. Without it, photos alone are published. */
  video?: VideoServices
}

/** Turns a reviewed draft into posts: every platform gets each of them once, or we say that we don't know. */
export function createPublishing({
  core,
  workspaceFor,
  plannedTimes = () => new Map(),
  video = withoutVideo,
}: PublishingOptions) {
  const { data, now } = core
  const store = withSentNotes(core.store, data)
  const apiChannels = createApiChannelServices({ store, dataRoot: data })
  const publisher = createPublisher({ data, store, now, video })
  /** Posts that an older copy of the library knew nothing of. */
  const missed = new Set<string>()
  return {
    publisher,
    availability: publisher.availability,
    /** As lists show them, each with the state of its Short. */
    history: () => withShorts(publisher.history(), video.history()),
    followMove: publisher.followMove,
    recallSentPosts: () => recallSentPosts(core.store, data, video, missed),
    /** Puts right what an earlier run of the service left in the middle of a send. */
    recover: () => publisher.recover(missed),
    recoverChannelPosts: apiChannels.posts.recover,
    // A demonstration keeps no secrets from one start to the next.
    findLostSignIns: () => (apiChannels.stub ? undefined : apiChannels.connections.findLost()),
    /** Whose posts are on their way to Bluesky, Pinterest or LinkedIn. */
    sendingBrands: apiChannels.posts.sendingBrands,
    /** Shows an upload image only while it is the approved one. */
    uploadImages: {
      optimizationVersion: MEDIA_OPTIMIZATION_VERSION,
      verify: (image: JsonRecord) => verifyOptimizedImage(image as unknown as OptimizedImage),
    },
    /** What Shorts need: the channel's one way to send, and the checks of their pictures and music. */
    shorts: {
      send: youtube.send,
      asksForSignIn: (short: object) => channelIssue('youtube', short)?.kind === 'reconnect',
      uploadImages: { optimizationVersion: MEDIA_OPTIMIZATION_VERSION, verify: verifyOptimizedImage },
      licensedMusic: (selection: MusicRequest) => resolveMusic(selection, video),
    },
    /** What the phone's publications need besides the publisher. */
    youtube: {
      enqueueSafely: ({ id }: { id: string }) => enqueueVideoSafely(store, video, id),
      resolveChannel: video.resolveChannel,
    },
    warmPublicationMusic: (input: JsonRecord) => warmPublicationMusic(video, input),
    routes: [
      createPublicationRoutes({ data, store, publisher, video, now, workspaceFor, plannedTimes }),
      createApiChannelRoutes({ services: apiChannels, workspaceFor }),
    ],
  }
}
