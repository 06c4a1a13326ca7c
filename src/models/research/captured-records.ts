/*
 * Turns loosely typed records of posts and accounts into fixed shapes, and throws an `AppError`
 * where an address, handle, slide count or slideshow share cannot be accepted. A post takes its id
 * and handle from its address, an account takes its id from its handle. Both read their counts
 * through `number`, where null means unknown, and both take source and time from the options.
 * Other unusable fields fall back to null, a default or an empty text instead of stopping the
 * import.
 */
import { AppError } from '../core/app-error.ts'
import { clipText } from '../core/clip-text.ts'
import { type JsonRecord, recordOf } from '../core/json.ts'
import { isCount, multiplyDecimal } from '../core/numbers.ts'
import { textForm } from '../core/text.ts'
import { parseWebAddress } from '../core/web-address.ts'
import { MAX_SLIDES } from '../drafts/slide-mapping.ts'

/** `chrome` is what the research worker captured, `manual` what a person imported. */
export type CaptureSource = 'manual' | 'chrome'

export type CapturedPost = JsonRecord & {
  /**
   * The digits from the address, kept as text because a JavaScript number would lose precision on
   * long ids.
   */
  id: string
  url: string
  handle: string
  type: 'photo' | 'video' | 'unknown'
  caption: string
  views: number | null
  likes: number | null
  comments: number | null
  shares: number | null
  saves: number | null
  postedAt: string | null
  slides: string[]
  format: string
  niche: string
  source: CaptureSource
  observedAt: string
  raw: JsonRecord
}

export type CreatorAccount = JsonRecord & {
  /**
   * The handle in lower case, so that different spellings of one handle meet in the same id;
   * `handle` keeps the spelling.
   */
  id: string
  handle: string
  displayName: string
  niche: string
  followers: number | null
  views: number | null
  postCount: number | null
  slideshowShare: number | null
  windowDays: number | null
  sourceUrl: string
  source: CaptureSource
  observedAt: string
  raw: JsonRecord
  notes: string
}

/**
 * Keys are in lower case because `number` lowers the text before looking one up, and stand with
 * and without the dot that its pattern leaves optional.
 */
const multipliers: Readonly<Record<string, number>> = {
  k: 1e3,
  tsd: 1e3,
  'tsd.': 1e3,
  m: 1e6,
  mio: 1e6,
  'mio.': 1e6,
  b: 1e9,
  mrd: 1e9,
  'mrd.': 1e9,
}

/** Reads a count as the platform and people write it: "1,2 Mio.", "12.345", "10K". */
export function number(value: unknown): number | null {
  if (typeof value === 'number') return isCount(value) ? value : null
  const text = textForm(value).toLowerCase().replace(/\s/g, '')
  const [, figure, suffix] = /^([\d.,]+)(k|m|b|mio\.?|tsd\.?|mrd\.?)?$/.exec(text) ?? []
  if (!figure) return null
  // Without a suffix, "12.345" is grouped and gives 12345. With one the separator is a decimal
  // sign, so "1,5m" gives 1.5 × 1,000,000. Only the first comma is replaced: "1.234,5" becomes
  // "1.234.5", which `Number` reads as NaN.
  const isGrouped = !suffix && /^\d{1,3}(?:[.,]\d{3})+$/.test(figure)
  const written = Number(isGrouped ? figure.replace(/[.,]/g, '') : figure.replace(',', '.'))
  const count = multiplyDecimal(written, multipliers[suffix ?? ''] ?? 1)
  return isCount(count) ? count : null
}

interface CaptureOptions {
  source?: CaptureSource
  now?: () => string
}

const currentTime = () => new Date().toISOString()

