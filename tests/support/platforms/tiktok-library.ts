/*
 * Stands in for TikTok's website and its image host, answering each request from a list of posts
 * in memory. A request first passes through the treatments, which can hang it, redirect it or put
 * a wall in its place, and then goes by its path to a search, a profile, a post or a JSON batch.
 * Search and profile pages arrive without cards: their script fetches the batches from the same
 * library and builds the cards in the browser. Post pages and pictures are made whole on the
 * server side. Posts and treatments are read anew at each request, so a change to either shows in
 * the next answer.
 */
import sharp from 'sharp'
import type { PageAnswer } from '../platform-pages.ts'

export const TIKTOK = 'www.tiktok.com'
export const TIKTOK_IMAGES = 'p16-sign.tiktokcdn.com'

/** A post that everybody can see. */
export interface LibraryPost {
  /**
   * Digits only, or the address of the post isn't recognised. The last two also colour its
   * pictures.
   */
  id: string
  /**
   * Letters, digits, underscores and dots; a profile address with anything else finds nothing.
   */
  handle: string
  /** Of a slideshow; it stands above its caption. */
  title?: string
  caption: string
  views: number
  likes: number
  comments: number
  shares: number
  saves: number
  /** None make it a video. */
  slides: number
  /**
   * Adds the label on a profile and nothing more: the post keeps its place in the list, so put it
   * first if it should stand first.
   */
  isPinned?: boolean
}

/**
 * The ids lie beyond what a number holds exactly, so they are added up as BigInt, and `number`
 * must be whole. Number 3 gives an id ending in 003, 30,300 views and 321 likes. Whatever `post`
 * names comes last and wins.
 */
export const aLibraryPost = (number: number, post: Partial<LibraryPost> = {}): LibraryPost => ({
  id: String(7_300_000_000_000_000_000n + BigInt(number)),
  handle: 'maker',
  caption: `Fasting idea ${number} #fasting`,
  views: 10_100 * number,
  likes: 107 * number,
  comments: 3 * number,
  shares: 2 * number,
  saves: 5 * number,
  slides: 3,
  ...post,
})

/** `silent`: the page or picture never loads. `changed`: its markup is no longer the one that people know. */
type Treatment =
  | 'captcha'
  | 'captcha-german'
  | 'captcha-puzzle'
  | 'login'
  | 'sign-in-page'
  | 'start-page'
  | 'denied'
  | 'silent'
  | 'changed'
  | 'private'

export interface TikTokLibrary {
  posts: LibraryPost[]
  /** By the beginning of a path. */
  treatments: Map<string, Treatment>
  /**
   * Resolves to undefined for a path that the library doesn't know, such as that of a post that
   * isn't in the list.
   */
  answer(host: string, path: string): Promise<string | PageAnswer | undefined>
}

const PAGE_SIZE = 12

/** TikTok's public side: searches and profiles that load more as they are scrolled, and posts with their slides. */
export function createTikTokLibrary(posts: LibraryPost[]): TikTokLibrary {
  const treatments = new Map<string, Treatment>()

  // Treatments come before any route, so a wall also covers addresses that would otherwise find
  // nothing.
  function page(address: URL, treatment?: Exclude<Treatment, 'silent'>): string | PageAnswer | undefined {
    const { pathname, searchParams } = address
    // The target of a redirect is looked up among the treatments again. If the treatment's path
    // were "/", it would cover this target too and the redirect would repeat.
    if (treatment === 'sign-in-page') return { location: '/login?redirect_url=%2Fsearch' }
    // Some who are signed in get there instead.
    if (treatment === 'start-page') return { location: '/' }
    // What is left here are the keys of `walls`. `changed` goes on to the routes, where it alters
    // the cards of searches and profiles; posts and JSON stay as they are.
    if (treatment && treatment !== 'changed') return walls[treatment]
    if (pathname === '/login') return '<h1>Log in to TikTok</h1>'
    if (pathname === '/') return '<h1>For You</h1>'
    if (pathname === '/search/photo') return list({ kind: 'search', isChanged: treatment === 'changed' })
    // Without a match all three names are undefined, so no post is found below and the API paths
    // get their turn. A profile address gives a handle alone.
    const [, handle, kind, id] = /^\/@([\w.]+)(?:\/(photo|video)\/(\d+))?\/?$/.exec(pathname) ?? []
    if (handle && !kind) {
      // An account exists here through its posts: a handle without one counts as unknown.
      const isKnown = posts.some((post) => post.handle === handle)
      return isKnown
        ? list({ kind: 'profile', isChanged: treatment === 'changed' })
        : "Couldn't find this account"
    }
    const post = posts.find((known) => known.id === id)
    // Its creator has another name by now.
    if (post && post.handle !== handle) return { location: `/@${post.handle}/${kind}/${id}` }
    if (post) return openPost(post)
    if (pathname === '/api/search/photo/full/') {
      const words = (searchParams.get('keyword') ?? '').toLowerCase().split(/\s+/)
      const found = posts.filter(({ title = '', caption }) =>
        words.some((word) => `${title} ${caption}`.toLowerCase().includes(word)),
      )
      const { items, cursor, hasMore } = batch(found, searchParams)
      // Of some topics, a good answer still calls itself a failure.
      return inJson({ status_code: 403, item_list: items, cursor, has_more: hasMore ? 1 : 0 })
    }
    if (pathname === '/api/post/item_list/') {
      const own = posts.filter((known) => known.handle === searchParams.get('handle'))
      const isPopular = searchParams.get('post_item_list_request_type') === '1'
      const sorted = isPopular ? own.toSorted((a, b) => b.views - a.views) : own
      const { items, cursor, hasMore } = batch(sorted, searchParams)
      // Names and types differ from the search's answer: the cursor is text and `hasMore` a
      // boolean, where the search sends a number and 1 or 0. The page's script accepts both.
      return inJson({ statusCode: 0, itemList: items, cursor: String(cursor), hasMore })
    }
    return undefined
  }

  return {
    posts,
    treatments,
    async answer(host, path) {
      const address = new URL(path, `https://${host}`)
      // The first entry that fits wins, in the order in which they were added, so a longer path
      // must be set before a shorter one that it begins with.
      const treatment = [...treatments].find(([start]) => address.pathname.startsWith(start))?.[1]
      // Never settles, so whoever waits for it needs a time limit of their own.
      if (treatment === 'silent') return new Promise<never>(() => {})
      // Pictures know no treatment but `silent`; the others are ignored on this host.
      return host === TIKTOK_IMAGES
        ? { type: 'image/png', body: await picture(address) }
        : page(address, treatment)
    },
  }
}

