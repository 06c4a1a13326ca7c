import { oneLine } from '../core/text.ts'
import { parseWebAddress, type WebAddress } from '../core/web-address.ts'

/** A link that someone pasted, as far as it can be used. */
export interface SocialLink {
  platform: 'tiktok' | 'instagram' | 'web'
  url: string
  kind: 'photo' | 'video' | 'profile' | 'other' | 'short' | 'post' | 'reel'
  postId: string | null
  handle: string | null
  supported: boolean
  /** A key of `LINK_PROBLEMS`; null for a supported link. */
  reason: LinkProblem | null
}

export const LINK_PROBLEMS = {
  instagram: 'Instagram-Links kann Radarez noch nicht öffnen. Nimm einen TikTok-Foto-Link.',
  'short-link': 'Kurzlinks gehen noch nicht. Öffne ihn einmal und kopiere die volle Adresse.',
  video: 'Das ist ein Video. Radarez analysiert Foto-Slideshows (…/photo/…).',
  'not-a-post': 'Füge den Link zu einem einzelnen Beitrag ein.',
  'unsupported-site': 'Nur TikTok-Links zu Foto-Slideshows.',
} as const
export type LinkProblem = keyof typeof LINK_PROBLEMS

export type StartIntentKind = 'empty' | 'link' | 'niche' | 'idea'
export type StartIntent =
  { kind: 'empty' | 'niche' | 'idea'; text: string } | { kind: 'link'; text: string; link: SocialLink }

export const INTENT_HINTS: Readonly<Record<StartIntentKind, string>> = {
  empty: '',
  link: '→ Analyse',
  niche: '→ Entdecken',
  idea: '→ Erstellen',
}
export const INTENT_ACTIONS: Readonly<Record<StartIntentKind, string>> = {
  empty: 'Los',
  link: 'Analysieren',
  niche: 'Suchen',
  idea: 'Erstellen',
}

const TIKTOK = 'tiktok.com'
const TIKTOK_SHORT = new Set(['vm.tiktok.com', 'vt.tiktok.com'])
const INSTAGRAM = new Set(['instagram.com', 'instagr.am'])
const SOCIAL_ADDRESS =
  /(?:https?:\/\/)?(?:[\w-]+\.)*(?:tiktok\.com|\btt\.site|instagram\.com|instagr\.am)\/\S*/i

/** The first TikTok or Instagram link in a text. */
export function parseSocialLink(text: unknown): SocialLink | null {
  const found = SOCIAL_ADDRESS.exec(String(text ?? ''))?.[0].replace(/[),.;!?»“”"']+$/, '')
  if (!found) return null
  const address = parseWebAddress(/^https?:\/\//i.test(found) ? found : `https://${found}`)
  if (!address) return null
  const host = address.hostname.toLowerCase().replace(/^(www|m)\./, '')
  if (INSTAGRAM.has(host)) return instagramLink(address)
  if (TIKTOK_SHORT.has(host) || address.pathname.startsWith('/t/')) {
    return unusable('tiktok', { url: plainAddress(address), kind: 'short', reason: 'short-link' })
  }
  return host === TIKTOK || host.endsWith(`.${TIKTOK}`) ? tiktokLink(address) : null
}

function instagramLink(address: WebAddress): SocialLink {
  const [, section, code] = /^\/(p|reels?|tv)\/([\w-]+)/.exec(address.pathname) ?? []
  return unusable('instagram', {
    url: `https://www.instagram.com${address.pathname.replace(/\/$/, '')}`,
    kind: section === undefined ? 'profile' : section === 'p' ? 'post' : 'reel',
    postId: code ?? null,
    reason: 'instagram',
  })
}

function tiktokLink(address: WebAddress): SocialLink {
  const [, handle, kind, postId] =
    /^\/(?:@|%40)([\w.]+)\/(photo|video)\/(\d{8,30})/.exec(address.pathname) ?? []
  if (!handle || !postId) {
    const isProfile = /^\/@[\w.]+\/?$/.test(address.pathname)
    return unusable('tiktok', {
      url: plainAddress(address),
      kind: isProfile ? 'profile' : 'other',
      reason: 'not-a-post',
    })
  }
  const supported = kind === 'photo'
  return {
    platform: 'tiktok',
    url: `https://www.tiktok.com/@${handle}/${kind}/${postId}`,
    kind: supported ? 'photo' : 'video',
    postId,
    handle,
    supported,
    reason: supported ? null : 'video',
  }
}

function unusable(
  platform: SocialLink['platform'],
  link: Pick<SocialLink, 'url' | 'kind' | 'reason'> & { postId?: string | null },
): SocialLink {
  return { platform, postId: null, handle: null, supported: false, ...link }
}

function plainAddress({ origin, pathname }: WebAddress): string {
  return `${origin}${pathname}`
}

const NICHE_MAX_WORDS = 4
const NICHE_MAX_CHARS = 48
const SENTENCE_MARKS = /[.!?:;„“”"]/
/** Words that turn even a short phrase into an idea for a post. */
const IDEA_WORDS = new Set(
  [
    'pov why how what when warum wie was wann wieso weshalb',
    'i my me ich mein meine mir mich you your du dein deine dir dich',
    'vs versus oder statt instead',
  ].flatMap((words) => words.split(' ')),
)

/** What the text of the start field asks for: analyse a link, search a niche or make an idea. */
export function detectStartIntent(input: unknown): StartIntent {
  const text = oneLine(input)
  if (!text) return { kind: 'empty', text }
  const link = parseSocialLink(text)
  if (link) return { kind: 'link', text, link }
  if (/^(https?:\/\/|www\.)\S*$/i.test(text)) {
    const other = unusable('web', { url: text, kind: 'other', reason: 'unsupported-site' })
    return { kind: 'link', text, link: other }
  }
  return { kind: isNiche(text) ? 'niche' : 'idea', text }
}

function isNiche(text: string): boolean {
  const words = text.split(' ')
  if (words.length > NICHE_MAX_WORDS || text.length > NICHE_MAX_CHARS || SENTENCE_MARKS.test(text))
    return false
  if (/\d/.test(text) && words.length >= 3) return false
  return !words.some((word) =>
    IDEA_WORDS.has(word.toLocaleLowerCase().replace(/^[^\p{L}\p{N}]+|[^\p{L}\p{N}]+$/gu, '')),
  )
}
