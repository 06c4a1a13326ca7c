import { AppError } from '../../../src/models/core/app-error.ts'
import { distinctHashtags, HASHTAG_LETTER, hashtagsIn } from '../../../src/models/core/hashtags.ts'
import { recordOf } from '../../../src/models/core/json.ts'
import { textForm } from '../../../src/models/core/text.ts'
import {
  SLIDESHOW_CHANNELS,
  type SlideshowChannelId,
} from '../../../src/models/publishing/channel-capabilities.ts'
import {
  CAPTION_LIMITS,
  CAPTION_MIN_LENGTH,
  HASHTAG_LIMIT,
  TITLE_MAX_LENGTH,
  TITLE_MIN_LENGTH,
} from '../../../src/models/publishing/publication-copy.ts'

/** Tags and phrases that beg for reach. */
const engagementBait = [
  new RegExp(`#(?:fyp|trending|explorepage|reelsviral)(?!${HASHTAG_LETTER})`, 'iu'),
  /download now|comment amen/i,
  /share.*blessing/i,
  /(?<![\p{L}\p{N}_])kommentier\p{L}*\s+[„"']?amen/iu,
  /teile.*(?:segen|wunder)/i,
  /garantiert.*(?:viral|reichweite)/i,
]

export function hasEngagementBait(text: string): boolean {
  return engagementBait.some((pattern) => pattern.test(text))
}

export const isPostTitle = (title: string): boolean =>
  title.length >= TITLE_MIN_LENGTH &&
  title.length <= TITLE_MAX_LENGTH &&
  !/#|\bviral\b|20\d\d|[\r\n]/i.test(title) &&
  !hasEngagementBait(title)

export interface PublicationTexts {
  captions: Partial<Record<SlideshowChannelId, string>>
  tiktokTitle: string
}

/** Checks what a person wants to publish. Without a list of channels, both captions count. */
export function validateMetadata(input: {
  captions?: unknown
  tiktokTitle?: unknown
  channels?: unknown
}): PublicationTexts {
  const { channels } = input
  const captions: PublicationTexts['captions'] = {}
  for (const channel of SLIDESHOW_CHANNELS) {
    if (Array.isArray(channels) && !channels.includes(channel)) continue
    captions[channel] = readCaption(recordOf(input.captions)[channel], channel)
  }
  const tiktokTitle = textForm(input.tiktokTitle).trim()
  if (!isPostTitle(tiktokTitle)) {
    throw new AppError('TikTok-Titel: 15–70 Zeichen, ohne Hashtags, Datum oder Viralitätsversprechen.')
  }
  return { captions, tiktokTitle }
}

function readCaption(value: unknown, channel: SlideshowChannelId): string {
  const caption = textForm(value).trim()
  const limit = CAPTION_LIMITS[channel]
  if (caption.length < CAPTION_MIN_LENGTH || caption.length > limit) {
    throw new AppError(`${channel}: Beschreibung muss ${CAPTION_MIN_LENGTH}–${limit} Zeichen enthalten.`)
  }
  const hashtags = hashtagsIn(caption)
  if (hashtags.length > HASHTAG_LIMIT) {
    throw new AppError(
      `${channel}: Höchstens ${HASHTAG_LIMIT} Hashtags verwenden. Die Plattform kann eine niedrigere Grenze vorgeben.`,
    )
  }
  if (distinctHashtags(hashtags).length !== hashtags.length) {
    throw new AppError(
      `${channel}: Doppelte Hashtags entfernen. Eine bestimmte Anzahl ist nicht erforderlich.`,
    )
  }
  if (hasEngagementBait(caption)) {
    throw new AppError('Keine Reichweitenversprechen oder Engagement-Bait in Beschreibungen.')
  }
  return caption
}