const walls = {
  // It lies over posts, which may speak of such a check, too.
  captcha:
    '<a href="/@maker/photo/7"><i data-e2e="new-desc-span">Drag the slider</i></a><h2>Drag the slider to fit the puzzle</h2>',
  'captcha-german': '<h2>Ziehe den Schieberegler, um das Puzzle zu lösen</h2>',
  // One of several kinds, each with words of its own in every language.
  'captcha-puzzle':
    '<body class="captcha-disable-scroll"><div class="captcha-verify-container">Drag the puzzle piece into place</div>',
  login: '<div data-e2e="login-modal">Log in to TikTok</div>',
  denied:
    "<title>Access Denied</title><h1>Access Denied</h1>You don't have permission to access this page on this server.",
  private: 'This account is private',
}

const inJson = (body: object): PageAnswer => ({ type: 'application/json', body: JSON.stringify(body) })

/**
 * A missing offset counts as 0. With 30 posts, offset 24 gives the last 6, a cursor of 36 and no
 * more to come.
 */
function batch(found: readonly LibraryPost[], query: URLSearchParams) {
  const offset = Number(query.get('offset'))
  const cursor = offset + PAGE_SIZE
  return { items: found.slice(offset, cursor).map(asItem), cursor, hasMore: cursor < found.length }
}

/**
 * Without slides the list is empty, and that makes the post a video in the JSON as well as on its
 * page. `picture` reads id and index back out of this path.
 */
const slideAddresses = ({ id, slides }: LibraryPost) =>
  Array.from({ length: slides }, (_, index) => `https://${TIKTOK_IMAGES}/${id}/${index}.png?sign=${id}`)

/** As the platform's own answers describe a post. */
function asItem(post: LibraryPost) {
  const images = slideAddresses(post).map((address) => ({ imageURL: { urlList: [address] } }))
  return {
    id: post.id,
    desc: post.caption,
    createTime: 1_760_000_000,
    author: { uniqueId: post.handle },
    stats: {
      playCount: post.views,
      diggCount: post.likes,
      commentCount: post.comments,
      shareCount: post.shares,
      collectCount: post.saves,
    },
    isPinnedItem: post.isPinned ?? false,
    ...(images.length > 0 ? { imagePost: { images, title: post.title ?? '' } } : {}),
  }
}

async function picture({ pathname }: URL): Promise<Buffer> {
  // "/7300000000000000003/2.png" splits into an empty part, the id, "2" and "png". That picture
  // gets red 6 and blue 80, so slides of one post can be told apart by colour.
  const [, id = '0', slide = '0'] = pathname.split(/[/.]/)
  const background = { r: Number(id.slice(-2)) * 2, g: 90, b: 40 * Number(slide) }
  return sharp({ create: { width: 300, height: 400, channels: 3, background } })
    .png()
    .toBuffer()
}

