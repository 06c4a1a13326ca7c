import { captionKey, captionPrefix } from './caption-key.ts'
import {
  addressOf,
  ancestors,
  bodyText,
  collapse,
  isVisible,
  labelOf,
  textOf,
  visibleAll,
  withoutCaption,
} from './elements.ts'
import type { ContentRow, PageCommands } from './page-commands.ts'

// Reads an account's own pages for a post that may be out. Nothing here clicks, types or leaves the page.

const tiktokPath = /^\/@([\w.]+)\/(?:photo|video)\/(\d+)\/?$/i
const tiktokHosts = ['www.tiktok.com', 'tiktok.com']
const instagramHost = 'www.instagram.com'
const instagramPath = /^\/(?:[\w.]+\/)?(p|reel)\/([\w-]+)\/?$/
const privacyWords =
  /^(?:everyone|public|only (?:me|you)|friends|followers|jeder|alle|öffentlich|nur (?:ich|du)|freunde|(?:freund|follower)\*innen)$/i
const publicWords = /^(?:everyone|public|jeder|alle|öffentlich)$/i
const reviewWords =
  /under review|reviewing|being reviewed|in prüfung|(?:wird|werden) (?:noch )?(?:über|ge)prüft/i

const handleOf = (account: string) => account.replace(/^@/, '').toLowerCase()

/** The post that a link leads to, when it belongs to the account. */
function tiktokPost(
  link: Element,
  account: string,
  hosts = tiktokHosts,
): { id: string; url: string } | undefined {
  const address = addressOf(link)
  const [, handle = '', id = ''] = tiktokPath.exec(address?.pathname ?? '') ?? []
  const isOwn = id && handle.toLowerCase() === account
  if (!address || !isOwn || address.protocol !== 'https:' || !hosts.includes(address.host)) return undefined
  return { id, url: address.href }
}

