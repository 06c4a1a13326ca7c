import { PLAN_LIMITS_URL, PROVIDER_KEY_URLS } from '../../src/models/ai/provider-key-pages.ts'
import { parseWebAddress, type WebAddress } from '../../src/models/core/web-address.ts'
import { isPinterestUrl } from '../../src/models/pinterest/pinterest-address.ts'
import { PRODUCT_LINKS } from '../../src/models/product/product-info.ts'
import { CHANNEL_CAPABILITIES } from '../../src/models/publishing/channel-capabilities.ts'
import { CHANNEL_PAGES, isOwnPostsPage } from '../../src/models/publishing/channel-pages.ts'

// Which address may open where. What no rule names opens nowhere.

export const TIKTOK_ORIGIN = 'https://www.tiktok.com'
export const INSTAGRAM_ORIGIN = 'https://www.instagram.com'
const YOUTUBE_ORIGIN = 'https://www.youtube.com'
const YOUTUBE_SHORT_ORIGIN = 'https://youtu.be'
/** Where people sign in to use their ChatGPT plan. */
const CHATGPT_ORIGINS = ['https://auth.openai.com', 'https://chatgpt.com']

/** The address, when it is a plain one without login data or port. */
export function parsePublicAddress(address: unknown): WebAddress | null {
  const url = parseWebAddress(address)
  return url?.protocol === 'https:' && !url.username && !url.password && !url.port ? url : null
}

/** What a view shows before its first page, and when its page has been given up. */
export function isBlank(address: string): boolean {
  return address === '' || address === 'about:blank'
}

/** Pages that the browser views may show. */
export function isAllowedBrowserUrl(address: unknown): boolean {
  const url = parsePublicAddress(address)
  return url !== null && ([TIKTOK_ORIGIN, INSTAGRAM_ORIGIN].includes(url.origin) || isPinterestUrl(address))
}

/** Pages that the research worker may read. */
export function isAllowedResearchUrl(address: unknown): boolean {
  const url = parsePublicAddress(address)
  if (url?.origin !== TIKTOK_ORIGIN) return false
  return /^\/search(?:\/|$)|^\/@[A-Za-z0-9_.]+(?:\/(?:photo|video)\/\d+)?\/?$/.test(url.pathname)
}

const postPaths: Readonly<Record<string, RegExp>> = {
  [YOUTUBE_ORIGIN]: /^\/shorts\/[\w-]{6,20}$/,
  [YOUTUBE_SHORT_ORIGIN]: /^\/[\w-]{6,20}$/,
  [TIKTOK_ORIGIN]: /^\/@[\w.-]{1,40}\/(?:video|photo)\/\d{6,25}$/,
  [INSTAGRAM_ORIGIN]: /^\/(?:p|reel)\/[\w-]{5,40}\/?$/,
  [CHANNEL_CAPABILITIES.bluesky.postUrl.origin]: /^\/profile\/did:[\w.:%-]{1,200}\/post\/[a-z2-7]{13}$/,
  // With Trial access, only their owner sees them, who is signed in to their own browser.
  [CHANNEL_CAPABILITIES.pinterest.postUrl.origin]: /^\/pin\/\d{1,30}\/$/,
  [CHANNEL_CAPABILITIES.linkedin.postUrl.origin]: /^\/feed\/update\/urn:li:(?:share|ugcPost):\d{1,30}\/$/,
}

/** What somebody uploaded there themselves stands in the results, too. */
const longVideo = /^https:\/\/www\.youtube\.com\/watch\?v=[\w-]{6,20}$/

export function isPublishedPostUrl(address: unknown): boolean {
  const url = parseWebAddress(address)
  if (!url) return false
  return longVideo.test(url.href) || (postPaths[url.origin]?.test(url.pathname) ?? false)
}

/** A picture of a post as it was approved, which the service keeps. */
export function isApprovedPicture(address: string, localOrigin: string): boolean {
  const url = URL.parse(address)
  return (
    url?.origin === localOrigin && /^\/publication-media\/[\w-]+\/[\w/-]+\.(?:png|jpg)$/.test(url.pathname)
  )
}

/** What the interface itself links to. */
const knownPages = [
  ...Object.values(PROVIDER_KEY_URLS),
  ...Object.values(PRODUCT_LINKS),
  PLAN_LIMITS_URL,
  ...Object.values(CHANNEL_PAGES).map(({ portal }) => portal),
].map((address) => parseWebAddress(address)?.href)

const channelSignIns: readonly string[] = [CHANNEL_PAGES.pinterest.signIn, CHANNEL_PAGES.linkedin.signIn]

/** Where people let Radarez post, or read their numbers. */
function isConsentPage({ origin, pathname }: WebAddress): boolean {
  if (channelSignIns.includes(origin + pathname)) return true
  if (origin === TIKTOK_ORIGIN) return pathname === '/v2/auth/authorize/'
  return origin === INSTAGRAM_ORIGIN && pathname === '/oauth/authorize'
}

/** Pages of the product, and those where people get a key or sign in for it. They open in the default browser. */
export function isProductLink(address: unknown, releasePages: readonly (string | undefined)[]): boolean {
  const url = parseWebAddress(address)
  if (!url) return false
  if (releasePages.includes(url.href) || knownPages.includes(url.href) || isOwnPostsPage(url.href))
    return true
  return CHATGPT_ORIGINS.includes(url.origin) || isConsentPage(url)
}
