import type { AccountPlatform } from '../../src/models/bridge/account-types.ts'
import { messageOf } from '../../src/models/core/app-error.ts'
import { oneLine } from '../../src/models/core/text.ts'
import { parseWebAddress } from '../../src/models/core/web-address.ts'
import { accountHandle } from '../../src/models/publishing/account-handle.ts'
import type { PlatformReceipt } from '../../src/models/publishing/desktop-run.ts'
import { isSamePost } from '../../src/models/publishing/publication-evidence.ts'
import { ACCOUNT_ORIGINS } from '../accounts/account-platforms.ts'
import { ChannelStop, type HiddenPage } from './channel-run.ts'
import type { PageDriver } from './driver/page-driver.ts'
import { loadPlatformPage } from './driver/page-loading.ts'
import { clockMs, pause, until } from './driver/steps.ts'
import { captionKey } from './page/caption-key.ts'
import type { ContentRow, ReceiptReading } from './page/page-commands.ts'
import { type DecisionLog, FATAL_STEP } from './publisher-settings.ts'

// Looks for a post on the pages of its account. Nothing here opens a composer, types or presses anything.

const { tiktok: TIKTOK, instagram: INSTAGRAM } = ACCOUNT_ORIGINS
export const STUDIO_CONTENT = `${TIKTOK}/tiktokstudio/content?lang=en`
const GRID_LIMIT_MS = 12_000
/** Three may be pinned. Where one more is older, all that follow are. */
const OLDER_TILES = 4
/** Where a reel may stand; photos stand in the first alone. */
const INSTAGRAM_TABS = ['', 'reels/']

export interface ReadPage extends HiddenPage {
  driver: PageDriver
}

interface ExpectedPost {
  account: string
  caption: string
  /** Milliseconds; older posts are others. */
  createdAfter: number
  /** Addresses of posts that belong to other publications, or stood there before. */
  known?: readonly string[]
  /** Where later posts may look the same, all that it can be. */
  among?: readonly string[] | undefined
  /** Most likely nothing was sent, so another post that begins the same proves nothing. */
  isWhole?: boolean | undefined
}

const mayBe = ({ known = [], among }: Pick<ExpectedPost, 'known' | 'among'>, url: string) =>
  !isOneOf(known, url) && (!among || isOneOf(among, url))

const isOneOf = (posts: readonly string[], url: string) => posts.some((post) => isSamePost(post, url))

/** The upper half of a TikTok post's number is the second in which it was made. */
export function tiktokPostTime(id: unknown): number {
  return /^\d+$/.test(String(id)) ? Number(BigInt(String(id)) >> 32n) * 1000 : 0
}

const open = ({ view, driver, load }: ReadPage, url: string, attempts = 2) =>
  loadPlatformPage({ view, platform: driver.platform, url, load, attempts })

/** Signed in, a reel's own address leads to a player without dates or whole captions. As a post it has a page. */
const openPost = (page: ReadPage, url: string) =>
  open(page, url.replace(`${INSTAGRAM}/reel/`, `${INSTAGRAM}/p/`))

/** The answer, or what stands for a page that never showed it. Whoever has to sign in is told so. */
async function settled<Value, Other>(work: Promise<Value>, other: Other): Promise<Value | Other> {
  try {
    return await work
  } catch (error) {
    if (FATAL_STEP.test(messageOf(error))) throw error
    return other
  }
}

const openInstagramProfile = (page: ReadPage, handle: string, tab = '') =>
  open(page, `${INSTAGRAM}/${handle}/${tab}`)

async function readInstagramGrid(
  { driver }: ReadPage,
  handle: string,
  { isBeforePost = false } = {},
): Promise<string[]> {
  const { posts } = await until(
    () => driver.page('instagram-profile-posts', { account: handle }),
    ({ ready, isNew }) => ready || (isBeforePost && isNew),
    'Instagram-Profil nicht geladen.',
    GRID_LIMIT_MS,
  )
  return posts
}

interface EarlierSearch {
  account: string
  isReel: boolean
  timeoutMs?: number
}

/**
 * What the account has before a post is sent. Two posts with the same caption look alike, but none of these is the one
 * that comes next.
 */
