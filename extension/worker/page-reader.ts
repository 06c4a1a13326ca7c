import type { MediaEntry, MediaMode } from '../../src/models/research/bridge-protocol.ts'
import {
  canonicalPostKey,
  isExcludedCreator,
  parseMetric,
  postIdentity,
} from '../../src/models/research/metrics.ts'
import { classifyRelevance } from '../../src/models/research/relevance.ts'
import type { WorkerBrowser, WorkerTab } from '../../src/models/research/worker-host.ts'
import type { BridgeClient } from './bridge-client.ts'
import {
  type BlockedPage,
  clickPopularTab,
  inspectPage,
  type PageReading,
  type ReadAccount,
  type ReadPage,
  type ReadPost,
  type ScrollOutcome,
  scrollResearchResults,
} from './page-programs.ts'
import { humanPause, type Timing, type WorkerSession } from './worker-session.ts'

export const TIKTOK_ORIGIN = 'https://www.tiktok.com'

const MOST_READINGS = 8
const MOST_LOAD_LOOKS = 25
const MOST_BASELINE_ROWS = 60
const LOST_PAGE_MS = 5000
const NOT_LOADED = 'Die angeforderte TikTok-Seite ist noch nicht geladen. Die Suche bleibt gespeichert.'

/** The search has visited as many pages as it may. */
export class PageCapReached extends Error {
  readonly code = 'page-cap'
  constructor() {
    super('Seitenlimit erreicht.')
  }
}

/** In words for the person who waits for the search; the cause is for its developers. */
export function failLoad(cause?: unknown): never {
  throw new Error('TikTok-Seite lädt zu lange.', { cause })
}

/** The person has closed the research tab, or its page never came. */
export class TabGone extends Error {
  constructor(cause: unknown) {
    super('TikTok-Tab nicht mehr verfügbar.', { cause })
  }
}

export interface BaselineRow {
  id: string
  views: number | null
  pinned?: true
}

export type RenderedPage = PageReading & { ready?: boolean; timedOut?: boolean }

export interface Capture extends Omit<ReadPage, 'posts'> {
  posts: ReadPost[]
  media: MediaEntry[]
  /** Accounts and posts that were sent. */
  count: number
}

interface CaptureOptions {
  /** The creator's latest posts go along, from which the usual reach is worked out. */
  baseline?: boolean
}

interface NavigateOptions {
  /** False when the caller pauses itself. */
  pause?: boolean
}

export type PageReader = ReturnType<typeof createPageReader>

interface PageReaderOptions {
  browser: WorkerBrowser
  bridge: Pick<BridgeClient, 'capture'>
  session: WorkerSession
  timing: Timing
}