/**
 * Replaces in a single pass, so the "&" of a reference just written isn't escaped again: "<"
 * becomes "&#60;".
 */
const inHtml = (text: string) => text.replace(/[&<"]/g, (character) => `&#${character.charCodeAt(0)};`)

/**
 * People read rounded counts, and a search shows likes where a profile shows views. What they write, and look for, may
 * speak of security checks, and one that was passed leaves its class on the page.
 */
const list = ({ kind, isChanged }: { kind: 'search' | 'profile'; isChanged: boolean }) => `
<title>TikTok</title>
<body class="captcha-disable-scroll">
<nav><a href="/@somebody/photo/7000000000000000009">For you</a></nav>
<h4>Others searched for</h4><a href="/search?q=captcha">captcha typing job</a>
${kind === 'profile' ? '<h1 data-e2e="user-title">captcha.jobs</h1><h2 data-e2e="user-subtitle">No content today</h2><h2 data-e2e="user-bio">Captcha typing jobs, no content theft</h2><strong data-e2e="followers-count">12.3K</strong><button id="latest">Latest</button><button id="popular">Popular</button>' : ''}
<main style="display: grid; grid-template-columns: repeat(3, 1fr)"></main>
<script>
  const isSearch = ${kind === 'search'}, isChanged = ${isChanged}
  const handle = location.pathname.slice(2)
  const short = (count) => count < 1000 ? String(count) : count < 1e6 ? count / 1000 + 'K' : count / 1e6 + 'M'
  let offset = 0, order = 0, hasMore = true, isLoading = false
  const card = ({ id, desc, author, stats, isPinnedItem, imagePost }) => {
    const link = document.createElement(isChanged ? 'span' : 'a')
    link.href = '/@' + author.uniqueId + (imagePost ? '/photo/' : '/video/') + id
    const image = new Image(90, 120)
    image.alt = desc
    link.append(image, isPinnedItem && !isSearch ? Object.assign(document.createElement('div'), { textContent: 'Pinned' }) : '')
    const count = document.createElement('strong')
    count.dataset.e2e = isSearch ? 'search-card-video-views' : 'video-views'
    count.textContent = short(isSearch ? stats.diggCount : stats.playCount)
    const box = document.createElement('div')
    box.dataset.e2e = isSearch ? 'search_top-item' : 'user-post-item'
    box.style.height = '300px'
    box.append(link, count)
    return box
  }
  async function load() {
    if (isLoading || !hasMore) return
    isLoading = true
    const query = new URLSearchParams({ offset, ...(isSearch ? { keyword: new URLSearchParams(location.search).get('q') } : { handle, post_item_list_request_type: order }) })
    const answer = await (await fetch((isSearch ? '/api/search/photo/full/?' : '/api/post/item_list/?') + query)).json()
    document.querySelector('main').append(...(answer.item_list ?? answer.itemList).map(card))
    offset = answer.cursor
    hasMore = Boolean(answer.has_more ?? answer.hasMore)
    isLoading = false
  }
  addEventListener('scroll', () => { if (innerHeight + scrollY > document.body.scrollHeight - 600) load() })
  if (!isSearch) document.getElementById('popular').onclick = () => {
    document.querySelector('main').replaceChildren()
    offset = 0, order = 1, hasMore = true
    load()
  }
  // Who somebody is stands there before their posts.
  setTimeout(load, isSearch ? 0 : 200)
</script>`

/** A carousel shows its last slide once more before the first, and doesn't keep them in order. No picture holds up its page. */
function openPost(post: LibraryPost): string {
  // The index is fixed before the order is mixed, so it still tells each slide's true place.
  const slides = slideAddresses(post).map((address, index) => ({ address, index }))
  // Four slides come out as 3, 1, 2, 3, 0: a reader has to sort by index and drop the repeated
  // one. A single slide stays alone.
  const looped = slides.length > 1 ? [slides.at(-1)!, ...slides.slice(1), slides[0]!] : slides
  const images = looped.map(
    ({ address, index }) =>
      `<div class="swiper-slide" data-swiper-slide-index="${index}"><img loading="lazy" width="300" alt="" src="${address}"></div>`,
  )
  // Counts are exact here, unlike the rounded ones on the cards, and the views and the title are
  // left out. The saves stand under "undefined-count".
  return `<title>${inHtml(post.caption)}</title>
    <div class="swiper-wrapper" style="display: flex">${images.join('')}</div>${post.slides ? '' : '<video></video>'}
    <h1 data-e2e="browse-video-desc">${inHtml(post.caption)}</h1>
    <strong data-e2e="like-count">${post.likes}</strong>
    <strong data-e2e="comment-count">${post.comments}</strong>
    <button aria-label="Share video. ${post.shares} shares">Share</button>
    <strong data-e2e="undefined-count">${post.saves}</strong>`
}