export async function listEarlierPosts(
  page: ReadPage,
  { account, isReel, timeoutMs = GRID_LIMIT_MS }: EarlierSearch,
): Promise<string[] | undefined> {
  const handle = accountHandle(account)
  if (page.driver.platform === 'instagram') {
    const posts: string[] = []
    for (const tab of isReel ? INSTAGRAM_TABS : ['']) {
      await openInstagramProfile(page, handle, tab)
      const grid = readInstagramGrid(page, handle, { isBeforePost: true })
      // Without any reel, the second one says so in words of its own.
      posts.push(...(tab ? await settled(grid, []) : await grid))
    }
    return posts
  }
  await open(page, STUDIO_CONTENT)
  const list = readStudioList(page.driver, { account: handle, expectedCaption: '' }, timeoutMs)
  const content = await settled(list, undefined)
  if (!content) return (await hasNoTikTokPost(page, handle, { isBeforePost: true })) ? [] : undefined
  const newestFirst = content.rows.toSorted((a, b) => tiktokPostTime(b.id) - tiktokPostTime(a.id))
  return newestFirst.flatMap(({ url }) => linkCandidateUrl('tiktok', url, handle) ?? [])
}

const readStudioList = (
  driver: PageDriver,
  request: { account: string; expectedCaption: string },
  timeoutMs: number,
) =>
  until(
    () => driver.page('tiktok-content', request),
    ({ ready }) => ready,
    'TikTok Studio-Beitragsliste nicht verfügbar.',
    timeoutMs,
  )

/** An account without any post has no list of contents. */
async function hasNoTikTokPost(
  page: ReadPage,
  handle: string,
  { isBeforePost = false } = {},
): Promise<boolean> {
  await open(page, `${TIKTOK}/@${handle}`)
  const { ready, posts, isNew } = await page.driver.page('tiktok-profile-posts', { account: handle })
  return posts.length === 0 && (ready || (isBeforePost && isNew))
}

/** The account's list of contents. Left alone while the page may still be uploading. */
export async function reconcileTikTokAfterSubmit(
  page: ReadPage,
  { account, caption, createdAfter, known = [] }: ExpectedPost,
  timeoutMs = 15_000,
): Promise<ReceiptReading | undefined> {
  const { driver } = page
  const state = await driver.page('state').catch(() => undefined)
  if (!state || state.url.includes('/tiktokstudio/upload')) return undefined
  const request = { beforeLinks: known, createdAfter, expectedAccount: account, expectedCaption: caption }
  const look = () => {
    const reading = until(
      () => driver.page('submit-receipt', request),
      ({ studioVerified, pending }) => studioVerified || pending,
      'TikTok Studio-Beitragsliste bestätigt den Beitrag nicht.',
      timeoutMs,
    )
    return settled(reading, undefined)
  }
  // The list that opens after a post may lack it until it is loaded again.
  const shown = state.url.includes('/tiktokstudio/content') ? await look() : undefined
  if (shown) return shown
  await open(page, STUDIO_CONTENT, 3)
  return look()
}

export function studioReceipt(
  { studioVerified, pending }: ReceiptReading,
  account: string,
  music: unknown,
): PlatformReceipt | undefined {
  if (!pending || !(studioVerified || pending.underReview)) return undefined
  const source = { source: 'tiktok-studio-row', captionMatched: true }
  return {
    confirmed: true,
    account,
    signal: studioVerified ? 'verified-post' : 'verified-pending-post',
    contentMatched: true,
    url: pending.url,
    music,
    verification: studioVerified
      ? { ...source, public: true, underReview: false }
      : { ...source, public: pending.public === true, underReview: true },
  }
}

/** Its owner can open it, but nobody else. */
export function refusePrivate({ public: isPublic, privacy, url }: ContentRow): void {
  if (isPublic !== false) return
  throw new ChannelStop(
    `TikTok hat den Beitrag angenommen; Sichtbarkeit: ${privacy}. Bestehenden Beitrag prüfen, nicht erneut senden: ${url}`,
    { autoConfirm: false },
  )
}

interface ConfirmOptions extends ExpectedPost {
  expectedUrl?: string | null
  music: unknown
  log: DecisionLog
  studioMs?: number
  readBackMs?: number
}

