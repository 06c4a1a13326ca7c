import { clipText } from '../../src/models/core/clip-text.ts'
import { isRecord, type JsonRecord, listOf, recordOf, recordsOf } from '../../src/models/core/json.ts'
import { textForm } from '../../src/models/core/text.ts'
import { MAX_SLIDES } from '../../src/models/drafts/slide-mapping.ts'

/** One post, as an answer of the platform describes it. */
export interface ApiItem {
  id: string
  /** In small letters; empty when the answer names no author. */
  handle: string
  /** Of a slideshow, its title stands above it. */
  caption: string
  hashtags?: string[]
  /** Seconds since the epoch. */
  createTime: number | null
  views: number
  likes: number | null
  comments: number | null
  shares: number | null
  saves: number | null
  photo: boolean
  pinned: boolean
  slides?: string[]
  cover?: string
}

const MOST_HASHTAGS = 30

/** Reads a post of any of the platform's answers; null when it says nothing about views. */
export function itemFrom(value: unknown): ApiItem | null {
  if (!isRecord(value)) return null
  const nested = [value.item, value.aweme_info, recordOf(value.itemInfo).itemStruct].find(isRecord)
  const post = nested ?? value
  const id = textForm(post.id ?? post.aweme_id)
  const stats = { ...recordOf(post.stats ?? post.statistics), ...recordOf(post.statsV2) }
  const views = count(stats.playCount ?? stats.play_count)
  if (!/^\d{8,25}$/.test(id) || views === null) return null

  const photo = [post.imagePost, post.image_post_info].find(isRecord)
  const video = recordOf(post.video)
  const slides = recordsOf(photo?.images)
    .map(imageAddress)
    .filter((address) => address !== undefined)
    .slice(0, MAX_SLIDES)
  const cover = imageAddress(recordOf(photo?.cover)) ?? usable([video.cover]) ?? usable([video.originCover])
  const hashtags = recordsOf(post.textExtra)
    .map(({ hashtagName }) => textForm(hashtagName))
    .filter(Boolean)
    .slice(0, MOST_HASHTAGS)
  const previewImage = cover ?? slides[0]
  const title = textForm(photo?.title)
  const description = textForm(post.desc)
  // Many begin it with the title. "Sleepless" doesn't say "Sleep", though.
  const isRepeated = description.startsWith(title) && !/^[\p{L}\p{N}]/u.test(description.slice(title.length))
  const texts = isRepeated ? [description] : [title, description]
  return {
    id,
    handle: authorOf(post),
    caption: clipText(texts.filter(Boolean).join('\n'), 2000),
    createTime: timeOf(post.createTime ?? post.create_time),
    views,
    likes: count(stats.diggCount ?? stats.digg_count),
    comments: count(stats.commentCount ?? stats.comment_count),
    shares: count(stats.shareCount ?? stats.share_count),
    saves: count(stats.collectCount ?? stats.collect_count),
    photo: photo !== undefined,
    pinned: post.isPinnedItem === true || post.is_top === 1,
    ...(hashtags.length > 0 ? { hashtags } : {}),
    ...(slides.length > 0 ? { slides } : {}),
    ...(previewImage ? { cover: previewImage } : {}),
  }
}

/** All posts of one answer, in its order. */
export function itemsFrom(body: unknown): ApiItem[] {
  const { itemList, item_list, items, aweme_list, data } = recordOf(body)
  return [itemList, item_list, items, aweme_list, data]
    .flatMap(listOf)
    .map(itemFrom)
    .filter((item) => item !== null)
}

function authorOf({ author, authorInfo }: JsonRecord): string {
  const { uniqueId, unique_id } = recordOf(author)
  const handle = uniqueId || unique_id || recordOf(authorInfo).uniqueId || author
  return textForm(handle).replace(/^@/, '').toLowerCase()
}

/** What isn't said is unknown, never 0. */
function count(value: unknown): number | null {
  const number = typeof value === 'string' && value.trim() ? Number(value) : value
  return typeof number === 'number' && Number.isFinite(number) && number >= 0 ? Math.round(number) : null
}

/** Seconds, as far as a date can hold them. */
function timeOf(value: unknown): number | null {
  const seconds = count(value)
  return seconds !== null && seconds <= 8.64e12 ? seconds : null
}

function imageAddress(image: JsonRecord): string | undefined {
  const { urlList } = recordOf(image.imageURL)
  return usable(listOf(urlList ?? recordOf(image.display_image).url_list))
}

/** Not everything that the platform sends can be shown everywhere. */
function usable(addresses: readonly unknown[]): string | undefined {
  return addresses
    .map(textForm)
    .find((address) => address.startsWith('https://') && !/\.(?:heic|avif)(?:[?~]|$)/i.test(address))
}
