import { isRecord, type JsonRecord, listOf, recordOf, recordsOf } from '../../src/models/core/json.ts'
import { oneLine, textForm } from '../../src/models/core/text.ts'
import { parseWebAddress } from '../../src/models/core/web-address.ts'
import type { PostMetrics } from '../../src/models/results/result-types.ts'
import { ProviderError, providerError } from './provider-errors.ts'
import {
  countOf,
  httpsAddress,
  instagramCodeFromUrl,
  isoTime,
  type MetricObservation,
  metricsOf,
  withoutQuery,
} from './result-records.ts'

// Answers of the platforms, read as they are: a number that one leaves out stays unknown.

const YOUTUBE_SHORT_MAX_SECONDS = 180

/** One post as a platform lists it. */
export type ListedPost = Pick<
  MetricObservation,
  | 'platformId'
  | 'title'
  | 'publishedAt'
  | 'url'
  | 'thumbnailUrl'
  | 'metrics'
  | 'reach'
  | 'mediaId'
  | 'mediaType'
  | 'productType'
  | 'insights'
  | 'isShort'
  | 'durationSeconds'
>

export type MetricsById = Map<string, PostMetrics>

/** An answer without its list says nothing of the posts. Taken for an empty one, it would put them all away. */
function needList(hasList: boolean): void {
  if (!hasList) throw new ProviderError('The answer has no list')
}

const textOrNull = (value: unknown): string | null => textForm(value).trim() || null

// TikTok answers 200 with an error inside.
function tiktokVideos(answer: JsonRecord): JsonRecord[] {
  const { code, message } = recordOf(answer.error)
  if (code && code !== 'ok') throw new ProviderError(textForm(message) || 'TikTok error', { code })
  needList(isRecord(answer.data) && (Array.isArray(answer.data.videos) || code === 'ok'))
  return recordsOf(recordOf(answer.data).videos).filter(({ id }) => textForm(id))
}

const tiktokMetrics = (video: JsonRecord): PostMetrics =>
  metricsOf({
    views: video.view_count,
    likes: video.like_count,
    comments: video.comment_count,
    shares: video.share_count,
  })

export function parseTikTokVideos(answer: JsonRecord): MetricsById {
  return new Map(tiktokVideos(answer).map((video) => [textForm(video.id), tiktokMetrics(video)]))
}

export function parseTikTokList(answer: JsonRecord): ListedPost[] {
  return tiktokVideos(answer).map((video) => {
    const seconds =
      video.create_time === null || video.create_time === '' ? Number.NaN : Number(video.create_time)
    const isOnTiktok = parseWebAddress(video.share_url)?.origin === 'https://www.tiktok.com'
    return {
      platformId: textForm(video.id),
      title: textOrNull(video.title) ?? textOrNull(video.video_description),
      publishedAt: timeFromSeconds(seconds),
      url: isOnTiktok ? withoutQuery(textForm(video.share_url)) : null,
      thumbnailUrl: httpsAddress(video.cover_image_url),
      metrics: tiktokMetrics(video),
    }
  })
}

function timeFromSeconds(seconds: number): string | null {
  const time = new Date(seconds * 1000)
  return Number.isNaN(time.getTime()) ? null : time.toISOString()
}

function insightValues(answer: JsonRecord): Map<string, unknown> {
  if (answer.error) {
    const { message, code } = recordOf(answer.error)
    throw new ProviderError(textForm(message) || 'Instagram error', { code })
  }
  needList(Array.isArray(answer.data))
  return new Map(
    recordsOf(answer.data).map(({ name, values, total_value }) => [
      textForm(name),
      recordsOf(values)[0]?.value ?? recordOf(total_value).value,
    ]),
  )
}

export function parseInstagramInsights(answer: JsonRecord): PostMetrics & { reach: number | null } {
  const values = insightValues(answer)
  const named = { ...Object.fromEntries(values), saves: values.get('saved') }
  return { ...metricsOf(named), reach: countOf(values.get('reach')) }
}

export function instagramMedia(answer: JsonRecord): JsonRecord[] {
  if (answer.error) throw providerError(recordOf(answer.error))
  needList(Array.isArray(answer.data))
  return recordsOf(answer.data)
}

/** Instagram's posts have no title, so their caption's first line names them. */
export function captionTitle(caption: unknown): string | null {
  const firstLine = textForm(caption)
    .split('\n')
    .find((line) => line.trim())
  return oneLine(firstLine).slice(0, 150) || null
}