/** The widest element around the link that holds no other post. */
function rowAround(link: Element, account: string): HTMLElement | undefined {
  let row: HTMLElement | undefined
  for (const ancestor of ancestors(link, 7)) {
    const posts = visibleAll('a[href]', ancestor).filter((other) => {
      const post = tiktokPost(other, account)
      return post && !/[?#]/.test(post.url)
    })
    // Posts without a description have no link.
    if (posts.length !== 1 || ancestor.matches('[data-tt*="PostTable_Container"]')) break
    row = ancestor
  }
  return row
}

function contentRow(link: HTMLElement, account: string, caption: string): ContentRow | undefined {
  const post = tiktokPost(link, account)
  const row = rowAround(link, account)
  if (!post || !row) return undefined
  const stated = visibleAll('button,[role="button"],span,div,select', row).map((element) =>
    element instanceof HTMLSelectElement
      ? collapse(element.selectedOptions[0]?.text ?? element.value)
      : textOf(element),
  )
  const privacies = [...new Set(stated.filter((text) => privacyWords.test(text)))]
  const [privacy = null] = privacies.length === 1 ? privacies : []
  const texts = [
    textOf(link),
    collapse(labelOf(link)),
    ...visibleAll('a, span, p, div', row)
      .filter((element) => !element.closest('button,[role="button"]'))
      .map(textOf),
  ]
  const prefix = caption.slice(0, 48)
  const isShortened = (text: string) => {
    const shown = text.replace(/(?:…|\.\.\.)$/, '')
    return text.startsWith(prefix) || (text.length >= 12 && prefix.startsWith(shown))
  }
  return {
    ...post,
    // Hashtags that became links are in small letters.
    captionMatched: caption !== '' && texts.some((text) => text.toLowerCase() === caption.toLowerCase()),
    captionPrefixMatched:
      (prefix.length >= 12 && texts.some(isShortened)) || texts.some((text) => captionPrefix(text, caption)),
    privacy,
    public: privacy === null ? null : publicWords.test(privacy),
    // TikTok writes its link as it likes: hashtags in small letters, or what its person corrected there.
    underReview: reviewWords.test(withoutCaption(textOf(row), textOf(link))),
  }
}

function instagramAddress(path: string): string | undefined {
  const [, kind, code] = instagramPath.exec(path) ?? []
  return kind && code ? `https://${instagramHost}/${kind}/${code}/` : undefined
}

/** Few words may stand on any page. */
function hasWholeCaption(text: string, caption: string): boolean {
  const key = captionKey(caption)
  return key.length >= 24 && captionKey(text).includes(key)
}

const withoutSlash = (path: string) => path.toLowerCase().replace(/\/$/, '')

export const readBackCommands = {
  'tiktok-content'({ account, expectedCaption }) {
    const handle = handleOf(account)
    if (!/^https:\/\/www\.tiktok\.com\/tiktokstudio\/content(?:[/?#]|$)/.test(location.href)) {
      return { ready: false, rows: [] }
    }
    const links = visibleAll('a[href]').filter((link) => {
      const post = tiktokPost(link, handle)
      return post && !/[?#]/.test(post.url)
    })
    const rows = links.flatMap((link) => contentRow(link, handle, collapse(expectedCaption)) ?? [])
    return { ready: rows.length > 0, rows }
  },

  'tiktok-profile-posts'({ account }) {
    const handle = handleOf(account)
    if (location.pathname.toLowerCase() !== `/@${handle}`) return { ready: false, posts: [], isNew: false }
    const posts = new Map<string, { id: string; url: string }>()
    for (const link of visibleAll('a[href]')) {
      const post = tiktokPost(link, handle, ['www.tiktok.com'])
      if (post) posts.set(post.id, { id: post.id, url: post.url.replace(/[?#].*$/, '') })
    }
    const saysEmpty = /no posts|keine beitr[äa]ge|nothing here/i.test(collapse(bodyText()))
    const isNew = [...document.scripts].some(({ text }) => /"videoCount":"?0\b/.test(text))
    return { ready: posts.size > 0 || saysEmpty, posts: [...posts.values()], isNew }
  },

  'tiktok-post-detail'({ account, caption, isWhole }) {
    const [, handle = ''] = tiktokPath.exec(location.pathname) ?? []
    const expected = collapse(caption)
    const text = collapse(bodyText())
    const key = captionKey(expected).slice(0, 40)
    return {
      accountMatched: handle !== '' && handle.toLowerCase() === handleOf(account),
      captionMatched: isWhole
        ? hasWholeCaption(text, caption)
        : expected !== '' && (text.includes(expected) || (key !== '' && captionKey(text).includes(key))),
    }
  },

  'instagram-profile-posts'({ account }) {
    const profile = `/${handleOf(account)}`
    if (![profile, `${profile}/reels`].includes(withoutSlash(location.pathname))) {
      return { ready: false, posts: [], isNew: false }
    }
    const addresses = visibleAll('a[href]').flatMap((link) => {
      const address = addressOf(link)
      return (address?.host === instagramHost && instagramAddress(address.pathname)) || []
    })
    const posts = [...new Set(addresses)]
    const text = bodyText()
    const saysEmpty = /no posts yet|noch keine beiträge|share photos|teile fotos/i.test(text)
    const isNew = /\b0\s+(?:posts|beiträge)\b/i.test(text)
    return { ready: posts.length > 0 || saysEmpty, posts: posts.slice(0, 12), isNew }
  },

  'instagram-post-detail'({ account, caption, isWhole }) {
    const expected = collapse(caption)
    const prefix = expected.slice(0, 60)
    const key = captionKey(expected).slice(0, 40)
    const text = collapse(bodyText())
    const times = [...document.querySelectorAll('time[datetime]')]
      .map((time) => Date.parse(time.getAttribute('datetime') ?? ''))
      .filter(Number.isFinite)
    return {
      url: instagramAddress(location.pathname) ?? null,
      captionMatched: isWhole
        ? hasWholeCaption(text, caption)
        : prefix.length >= 12 &&
          (text.includes(prefix) || (key.length >= 12 && captionKey(text).includes(key))),
      accountMatched: [...document.querySelectorAll('a[href]')].some(
        (link) =>
          isVisible(link) && withoutSlash(addressOf(link)?.pathname ?? '') === `/${handleOf(account)}`,
      ),
      postedAt: times.length > 0 ? Math.min(...times) : null,
    }
  },
} satisfies Partial<PageCommands>