export async function confirmTikTokAfterSubmit(
  page: ReadPage,
  { expectedUrl = null, music, log, studioMs = 6000, readBackMs = 45_000, ...expected }: ConfirmOptions,
): Promise<PlatformReceipt | undefined> {
  const note = (outcome: string) =>
    log({ rule: 'confirm', outcome, ...(expectedUrl ? { expectedUrl: true } : {}) })
  let address = expectedUrl
  if (!address) {
    const reading = await settled(reconcileTikTokAfterSubmit(page, expected, studioMs), undefined)
    const receipt = reading && studioReceipt(reading, expected.account, music)
    if (receipt) {
      note(reading.studioVerified ? 'studio-row-public' : 'studio-row-under-review')
      return receipt
    }
    if (reading?.pending) refusePrivate(reading.pending)
    address = reading?.pending?.url ?? null
  }
  const search = { ...expected, expectedUrl: address, timeoutMs: readBackMs }
  const post = await settled(readBackTikTokPost(page, search), undefined)
  note(post ? 'profile-post-found' : 'not-found-yet')
  if (!post) return undefined
  return {
    confirmed: true,
    account: expected.account,
    signal: 'verified-post',
    contentMatched: true,
    url: post.url,
    music,
    verification: { source: 'tiktok-profile-post', captionMatched: true, public: true, underReview: false },
  }
}

interface TikTokSearch extends ExpectedPost {
  expectedUrl?: string | null
  timeoutMs?: number
  retryMs?: number
  maxPosts?: number
}

export interface FoundPost {
  url: string
  id: string
  createdAt: number | null
}

async function newestTikTokPosts(page: ReadPage, handle: string): Promise<FoundPost[]> {
  await open(page, `${TIKTOK}/@${handle}`)
  const grid = until(
    () => page.driver.page('tiktok-profile-posts', { account: handle }),
    ({ ready }) => ready,
    'TikTok-Profil nicht geladen.',
    GRID_LIMIT_MS,
  )
  const { posts } = await settled(grid, { posts: [] })
  return posts
    .map(({ id, url }) => ({ id, url, createdAt: tiktokPostTime(id) || null }))
    .sort((a, b) => (b.createdAt ?? 0) - (a.createdAt ?? 0))
}

export async function readBackTikTokPost(
  page: ReadPage,
  {
    account,
    caption,
    createdAfter,
    known,
    among,
    isWhole,
    expectedUrl = null,
    timeoutMs = 45_000,
    retryMs = 8000,
    maxPosts = 4,
  }: TikTokSearch,
): Promise<FoundPost | undefined> {
  const handle = accountHandle(account)
  if (!handle || !captionKey(caption)) return undefined
  const deadline = clockMs() + timeoutMs
  const expected = expectedUrl ? linkCandidateUrl('tiktok', expectedUrl, handle) : undefined
  const only = expected && mayBe({ known, among }, expected) ? expected : undefined
  for (;;) {
    const posts = only
      ? [tiktokPostAt(only)]
      : (await newestTikTokPosts(page, handle)).filter(
          ({ createdAt, url }) => (createdAt ?? 0) >= createdAfter && mayBe({ known, among }, url),
        )
    const likely =
      posts.length > maxPosts ? await alikeFirst(page, { account: handle, caption }, posts) : posts
    for (const post of likely.slice(0, maxPosts)) {
      await open(page, post.url)
      const detail = until(
        () => page.driver.page('tiktok-post-detail', { account: handle, caption, isWhole }),
        ({ accountMatched, captionMatched }) => accountMatched && captionMatched,
        'TikTok-Beitrag nicht bestätigt.',
        8000,
      )
      if (await settled(detail, undefined)) return post
    }
    if (clockMs() + retryMs >= deadline) return undefined
    await pause(retryMs)
  }
}

/** To open each of many newer ones would take minutes. The list of contents knows what they say. */
async function alikeFirst(
  page: ReadPage,
  { account, caption }: Pick<ExpectedPost, 'account' | 'caption'>,
  posts: readonly FoundPost[],
): Promise<readonly FoundPost[]> {
  const list = open(page, STUDIO_CONTENT).then(() =>
    readStudioList(page.driver, { account, expectedCaption: caption }, GRID_LIMIT_MS),
  )
  const { rows } = await settled(list, { rows: [] })
  const alike = rows.filter((row) => row.captionMatched || row.captionPrefixMatched).map(({ id }) => id)
  return posts.toSorted((a, b) => Number(alike.includes(b.id)) - Number(alike.includes(a.id)))
}