export function parseInstagramMediaList(answer: JsonRecord): ListedPost[] {
  return instagramMedia(answer).map((media) => {
    const permalink = withoutQuery(textForm(media.permalink))
    const mediaId = textForm(media.id)
    const isPicture = media.media_type !== 'VIDEO'
    const isOnInstagram = parseWebAddress(permalink)?.origin === 'https://www.instagram.com'
    return {
      platformId: instagramCodeFromUrl(permalink) ?? (mediaId && `media-${mediaId}`),
      mediaId: mediaId || null,
      title: captionTitle(media.caption),
      publishedAt: isoTime(media.timestamp),
      url: isOnInstagram ? permalink : null,
      mediaType: typeof media.media_type === 'string' ? media.media_type : null,
      productType: typeof media.media_product_type === 'string' ? media.media_product_type : null,
      thumbnailUrl: httpsAddress(media.thumbnail_url) ?? (isPicture ? httpsAddress(media.media_url) : null),
      metrics: metricsOf({ likes: media.like_count, comments: media.comments_count }),
      reach: null,
      insights: 'skipped',
    }
  })
}

/** YouTube leaves an empty list out, and still says what kind of answer it is. */
export function youtubeItems(answer: JsonRecord): JsonRecord[] {
  if (answer.error) throw providerError(recordOf(answer.error))
  needList(Array.isArray(answer.items) || /^youtube#/.test(textForm(answer.kind)))
  return recordsOf(answer.items)
}

const youtubeMetrics = (video: JsonRecord): PostMetrics => {
  const { viewCount, likeCount, commentCount } = recordOf(video.statistics)
  return metricsOf({ views: viewCount, likes: likeCount, comments: commentCount })
}

export function parseYoutubeStatistics(answer: JsonRecord): MetricsById {
  const items = youtubeItems(answer).filter(({ id }) => textForm(id))
  return new Map(items.map((video) => [textForm(video.id), youtubeMetrics(video)]))
}

/** Seconds of `PT1M5S`, or null for what is no length of a video. */
function parseIsoDuration(value: unknown): number | null {
  const text = textForm(value)
  const match = /^P(?:(\d+)D)?(?:T(?:(\d+)H)?(?:(\d+)M)?(?:(\d+(?:\.\d+)?)S)?)?$/.exec(text)
  if (!match || text === 'P' || text.endsWith('T')) return null
  const [days = 0, hours = 0, minutes = 0, seconds = 0] = match.slice(1).map((part) => Number(part ?? 0))
  return days * 86_400 + hours * 3600 + minutes * 60 + Math.round(seconds)
}

export function parseYoutubeVideos(answer: JsonRecord): ListedPost[] {
  // Their owner is also told of those that nobody can see, as their time has yet to come.
  const videos = youtubeItems(answer).filter(({ status }) => recordOf(status).privacyStatus !== 'private')
  return videos.map((video) => {
    const platformId = textForm(video.id)
    const { title, publishedAt, thumbnails } = recordOf(video.snippet)
    const pictures = recordOf(thumbnails)
    const durationSeconds = parseIsoDuration(recordOf(video.contentDetails).duration)
    const isShort =
      durationSeconds !== null && durationSeconds > 0 && durationSeconds <= YOUTUBE_SHORT_MAX_SECONDS
    const path = isShort ? '/shorts/' : '/watch?v='
    const thumbnail = ['medium', 'high', 'default', 'standard']
      .map((size) => httpsAddress(recordOf(pictures[size]).url))
      .find(Boolean)
    return {
      platformId,
      title: textOrNull(title),
      publishedAt: isoTime(publishedAt),
      url: `https://www.youtube.com${path}${encodeURIComponent(platformId)}`,
      durationSeconds,
      isShort,
      thumbnailUrl: thumbnail ?? null,
      metrics: youtubeMetrics(video),
    }
  })
}

/** The rows of a report by the video that they are about. */
export function parseYoutubeReport(answer: JsonRecord): Map<string, JsonRecord> {
  if (answer.error) throw providerError(recordOf(answer.error))
  const names = recordsOf(answer.columnHeaders).map(({ name }) => textForm(name))
  if (!names.includes('video')) return new Map()
  return new Map(
    listOf(answer.rows).map((row) => {
      const values = Object.fromEntries(listOf(row).map((value, index) => [names[index], value]))
      return [textForm(values.video), values]
    }),
  )
}