/** Opens, waits for, scrolls and reads the platform's pages, and hands the service what they show. */
export function createPageReader({ browser, bridge, session, timing }: PageReaderOptions) {
  const { sleep, looks } = timing
  const tabOf = (tab: number): Promise<WorkerTab> =>
    browser.tabs.get(tab).catch((error) => {
      throw new TabGone(error)
    })

  async function runIn<Result>(
    tab: number,
    func: (...args: never[]) => Result,
    args: unknown[] = [],
  ): Promise<Result> {
    const unreadable = (cause?: unknown) => new Error('Seite konnte nicht gelesen werden.', { cause })
    const [answer] = await browser.scripting
      .executeScript({ target: { tabId: tab }, func, args })
      .catch((error) => {
        throw unreadable(error)
      })
    if (answer?.result === undefined || answer.result === null) throw unreadable()
    return answer.result as Result
  }

  const read = (tab: number) => runIn(tab, inspectPage, [session.expectedPages.get(tab) ?? null])

  /** Until two readings in a row agree. */
  async function waitForRenderedContent(
    tab: number,
    detail = false,
    phase: 'detail' | 'search' | 'profile' = detail ? 'detail' : 'search',
  ): Promise<RenderedPage> {
    const { url = '' } = await tabOf(tab)
    if (/\/login(?:[/?#]|$)/.test(url)) {
      return { blocked: true, reason: 'TikTok-Login nötig. Bitte selbst im sichtbaren Tab anmelden.' }
    }
    let previous = ''
    let last: PageReading | undefined
    let failure: unknown
    for (let look = 0; look < looks(MOST_READINGS); look++) {
      if (look > 0) await sleep(400)
      try {
        last = await read(tab)
      } catch (error) {
        // The page may just be giving way to the next one.
        failure = error
        continue
      }
      if (last.blocked) {
        if (!last.pageMismatch) return last
        continue
      }
      if (phase === 'profile' && last.profileState && last.posts.length === 0) {
        return { ...last, ready: false, timedOut: false }
      }
      const signature = signatureOf(last.posts, phase)
      if (signature && signature === previous) return { ...last, ready: true }
      previous = signature
    }
    if (last) return { ...last, ready: false, timedOut: true }
    // The platform has led elsewhere, as to its start page. Its person can look there; trying again would be in vain.
    if (!isPublicPage((await tabOf(tab)).url)) return { blocked: true, reason: NOT_LOADED }
    throw failure
  }

  /** A grid that is empty right after loading isn't there yet: it gets three looks. */
  async function waitForProfileCards(tab: number): Promise<RenderedPage> {
    const look = () => waitForRenderedContent(tab, false, 'profile')
    const isSettled = (page: RenderedPage) =>
      page.blocked || page.posts.length > 0 || (page.profileState && page.profileState !== 'error')
    let page = await look()
    if (isSettled(page)) return page
    await sleep(1200)
    page = await look()
    if (isSettled(page)) return page
    await sleep(2500)
    await scroll(tab, 600).catch(() => {})
    return look()
  }

  const scroll = (tab: number, distance: number): Promise<ScrollOutcome> =>
    runIn(tab, scrollResearchResults, [distance])

  /**
   * What an earlier run has left there counts while it shows posts: TikTok may ask whoever loads it again for one more
   * check. A wall, or a page that never came, stands there until it is loaded again.
   */
  async function shows(tab: number, url: string): Promise<boolean> {
    const { url: current = '', pendingUrl, status } = await tabOf(tab)
    if (!samePage(pendingUrl || current, url)) return false
    if (session.expectedPages.has(tab)) return true
    const page = status === 'complete' ? await read(tab).catch(() => null) : null
    return page !== null && !page.blocked && !page.posts.every(isBlank)
  }

  async function loaded(tab: number, url: string): Promise<void> {
    let isRevived = false
    for (let look = 0; look < looks(MOST_LOAD_LOOKS); look++) {
      if (look > 0) await sleep(700)
      const { status, pendingUrl } = await tabOf(tab)
      if (status === 'complete' && !pendingUrl) return
      // Its page has crashed, or the browser took its memory. It loads nothing more by itself.
      if (status === 'unloaded' && !isRevived) {
        isRevived = true
        await browser.tabs.update(tab, { url }).catch(failLoad)
      }
    }
    failLoad()
  }

  /** Every page that a search visits is opened here, so that none escapes its limit. */
  async function navigate(
    tab: number,
    url: string,
    waitMs = 900,
    { pause = true }: NavigateOptions = {},
  ): Promise<void> {
    if (session.pageVisits >= session.pageCap) throw new PageCapReached()
    session.pageVisits++
    const isShown = await shows(tab, url)
    session.expectedPages.set(tab, url)
    const open = () => browser.tabs.update(tab, { url })
    // Of the many pages of a search, a Mac that wakes or changes its network loses one.
    const openAgain = () => sleep(LOST_PAGE_MS).then(open)
    if (!isShown) await open().catch(openAgain).catch(failLoad)
    await loaded(tab, url)
    if (pause) await sleep(humanPause(waitMs))
  }

  /** Reads the page once more and hands the service what it shows. */
  async function capture(
    tab: number,
    niche = '',
    mediaMode: MediaMode = 'full',
    onlyUrls?: readonly string[],
    { baseline = false }: CaptureOptions = {},
  ): Promise<BlockedPage | Capture> {
    const { url = '' } = await tabOf(tab)
    if (!URL.canParse(url)) return { blocked: true, reason: 'TikTok-Tab nicht mehr verfügbar.' }
    if (!isPublicPage(url)) {
      return {
        blocked: true,
        reason: 'Der Recherche-Tab wurde geändert. Bitte wieder die öffentliche TikTok-Seite öffnen.',
      }
    }
    const page = await read(tab)
    if (page.blocked) return page

    const all = page.posts
      .filter((post) => !isExcludedCreator(post) && !isBlank(post))
      .map((post) => ({
        ...post,
        url: canonicalPostKey(post.url),
        niche,
        raw: { ...post.raw, relevance: classifyRelevance(post, niche) },
      }))
    const posts = firstOfEach(onlyUrls ? keepRequested(all, onlyUrls) : all)
    const account =
      page.account && !isExcludedCreator(page.account)
        ? completeAccount(page.account, { page, posts: all, niche, baseline })
        : null
    const accounts = account ? [account] : []
    const { media = [] } = await bridge.capture({ accounts, posts, mediaMode })
    return { ...page, posts, media, count: accounts.length + posts.length }
  }

  return {
    capture,
    clickProfilePopular: (tab: number) => runIn(tab, clickPopularTab),
    navigate,
    scroll,
    waitForProfileCards,
    waitForRenderedContent,
  }
}

/** A search, a profile or a post: nothing else is read. */
function isPublicPage(url = ''): boolean {
  if (!URL.canParse(url)) return false
  const { origin, pathname } = new URL(url)
  return origin === TIKTOK_ORIGIN && /^\/search(?:\/|$)|^\/@[\w.]+(?:\/|$)/.test(pathname)
}

/** The page of a post that was deleted, or hasn't loaded. */
const isBlank = ({ caption, slides, views, likes, comments, shares, saves }: ReadPost): boolean =>
  !caption && slides.length === 0 && [views, likes, comments, shares, saves].every((count) => count === null)

/** Empty while what the phase waits for isn't there. */
function signatureOf(posts: readonly ReadPost[], phase: 'detail' | 'search' | 'profile'): string {
  if (phase === 'detail') {
    const signs = posts.map((post) => `${post.url} ${post.slides.length}`)
    return posts.some((post) => post.slides.length > 0) ? signs.sort().join('\n') : ''
  }
  return posts
    .filter((post) => phase === 'profile' || post.type === 'photo')
    .map((post) => `${post.url} ${post.type} ${post.views ?? ''} ${post.caption.length}`)
    .sort()
    .join('\n')
}

/** The platform adds to its addresses; what it adds loads no other page. */
export function samePage(a: string, b: string): boolean {
  if (!URL.canParse(a) || !URL.canParse(b)) return a === b
  const form = ({ origin, pathname, searchParams }: URL) =>
    [origin, pathname.replace(/\/$/, ''), searchParams.get('q') ?? ''].join(' ')
  return form(new URL(a)) === form(new URL(b))
}

/** A post that its page names otherwise than the search did goes by the name in the search. */
function keepRequested(posts: readonly ReadPost[], onlyUrls: readonly string[]): ReadPost[] {
  const requested = new Map(onlyUrls.map((url) => [postIdentity(url), canonicalPostKey(url)]))
  return posts.flatMap((post) => {
    const url = requested.get(postIdentity(post.url))
    if (!url) return []
    return url === post.url ? post : { ...post, url, raw: { ...post.raw, canonicalMatchedFrom: post.url } }
  })
}

/** The open post stands before its own card among the others, and knows more. */
function firstOfEach(posts: readonly ReadPost[]): ReadPost[] {
  return [...new Map(posts.toReversed().map((post) => [post.url, post])).values()]
}

interface AccountSurroundings {
  page: ReadPage
  posts: readonly ReadPost[]
  niche: string
  baseline: boolean
}

function completeAccount(
  account: ReadAccount,
  { page, posts, niche, baseline }: AccountSurroundings,
): ReadAccount {
  const home = `/@${account.handle.toLowerCase()}/`
  const own = posts.filter((post) => post.url.toLowerCase().includes(home))
  const views = own.map((post) => parseMetric(post.views)).filter((count) => count !== null)
  const photos = own.filter((post) => post.type === 'photo').length
  const classified = own.filter((post) => post.type !== 'unknown').length
  const isWhole = (count: number) => own.length > 0 && count === own.length
  return {
    ...account,
    niche,
    slideshowShare: isWhole(classified) ? Math.round((100 * photos) / own.length) : null,
    views: isWhole(views.length) ? views.reduce((sum, count) => sum + count, 0) : null,
    raw: {
      ...account.raw,
      measuredPosts: views.length,
      classifiedPosts: classified,
      unknownTypePosts: own.length - classified,
      slideshowCount: photos,
      viewValues: own.map((post) => post.views),
      ...(baseline
        ? { baselineSample: baselineOf(page, own), baselineCapturedAt: new Date().toISOString() }
        : {}),
    },
  }
}

function baselineOf({ apiBaseline = [] }: ReadPage, own: readonly ReadPost[]): BaselineRow[] {
  const sample = baselineSampleFrom(own)
  return apiBaseline.length > 0 && apiBaseline.length >= sample.length
    ? apiBaseline.slice(0, MOST_BASELINE_ROWS)
    : sample
}

/** The creator's latest posts in the order of their profile. */
export function baselineSampleFrom(posts: readonly ReadPost[]): BaselineRow[] {
  const rows = new Map<string, BaselineRow>()
  for (const post of posts) {
    if (rows.size === MOST_BASELINE_ROWS) break
    const id = /\/(?:photo|video)\/(\d{1,25})(?!\d)/.exec(post.url)?.[1]
    if (!id || rows.has(id)) continue
    const views = parseMetric(post.views)
    rows.set(id, { id, views, ...(post.raw.pinned === true ? { pinned: true } : {}) })
  }
  return [...rows.values()]
}
