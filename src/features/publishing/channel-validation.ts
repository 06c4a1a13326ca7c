import { distinctHashtags, hashtagsIn } from '../../models/core/hashtags.ts'
import { measureCaption } from '../../models/publishing/caption-length.ts'
import {
  type ChannelCapabilities,
  channelCapabilities,
} from '../../models/publishing/channel-capabilities.ts'
import type { InstagramMediaType } from '../../models/publishing/preview-targets.ts'

// Whether a post fits a channel's upper limits. Texts that are too short are the checklist's business.

export type TextValues = Readonly<Record<string, string | number>>

export interface ChannelIssueText {
  code:
    | 'unknown'
    | 'slides-min'
    | 'slides-max'
    | 'video-length'
    | 'caption-max'
    | 'caption-bytes'
    | 'hashtags-max'
    | 'title-max'
  label: string
  values: TextValues
}

export interface ChannelValidation {
  channel: string
  ok: boolean
  summary: { label: string; values: TextValues }
  issues: ChannelIssueText[]
  /** What the channel can't do at all, beside an issue about it. */
  note?: string
}

export interface ChannelPost {
  channel: string
  format?: string
  slideCount?: number
  caption?: string
  title?: string
  videoSeconds?: number
}

function slideBounds({ id, images, document }: ChannelCapabilities, format: string) {
  if (id === 'pinterest' && format === 'pin') return { min: 1, max: Number.POSITIVE_INFINITY }
  if (id === 'linkedin' && format === 'document')
    return { min: document?.min ?? 0, max: document?.maxPages ?? 0 }
  return { min: images?.carouselMin ?? images?.min ?? 0, max: images?.max ?? Number.POSITIVE_INFINITY }
}

function summaryOf(
  { id, images }: ChannelCapabilities,
  { format, isVideo, count }: { format: string; isVideo: boolean; count: number },
): ChannelValidation['summary'] {
  if (isVideo) return { label: format === 'reel' ? 'Reel · 9:16' : 'Short · 9:16', values: {} }
  const values = { count, aspect: images?.aspect ?? '' }
  if (id === 'pinterest') {
    return format === 'pin'
      ? { label: 'Ein Bild · Slide 1', values: {} }
      : { label: 'Karussell · {count} Bilder', values }
  }
  if (id === 'linkedin' && format === 'document') return { label: 'PDF-Dokument · {count} Seiten', values }
  if (id === 'linkedin' || id === 'bluesky') return { label: '{count} Bilder · {aspect}', values }
  return { label: '{count} Slides · {aspect}', values }
}

export function validateChannelPost({
  channel,
  format = '',
  slideCount = 0,
  caption = '',
  title = '',
  videoSeconds = 0,
}: ChannelPost): ChannelValidation {
  const capabilities = channelCapabilities(channel)
  if (!capabilities) {
    const unknown = { label: 'Unbekannter Kanal', values: {} }
    return { channel, ok: false, summary: unknown, issues: [{ code: 'unknown', ...unknown }] }
  }
  const platform = capabilities.label
  const isVideo = channel === 'youtube' || (channel === 'instagram' && format === 'reel')
  const count = Number(slideCount) || 0
  const issues: ChannelIssueText[] = []
  const report = (code: ChannelIssueText['code'], label: string, values: TextValues) =>
    issues.push({ code, label, values: { platform, ...values } })

  if (!isVideo && capabilities.images) {
    const { min, max } = slideBounds(capabilities, format)
    if (count < min) report('slides-min', '{platform}: {count} Slides, mindestens {min}', { count, min })
    if (count > max) report('slides-max', '{platform}: {count} Slides, max. {max}', { count, max })
  }
  const longest = capabilities.video?.maxSeconds
  if (isVideo && longest && videoSeconds > longest) {
    const seconds = Math.round(videoSeconds)
    report('video-length', '{platform}: Video {seconds} s, max. {max} s', { seconds, max: longest })
  }
  const text = caption.trim()
  const { max, maxBytes = Number.POSITIVE_INFINITY } = capabilities.caption
  const { length, bytes } = measureCaption(text, capabilities.caption)
  if (length > max) {
    report('caption-max', '{platform}: Beschreibung {count} Zeichen, max. {max}', { count: length, max })
  } else if (bytes > maxBytes) {
    report('caption-bytes', '{platform}: Beschreibung {count} Bytes, max. {max}', {
      count: bytes,
      max: maxBytes,
    })
  }
  const hashtags = distinctHashtags(hashtagsIn(text)).length
  const mostHashtags = capabilities.hashtags?.max ?? Number.POSITIVE_INFINITY
  if (hashtags > mostHashtags) {
    report('hashtags-max', '{platform}: {count} Hashtags, max. {max}', { count: hashtags, max: mostHashtags })
  }
  const titleLength = title.trim().length
  const longestTitle = capabilities.title?.max ?? Number.POSITIVE_INFINITY
  if (titleLength > longestTitle) {
    report('title-max', '{platform}: Titel {count} Zeichen, max. {max}', {
      count: titleLength,
      max: longestTitle,
    })
  }
  const note = issues.some(({ code }) => code === 'slides-max') ? capabilities.unsupported?.[0] : undefined
  return {
    channel,
    ok: issues.length === 0,
    summary: summaryOf(capabilities, { format, isVideo, count }),
    issues,
    ...(note && { note }),
  }
}

export interface PublishSelection {
  channels: readonly string[]
  youtubeEnabled: boolean
  instagramMediaType: InstagramMediaType
  slideCount: number
  /** As published, with their hashtags. */
  captions: { readonly tiktok: string; readonly instagram: string }
  title: string
  videoSeconds?: number
}

/** Every selected channel of the account windows, and the Short. */
export function validatePublishChannels({
  channels,
  youtubeEnabled,
  instagramMediaType,
  captions,
  title,
  ...post
}: PublishSelection): ChannelValidation[] {
  const posts: ChannelPost[] = []
  if (channels.includes('tiktok'))
    posts.push({ channel: 'tiktok', format: 'photo', caption: captions.tiktok, title })
  if (channels.includes('instagram'))
    posts.push({ channel: 'instagram', format: instagramMediaType, caption: captions.instagram })
  if (youtubeEnabled) posts.push({ channel: 'youtube', format: 'short', caption: captions.tiktok, title })
  return posts.map((one) => validateChannelPost({ ...post, ...one }))
}