export function normalizePost(
  post: JsonRecord,
  { source = 'manual', now = currentTime }: CaptureOptions = {},
): CapturedPost {
  const address = parseWebAddress(textForm(post.url))
  // Comparing the whole origin rules out `http`, other ports and hosts that merely begin with the
  // platform's name.
  const isPlatform = ['https://tiktok.com', 'https://www.tiktok.com'].includes(address?.origin ?? '')
  const named = address && isPlatform && /^\/@([\w.]+)\/(photo|video)\/(\d+)/.exec(address.pathname)
  if (!named) throw new AppError('Der Beitrag braucht eine vollständige TikTok-Foto- oder Video-URL.')
  const [path, handle = '', kind, id = ''] = named
  // The pattern above has no end, so it also matches the start of a longer path. This comparison
  // allows one trailing slash and refuses `/extra`; a query is ignored, as it is not part of
  // `pathname`.
  if (address.pathname.replace(/\/$/, '') !== path) throw new AppError('Ungültiger Beitragspfad.')
  const slides = Array.isArray(post.slides) ? post.slides : []
  // Counts the entries as sent, before the filter below drops those that are not `https` texts. A
  // longer post is refused rather than cut.
  if (slides.length > MAX_SLIDES) {
    throw new AppError(
      `Ein Fotobeitrag mit mehr als ${MAX_SLIDES} Slides kann nicht vollständig übernommen werden.`,
    )
  }
  const raw = rawOf(post)
  // A `photo` address settles the type by itself. For a `video` address this evidence is too weak,
  // so the type becomes `unknown` even if one was given.
  const isGuessedPhoto = raw.typeEvidence === 'photo-url-or-photomode-thumbnail' && kind !== 'photo'
  const isGuessedCount = raw.coverage === 'loaded-card-only' && !raw.metricKind
  const given = post.type === 'photo' || post.type === 'video' ? post.type : 'unknown'
  // An unreadable date must become null here, since `toISOString` throws on an invalid date.
  const postedMs = Date.parse(textForm(post.postedAt))
  return {
    id,
    url: `${address.origin}${path}`,
    handle,
    type: kind === 'photo' ? 'photo' : isGuessedPhoto ? 'unknown' : given,
    caption: clipText(textForm(post.caption), 6000),
    views: isGuessedCount ? null : number(post.views),
    likes: number(post.likes),
    comments: number(post.comments),
    shares: number(post.shares),
    saves: number(post.saves),
    postedAt: Number.isNaN(postedMs) ? null : new Date(postedMs).toISOString(),
    slides: slides.filter((slide) => typeof slide === 'string' && slide.startsWith('https://')),
    format: clipText(textForm(post.format) || 'Unsortiert', 100),
    niche: clipText(textForm(post.niche), 200),
    source,
    observedAt: now(),
    raw: Array.isArray(post.hashtags)
      ? { ...raw, hashtags: post.hashtags.filter((tag) => typeof tag === 'string').slice(0, 30) }
      : raw,
  }
}

/** Kept as it was sent, but for what every list of posts counts with: a file may hold anything there. */
function rawOf(post: JsonRecord): JsonRecord {
  // `capturedSlides` is taken out first, so that a value that is no count disappears instead of
  // staying in `raw`.
  const { capturedSlides, ...raw } = recordOf(post.raw)
  const count = number(capturedSlides)
  return count === null ? raw : { ...raw, capturedSlides: count }
}

export function normalizeAccount(
  account: JsonRecord,
  { source = 'manual', now = currentTime }: CaptureOptions = {},
): CreatorAccount {
  const handle = textForm(account.handle).replace(/^@/, '').trim()
  if (!/^[a-z0-9_.]{1,50}$/i.test(handle)) throw new AppError('Ungültiger TikTok-Handle.')
  const slideshowShare = number(account.slideshowShare)
  // An unknown share passes as null; only a number above 100 is refused.
  if (slideshowShare !== null && slideshowShare > 100) {
    throw new AppError('Slideshow-Anteil muss zwischen 0 und 100 liegen.')
  }
  return {
    id: handle.toLowerCase(),
    handle,
    displayName: clipText(textForm(account.displayName) || handle, 100),
    niche: clipText(textForm(account.niche), 200),
    followers: number(account.followers),
    views: number(account.views),
    postCount: number(account.postCount),
    slideshowShare,
    windowDays: number(account.windowDays),
    sourceUrl: `https://www.tiktok.com/@${handle}`,
    source,
    observedAt: now(),
    raw: recordOf(account.raw),
    notes: clipText(textForm(account.notes), 3000),
  }
}
