import type { SlideshowChannelId } from '../../src/models/publishing/channel-capabilities.ts'
import type { OptimizedImage, StoredPublication } from '../../src/models/publishing/publication-record.ts'
import type { ChannelIssue, ChannelState } from '../../src/models/publishing/publication-types.ts'
import { channelIssue } from './channels/registry.ts'

interface PlatformPreview {
  mediaType?: 'reel' | 'carousel'
  width: number
  height: number
  images: string[]
}

/** What clients see of a publication. */
export type PublicPublication = Omit<
  StoredPublication,
  'desktopToken' | 'lastDesktopEvent' | 'manifest' | 'channels' | 'reviewToken'
> & {
  channels: Partial<Record<SlideshowChannelId, ChannelState & { issue?: ChannelIssue }>>
  /** Only while the publication can be claimed. */
  reviewToken?: string | null
  platformPreviews: Partial<Record<SlideshowChannelId, PlatformPreview>>
}

export function publicView(publication: StoredPublication): PublicPublication {
  const { desktopToken, lastDesktopEvent, manifest, reviewToken, ...shown } = publication
  return {
    ...shown,
    channels: withIssues(publication.channels),
    ...(publication.status === 'ready' ? { reviewToken } : {}),
    platformPreviews: platformPreviews(publication),
  }
}

const failedStates: readonly string[] = ['blocked', 'uncertain', 'failed']

function withIssues(channels: StoredPublication['channels'] | undefined): PublicPublication['channels'] {
  return Object.fromEntries(
    Object.entries(channels ?? {}).map(([channel, state]) => {
      const issue = failedStates.includes(state.status) ? channelIssue(channel, state) : null
      return [channel, issue ? { ...state, issue } : state]
    }),
  )
}

function platformPreviews(publication: StoredPublication): PublicPublication['platformPreviews'] {
  const { channels, instagramMediaType, instagramHashes } = publication
  const portrait = { width: 1080, height: 1920 }
  const previews: PublicPublication['platformPreviews'] = {}
  if (channels?.tiktok) previews.tiktok = { ...portrait, images: previewUrls(publication, 'tiktok') }
  if (!channels?.instagram) return previews
  if (instagramMediaType === 'reel') {
    previews.instagram = { mediaType: 'reel', ...portrait, images: previewUrls(publication, 'tiktok') }
  } else if (instagramHashes) {
    const images = previewUrls(publication, 'instagram')
    previews.instagram = { mediaType: 'carousel', width: 1080, height: 1350, images }
  }
  return previews
}

/** The upload images of a channel: one for each reviewed slide, or none at all. */
export function optimizedImages(
  publication: Pick<StoredPublication, 'optimizedInstagramImages' | 'optimizedTiktokImages' | 'imagePaths'>,
  channel: SlideshowChannelId,
): OptimizedImage[] | undefined {
  const { optimizedInstagramImages, optimizedTiktokImages, imagePaths } = publication
  const images = channel === 'instagram' ? optimizedInstagramImages : optimizedTiktokImages
  return Array.isArray(images) && images.length === imagePaths?.length ? images : undefined
}

function previewUrls(publication: StoredPublication, channel: SlideshowChannelId): string[] {
  const folder = `/publication-media/${publication.id}`
  const pictures = (publication.imagePaths ?? []).map((_path, index) =>
    channel === 'instagram' ? `${folder}/instagram/${index + 1}.png` : `${folder}/${index + 1}.png`,
  )
  const optimized = optimizedImages(publication, channel)
  if (!optimized) return channel === 'tiktok' ? (publication.images ?? []) : pictures
  return pictures.map((picture, index) =>
    optimized[index]?.optimized ? `${folder}/uploads/${channel}/slide-${index + 1}.jpg` : picture,
  )
}
