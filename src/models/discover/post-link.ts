import { textForm } from '../core/text.ts'
import { parseWebAddress } from '../core/web-address.ts'

/** A link to one post, as people paste it: alone or inside the text that a share button makes. */
export type PostLink =
  | {
      platform: 'tiktok'
      kind: 'post'
      handle: string
      id: string
      mediaType: 'photo' | 'video'
      url: string
      /** The address of its slides, for a video link, too. */
      canonicalUrl: string
    }
  /** Leads to a post only when it is followed. */
  | { platform: 'tiktok'; kind: 'short'; url: string }
  /** A post without its creator, as some short links end. */
  | { platform: 'tiktok'; kind: 'nameless'; id: string; mediaType: 'photo' | 'video'; url: string }
  | { platform: 'instagram'; kind: 'post'; shortcode: string; mediaType: 'carousel' | 'reel'; url: string }

const LONGEST_TEXT = 4000
/** Copied from a chat, a link may end with a character that nobody sees. */
const LINK =
  /https?:\/\/[^\s\p{Cf}<>"'“”‘’]+|(?:(?:www|vm|vt|m)\.)?(?:tiktok|instagram)\.com\/[^\s\p{Cf}<>"'“”‘’]+/iu

const tiktokHosts = ['tiktok.com', 'www.tiktok.com', 'm.tiktok.com']
const shortHosts = ['vm.tiktok.com', 'vt.tiktok.com']
/** Where the app's links have led since the end of 2025. Only the second one answers. */
const shareHosts = ['tt.site', 'www.tt.site']
const instagramHosts = ['instagram.com', 'www.instagram.com', 'm.instagram.com']

/** The first link of a text, or the empty text. */
export function extractUrl(input: unknown): string {
  const text = textForm(input).trim()
  if (text.length > LONGEST_TEXT) return ''
  const link = LINK.exec(text)?.[0].replace(/[),.;!?\]]+$/, '')
  if (!link) return ''
  return /^https?:\/\//i.test(link) ? link : `https://${link}`
}

export function looksLikeLink(input: unknown): boolean {
  return extractUrl(input) !== ''
}

export function parsePostLink(input: unknown): PostLink | null {
  const address = parseWebAddress(extractUrl(input))
  if (!address || !['http:', 'https:'].includes(address.protocol)) return null
  if (address.username || address.password || !['', '443'].includes(address.port)) return null
  const host = address.hostname.toLowerCase()
  const path = address.pathname.replace(/^\/%40/, '/@').replace(/\/+$/, '')
  if (tiktokHosts.includes(host)) return tiktokPost(path) ?? shortLink('www.tiktok.com', path)
  if (shareHosts.includes(host)) return shortLink('www.tt.site', path)
  if (shortHosts.includes(host)) return shortLink(host, path)
  return instagramHosts.includes(host) ? instagramPost(path) : null
}

function tiktokPost(path: string): PostLink | null {
  const [, handle, section, id] = /^\/@([\w.]{0,50})\/(photo|video)\/(\d{8,25})$/.exec(path) ?? []
  if (!id) return null
  const creator = `https://www.tiktok.com/@${handle}`
  const mediaType = section === 'photo' ? 'photo' : 'video'
  const url = `${creator}/${mediaType}/${id}`
  if (!handle) return { platform: 'tiktok', kind: 'nameless', id, mediaType, url }
  return {
    platform: 'tiktok',
    kind: 'post',
    handle,
    id,
    mediaType,
    url,
    canonicalUrl: `${creator}/photo/${id}`,
  }
}

function shortLink(host: string, path: string): PostLink | null {
  const form = shortHosts.includes(host) ? /^\/[\w-]{4,40}$/ : /^\/t\/[\w-]{4,40}$/
  return form.test(path) ? { platform: 'tiktok', kind: 'short', url: `https://${host}${path}/` } : null
}

function instagramPost(path: string): PostLink | null {
  const [, section, shortcode] = /^(?:\/[\w.]{1,30})?\/(p|reels?)\/([\w-]{5,40})$/.exec(path) ?? []
  if (!shortcode) return null
  const isCarousel = section === 'p'
  return {
    platform: 'instagram',
    kind: 'post',
    shortcode,
    mediaType: isCarousel ? 'carousel' : 'reel',
    url: `https://www.instagram.com/${isCarousel ? 'p' : 'reel'}/${shortcode}/`,
  }
}

/** The post that a short link leads to; null when it leads anywhere else. */
export function resolvedTikTokPost(location: unknown): PostLink | null {
  const link = parsePostLink(location)
  return link?.platform === 'tiktok' && link.kind === 'post' ? link : null
}
