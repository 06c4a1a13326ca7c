import { AppError } from '../../src/models/core/app-error.ts'
import { type JsonRecord, listOf, recordOf } from '../../src/models/core/json.ts'
import { textForm } from '../../src/models/core/text.ts'
import {
  CHANNEL_CAPABILITIES,
  type SlideshowChannelId,
} from '../../src/models/publishing/channel-capabilities.ts'
import { isPostTitle } from '../../src/models/publishing/post-text-rules.ts'
import {
  PUBLICATION_MAX_PNG_BYTES,
  PUBLICATION_MAX_SLIDES,
  PUBLICATION_MIN_SLIDES,
} from '../../src/models/publishing/publication-limits.ts'
import { isSlideshowChannel } from './channels/registry.ts'
import { cleanTitle } from './copy/copy-texts.ts'
import { type PublicationTexts, validateMetadata } from './copy/social-copy.ts'
import { sha256 } from './media-optimization.ts'

const UNTITLED = 'Meine neue Slideshow'

export interface ReviewedSlide {
  bytes: Buffer
  hash: string
}

/** What a person has reviewed, read from the request. */
export interface ReviewedRequest extends PublicationTexts {
  channels: SlideshowChannelId[]
  /** Slides of 1080 x 1920. */
  slides: ReviewedSlide[]
  /** The same slides in 4:5, where the request brought them along. */
  instagramSlides?: ReviewedSlide[]
}

export function readReviewedRequest(
  input: JsonRecord,
  { slideCount, youtubeOnly }: { slideCount: number; youtubeOnly: boolean },
): ReviewedRequest {
  if (!input.rightsConfirmed || !input.contentReviewed || !input.accountsConfirmed) {
    throw new AppError('Bitte Inhalte, Bildrechte und die ausgewählten Konten bestätigen.')
  }
  const channels = readChannels(input.channels, youtubeOnly)
  const needsTitle = channels.includes('tiktok') || input.youtubeEnabled === true
  // A Short takes TikTok's description, also where nothing goes to TikTok.
  const shortHasText = input.youtubeEnabled === true && textForm(recordOf(input.captions).tiktok).trim()
  const texts = validateMetadata({
    ...input,
    channels: youtubeOnly || shortHasText ? [...channels, 'tiktok'] : channels,
    ...(needsTitle ? {} : { tiktokTitle: unseenTitle(input) }),
  })
  const images = listOf(input.images)
  const max = Math.min(
    PUBLICATION_MAX_SLIDES,
    ...channels.map((channel) => CHANNEL_CAPABILITIES[channel].images.max),
  )
  if (images.length < PUBLICATION_MIN_SLIDES || images.length > max) {
    throw new AppError(`Für die ausgewählten Kanäle werden ${PUBLICATION_MIN_SLIDES}–${max} Slides benötigt.`)
  }
  if (images.length !== slideCount) {
    throw new AppError(`Die Freigabe braucht genau ${slideCount} Slides wie der gespeicherte Entwurf.`)
  }
  const slides = readSlides(images, {
    height: 1920,
    notPng: 'Nur gerenderte PNG-Slides innerhalb des Upload-Limits sind erlaubt.',
    wrongSize: 'Jede PNG-Slide muss 1080 × 1920 Pixel haben und höchstens 8 MB groß sein.',
    repeated: 'Doppelte Slides erkannt. Bitte jedes Motiv prüfen.',
  })
  const base = { ...texts, channels, slides }
  if (input.instagramImages === undefined || input.instagramImages === null) return base
  const instagramImages = listOf(input.instagramImages)
  const isComplete = instagramImages.length === images.length
  if (input.transport !== 'desktop' || !channels.includes('instagram') || !isComplete) {
    throw new AppError('Die Instagram-Freigabe benötigt dieselbe vollständige Slide-Anzahl.')
  }
  const instagramSlides = readSlides(instagramImages, {
    height: 1350,
    notPng: 'Ungültige Instagram-PNG-Slide.',
    wrongSize: 'Instagram-Slides müssen 1080 × 1350 Pixel haben.',
    repeated: 'Doppelte Instagram-Slides erkannt.',
  })
  return { ...base, instagramSlides }
}

/** Instagram shows no title, and nobody is asked for one. It serves if the post goes to TikTok later. */
function unseenTitle({ tiktokTitle, captions }: JsonRecord): string {
  const given = textForm(tiktokTitle).trim()
  const fromCaption = cleanTitle(recordOf(captions).instagram)
  return [given, fromCaption].find(isPostTitle) ?? UNTITLED
}

function readChannels(value: unknown, youtubeOnly: boolean): SlideshowChannelId[] {
  const channels = listOf(value)
  const isSelection =
    Array.isArray(value) &&
    channels.every(isSlideshowChannel) &&
    new Set(channels).size === channels.length &&
    (channels.length > 0 || youtubeOnly)
  if (!isSelection) throw new AppError('Wähle TikTok und/oder Instagram.')
  return channels as SlideshowChannelId[]
}

interface SlideRules {
  height: number
  notPng: string
  wrongSize: string
  repeated: string
}

const addressStart = 'data:image/png;base64,'
const longestAddress = addressStart.length + Math.ceil(PUBLICATION_MAX_PNG_BYTES / 3) * 4

/** Pages of earlier versions send their pictures as data addresses. */
function readAddress(address: unknown): Buffer | null {
  const isPng =
    typeof address === 'string' &&
    address.length <= longestAddress &&
    address.startsWith(addressStart) &&
    /^[A-Za-z0-9+/]+={0,2}$/.test(address.slice(addressStart.length))
  return isPng ? Buffer.from(address.slice(addressStart.length), 'base64') : null
}

function readSlides(pictures: readonly unknown[], rules: SlideRules): ReviewedSlide[] {
  const slides = pictures.map((picture) => {
    const bytes = Buffer.isBuffer(picture) ? picture : readAddress(picture)
    if (!bytes) throw new AppError(rules.notPng)
    if (!isSlidePng(bytes, rules.height)) throw new AppError(rules.wrongSize)
    return { bytes, hash: sha256(bytes) }
  })
  if (new Set(slides.map(({ hash }) => hash)).size !== slides.length) throw new AppError(rules.repeated)
  return slides
}

const pngSignature = Buffer.from([137, 80, 78, 71, 13, 10, 26, 10])

function isSlidePng(bytes: Buffer, height: number): boolean {
  return (
    bytes.length >= 100 &&
    bytes.length <= PUBLICATION_MAX_PNG_BYTES &&
    bytes.subarray(0, 8).equals(pngSignature) &&
    bytes.toString('latin1', 12, 16) === 'IHDR' &&
    bytes.readUInt32BE(16) === 1080 &&
    bytes.readUInt32BE(20) === height
  )
}