function tiktokPostAt(url: string): FoundPost {
  const id = url.split('/').at(-1) ?? ''
  return { url, id, createdAt: tiktokPostTime(id) || null }
}

interface InstagramSearch extends ExpectedPost {
  isReel: boolean
}

/** Pinned posts come first, so the newest may stand behind them. */
export async function reconcileInstagramAfterSubmit(
  page: ReadPage,
  { account, caption, createdAfter, known, among, isWhole, isReel }: InstagramSearch,
): Promise<{ url: string; postedAt: number } | undefined> {
  const handle = accountHandle(account)
  if (!handle) return undefined
  const read = async (url: string) => {
    await openPost(page, url)
    const detail = until(
      () => page.driver.page('instagram-post-detail', { account: handle, caption, isWhole }),
      (post) => post.url && post.postedAt,
      'Instagram-Beitrag nicht geladen.',
      10_000,
    )
    return settled(detail, undefined)
  }
  /** Reels stand in both lists. */
  const opened = new Map<string, Awaited<ReturnType<typeof read>>>()
  for (const tab of isReel ? INSTAGRAM_TABS : ['']) {
    try {
      await openInstagramProfile(page, handle, tab)
      const posts = await readInstagramGrid(page, handle)
      let older = 0
      for (const url of posts.filter((post) => mayBe({ known, among }, post))) {
        const post = opened.get(url) ?? (await read(url))
        opened.set(url, post)
        const postedAt = post?.postedAt ?? 0
        if (postedAt < createdAfter) {
          if (++older === OLDER_TILES) break
        } else if (post?.captionMatched && post.accountMatched) return { url, postedAt }
      }
    } catch (error) {
      if (FATAL_STEP.test(messageOf(error))) throw error
      // The other list may still show the post.
    }
  }
  return undefined
}

interface PublishedSearch extends ExpectedPost {
  platform: AccountPlatform
  isReel?: boolean
  expectedUrl?: string | null
  timeoutMs?: number
}

export async function readBackPublishedPost(
  page: ReadPage,
  { platform, isReel = false, expectedUrl = null, timeoutMs = 30_000, ...expected }: PublishedSearch,
): Promise<{ url: string; source: string } | undefined> {
  const found =
    platform === 'tiktok'
      ? await readBackTikTokPost(page, { ...expected, expectedUrl, timeoutMs, retryMs: 6000 })
      : await reconcileInstagramAfterSubmit(page, { ...expected, isReel })
  return found && { url: found.url, source: `${platform}-profile-post` }
}

interface ReviewedPost {
  account: string
  caption: string
  url: string
  timeoutMs?: number
}

/** Whether a post that TikTok took for review is there for everybody, by the list of contents that the page shows. */
export async function isThroughReview(
  driver: PageDriver,
  { account, caption, url, timeoutMs = 10_000 }: ReviewedPost,
): Promise<boolean> {
  const request = { account: accountHandle(account), expectedCaption: caption }
  const { rows } = await readStudioList(driver, request, timeoutMs)
  // Its number is enough: the caption may be shortened, or was corrected there since.
  const row = rows.find(({ id }) => url.split('/').includes(id))
  return row?.public === true && !row.underReview
}

export interface RecentPost {
  url: string
  id: string | null
  createdAt: number | null
}

export async function listRecentPosts(
  page: ReadPage,
  { platform, account, limit = 6 }: { platform: AccountPlatform; account: string; limit?: number },
): Promise<RecentPost[]> {
  const handle = accountHandle(account)
  if (!handle) return []
  const count = Math.min(12, Math.max(1, Number(limit) || 6))
  if (platform === 'tiktok') return (await newestTikTokPosts(page, handle)).slice(0, count)
  await openInstagramProfile(page, handle)
  const posts = await settled(readInstagramGrid(page, handle), [])
  return posts.slice(0, count).map((url) => ({ url, id: url.split('/').at(-2) ?? null, createdAt: null }))
}

/** The canonical address of a post that the account may own. */
export function linkCandidateUrl(
  platform: AccountPlatform,
  value: unknown,
  handle: string,
): string | undefined {
  const address = parseWebAddress(oneLine(value))
  if (address?.protocol !== 'https:') return undefined
  const { host, pathname } = new URL(address.href)
  if (platform === 'tiktok') {
    const [, owner, kind, id] = /^\/@([\w.]+)\/(photo|video)\/(\d+)\/?$/i.exec(pathname) ?? []
    const isOwn = host === new URL(TIKTOK).host && accountHandle(owner) === accountHandle(handle)
    return kind && isOwn ? `${TIKTOK}/@${accountHandle(handle)}/${kind.toLowerCase()}/${id}` : undefined
  }
  const [, kind, code] = /^\/(?:[\w.]+\/)?(p|reel)\/([\w-]+)\/?$/.exec(pathname) ?? []
  const isThere = ['www.instagram.com', 'instagram.com'].includes(host)
  return kind && isThere ? `${INSTAGRAM}/${kind}/${code}/` : undefined
}

export type LinkCheck =
  | { verified: false; reason: 'url' | 'caption' | 'account' }
  | { verified: true; url: string; postedAt: number | null }

interface LinkOptions {
  platform: AccountPlatform
  account: string
  caption: string
  url: unknown
  timeoutMs?: number
}

/** Whether the address leads to the account's post with this caption. */
export async function verifyLinkedPost(
  page: ReadPage,
  { platform, account, caption, url, timeoutMs = 8000 }: LinkOptions,
): Promise<LinkCheck> {
  const handle = accountHandle(account)
  const candidate = handle ? linkCandidateUrl(platform, url, handle) : undefined
  if (!candidate) return { verified: false, reason: 'url' }
  if (!captionKey(caption)) return { verified: false, reason: 'caption' }
  await openPost(page, candidate)
  interface Detail {
    accountMatched: boolean
    captionMatched: boolean
    postedAt?: number | null
  }
  let last: Detail | undefined
  const read = async () => {
    const command = platform === 'tiktok' ? 'tiktok-post-detail' : 'instagram-post-detail'
    last = await page.driver.page(command, { account: handle, caption })
    return last
  }
  const isMatch = (post: Detail) => post.accountMatched && post.captionMatched
  await settled(until(read, isMatch, 'Beitrag nicht bestätigt.', timeoutMs), undefined)
  if (!last?.accountMatched) return { verified: false, reason: 'account' }
  if (!last.captionMatched) return { verified: false, reason: 'caption' }
  if (platform === 'tiktok') {
    return { verified: true, url: candidate, postedAt: tiktokPostAt(candidate).createdAt }
  }
  return { verified: true, url: candidate, postedAt: last.postedAt ?? null }
}

export type HandmadePost = { state: 'none' | 'unclear' } | { state: 'found'; reading: ReceiptReading }

/**
 * Whether the person posted by hand while the composer was theirs. Only a list that shows no new post at all proves that
 * they did not: they may have changed the caption.
 */
export async function findHandmadePost(page: ReadPage, expected: ExpectedPost): Promise<HandmadePost> {
  const { account, caption, createdAfter, known = [] } = expected
  const handle = accountHandle(account)
  await open(page, STUDIO_CONTENT, 3)
  const list = readStudioList(page.driver, { account: handle, expectedCaption: caption }, GRID_LIMIT_MS)
  const content = await settled(list, undefined)
  // What TikTok still looks at has no link yet, and stands on no profile.
  const isShown = (await page.driver.page('tiktok-post-detail', { account: handle, caption })).captionMatched
  const isLinked = content?.rows.some((row) => row.captionMatched || row.captionPrefixMatched)
  if (isShown && !isLinked) return { state: 'unclear' }
  if (content) {
    // The clock of this computer may be ahead, so whatever came after the oldest known post counts, too.
    const since = Math.min(createdAfter, ...known.map((url) => tiktokPostAt(url).createdAt ?? 0))
    const isNew = content.rows.some(({ id, url }) => tiktokPostTime(id) >= since && !isOneOf(known, url))
    if (!isNew) return { state: 'none' }
    const request = { beforeLinks: known, createdAfter, expectedAccount: handle, expectedCaption: caption }
    const reading = await page.driver.page('submit-receipt', request)
    return reading.pending ? { state: 'found', reading } : { state: 'unclear' }
  }
  return { state: (await hasNoTikTokPost(page, handle)) ? 'none' : 'unclear' }
}
