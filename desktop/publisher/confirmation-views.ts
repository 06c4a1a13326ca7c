import { WebContentsView } from 'electron'
import type { AccountPlatform, AccountProfile } from '../../src/models/bridge/account-types.ts'
import { messageOf } from '../../src/models/core/app-error.ts'
import { type JsonRecord, recordOf } from '../../src/models/core/json.ts'
import { textForm } from '../../src/models/core/text.ts'
import { accountHandle } from '../../src/models/publishing/account-handle.ts'
import { CONFIRMATIONS } from '../../src/models/publishing/confirmations.ts'
import type { PlatformReceipt } from '../../src/models/publishing/desktop-run.ts'
import { attemptStart, mayBeOut } from '../../src/models/publishing/publication-evidence.ts'
import type { StoredPublication } from '../../src/models/publishing/publication-record.ts'
import type { ChannelState, Publication } from '../../src/models/publishing/publication-types.ts'
import { ACCOUNT_ORIGINS, accountOrigin, validPlatform } from '../accounts/account-platforms.ts'
import { fence } from '../accounts/account-views.ts'
import { bounded } from '../bounded.ts'
import { isPublishing, type Parts, type PublicationProofs } from '../parts.ts'
import { serviceHeaders } from '../service/service-headers.ts'
import { t } from '../ui-locale.ts'
import { livePage, openAddress, SEALED_PAGE } from '../window/page-tools.ts'
import type { HiddenPage, LoadPage } from './channel-run.ts'
import { makeDriver } from './driver/page-driver.ts'
import { loadPlatformPage } from './driver/page-loading.ts'
import type { IdleReport, PendingReview, ReadBack } from './native-publisher.ts'
import { captionKey } from './page/caption-key.ts'
import { CLOCK_TOLERANCE_MS } from './publisher-settings.ts'
import {
  isThroughReview,
  listRecentPosts,
  type ReadPage,
  readBackPublishedPost,
  STUDIO_CONTENT,
  verifyLinkedPost,
} from './read-back.ts'

const LOAD_LIMIT_MS = 20_000
const REQUEST_LIMIT_MS = 10_000
const MAX_DEFERRALS = 60
/** TikTok's longest reviews take two days. What shows nowhere by then isn't looked for at each start. */
const SHOWS_WITHIN_MS = 3 * 86_400_000
/** Sooner, nobody has noticed that a planned post isn't out. */
const LATE_MS = 10 * 60_000

export const CONFIRMATION_TIMING = {
  /** Most take two minutes, and some two days. */
  pendingReviewDelays: [0.25, 0.5, 1, 2, 3, 10, 30, 60, 180, 360, 720, 1440].map(
    (minutes) => minutes * 60_000,
  ),
  readBackDelays: [0.5, 2, 5, 15, 60, 360, 1440].map((minutes) => minutes * 60_000),
  /** Then its person is asked to look, too. What TikTok still reviews shows nowhere. */
  looksUntilTold: 4,
  deferralMs: 30_000,
  shortestResumedMs: 5000,
}

interface ConfirmationOptions {
  parts: Parts
  localOrigin: string
  fetchImpl?: typeof fetch
  /** A fresh service closes the runs of programs that have ended. */
  replaceService(): void
  /** The interface learns that something has changed. */
  announce(): void
  finished(news: { publicationId: string; completed: boolean }, platform: AccountPlatform): void
  timing?: Partial<typeof CONFIRMATION_TIMING>
}

export interface ConfirmationViews extends PublicationProofs {
  /** On which of these platforms a post is to be sent now; all of them while the service can't say. */
  unsentOn(post: PostRequest, platforms: readonly AccountPlatform[]): Promise<AccountPlatform[]>
  /**
   * Asked before a post goes out that had to wait, as for its account: its person may have posted it by hand meanwhile,
   * and told nobody.
   */
  findPostedByHand(post: PostRequest, platform: AccountPlatform): Promise<PlatformReceipt | undefined>
  /** Its person lets it rest after all, before anything has begun. */
  callOff(post: PostRequest): Promise<void>
  /** Its person has posted it there by hand. */
  reportPostedByHand(post: PostRequest, platforms: readonly AccountPlatform[]): Promise<void>
  /** What a run left unsettled. */
  follow(report: Pick<IdleReport, 'pendingReviews' | 'readBacks'>): void
  /** A page of the account that nobody sees, for as long as the step takes. */
  withHiddenPage<Result>(
    profile: { profileId: string | null; workspaceId: string; platform: AccountPlatform; account?: string },
    step: (page: HiddenPage) => Promise<Result>,
  ): Promise<Result>
  end(): void
}

type ResumedPublication = Publication &
  Pick<StoredPublication, 'isOfCopy' | 'resumeChannels' | 'resumeImmutable' | 'scheduledAt'>

interface PostRequest {
  publicationId: string
  workspaceId: string
}

const plainUrl = (url: unknown) => textForm(url).replace(/\/$/, '')
const loadHidden: LoadPage = ({ webContents }, address) =>
  bounded(openAddress(webContents, address), LOAD_LIMIT_MS, 'Abgleichnavigation')

/** Settles posts whose outcome was unclear by reading the platforms' pages. Nothing here can send a post. */
export function createConfirmationViews(options: ConfirmationOptions): ConfirmationViews {
  const { parts, localOrigin, fetchImpl = fetch, announce, finished } = options
  const timing = { ...CONFIRMATION_TIMING, ...options.timing }
  const timers = new Map<string, NodeJS.Timeout>()
  let inProgress = 0
  const isOccupied = () => isPublishing(parts) || (parts.research?.isBusy() ?? false)

  function accounts(): NonNullable<Parts['accounts']> {
    if (!parts.accounts) throw new Error('Kontoprofil ist nicht verfügbar.')
    return parts.accounts
  }

  async function ask(workspaceId: string, path = '', body?: object): Promise<JsonRecord> {
    const reply = await fetchImpl(`${localOrigin}/api/publications${path}`, {
      method: body ? 'POST' : 'GET',
      headers: { ...serviceHeaders(localOrigin, workspaceId), 'Content-Type': 'application/json' },
      ...(body ? { body: JSON.stringify(body) } : {}),
      signal: AbortSignal.timeout(REQUEST_LIMIT_MS),
    })
    const answer = recordOf(await reply.json().catch(() => ({})))
    if (!reply.ok) throw new Error(textForm(answer.error))
    return answer
  }

  async function listPublications(workspaceId: string): Promise<Publication[]> {
    const { publications } = await ask(workspaceId)
    return Array.isArray(publications) ? publications : []
  }

  /** Of every brand with an account. A library that was put back may lack one. */
  async function listAllPublications(): Promise<Publication[]> {
    const profiles = await accounts().listAccountProfiles()
    const brands = new Set(['main', ...profiles.map((profile) => profile.workspaceId)])
    const lists = [...brands].map((brand) => listPublications(brand).catch(() => []))
    return (await Promise.all(lists)).flat()
  }

  const findPublication = async (workspaceId: string, id: string) =>
    (await listPublications(workspaceId)).find((publication) => publication.id === id)

  async function openHidden(profile: AccountProfile, platform: AccountPlatform, address: string) {
    if (!profile.partition || profile.platform !== platform) {
      throw new Error('Kontoprofil ist nicht verfügbar.')
    }
    const view = new WebContentsView({
      webPreferences: {
        partition: profile.partition,
        ...SEALED_PAGE,
        disableDialogs: true,
        spellcheck: false,
      },
    })
    // TikTok's list of contents holds only the rows that fit. Planned posts stand first.
    view.setBounds({ x: 0, y: 0, width: 1280, height: 2400 })
    fence(view.webContents, (target) => accountOrigin(platform, target))
    try {
      // One lost connection, as right after sleep, must not pass for an account without the post.
      await loadPlatformPage({ view, platform, url: address, load: loadHidden, attempts: 2 })
      return view
    } catch (error) {
      livePage(view)?.close()
      throw error
    }
  }

  async function withHiddenPage<Result>(
    { profileId, workspaceId, platform, account }: Parameters<ConfirmationViews['withHiddenPage']>[0],
    step: (page: HiddenPage) => Promise<Result>,
    address = `${ACCOUNT_ORIGINS[platform]}/`,
  ): Promise<Result> {
    inProgress++
    let view: WebContentsView | undefined
    try {
      const target = { platform, workspaceId, ...(profileId && { profileId, expectedHandle: account }) }
      view = await openHidden(await accounts().getProfile(target), platform, address)
      return await step({ view, load: loadHidden })
    } finally {
      inProgress--
      livePage(view)?.close()
    }
  }

  const withReader = <Result>(
    account: Parameters<ConfirmationViews['withHiddenPage']>[0],
    step: (page: ReadPage) => Promise<Result>,
    address?: string,
  ) =>
    withHiddenPage(
      account,
      async (page) => {
        const driver = makeDriver(page.view, account.platform)
        try {
          return await step({ ...page, driver })
        } finally {
          await driver.dispose()
        }
      },
      address,
    )

  /** One timer for each key. None keeps the program alive. */
  function plan(key: string, delayMs: number, work: () => Promise<void>): void {
    clearTimeout(timers.get(key))
    const timer = setTimeout(() => {
      timers.delete(key)
      void work()
    }, delayMs)
    timers.set(key, timer.unref())
  }

  function schedulePendingReview(item: PendingReview, attempt = 0): void {
    const { publicationId, url, platform } = item
    const delayMs = timing.pendingReviewDelays[attempt]
    if (!publicationId || !url || platform !== 'tiktok' || delayMs === undefined) return
    plan(`${publicationId}:${url}`, delayMs, async () => {
      const isSettled = !isOccupied() && (await checkPendingReview(item).catch(() => false))
      if (!isSettled) schedulePendingReview(item, attempt + 1)
    })
  }

  /** True when there is nothing left to check. */
  async function checkPendingReview(item: PendingReview): Promise<boolean> {
    const { publicationId, workspaceId, account, caption, url, profileId } = item
    const read = async () => {
      const publication = await findPublication(workspaceId, publicationId)
      if (!publication?.fingerprint) throw new Error('The publication could not be read.')
      const state = publication.channels.tiktok
      const isOpen = state?.status === 'pending-review' && plainUrl(state.url) === plainUrl(url)
      return { isOpen, fingerprint: publication.fingerprint }
    }
    const before = await read()
    if (!before.isOpen) return true
    await accounts().cancelAccountPreflight()
    const isThrough = await withReader(
      { profileId, workspaceId, platform: 'tiktok', account },
      ({ driver }) => isThroughReview(driver, { account, caption, url }),
      STUDIO_CONTENT,
    )
    if (!isThrough) return false
    const after = await read()
    if (!after.isOpen || after.fingerprint !== before.fingerprint) return true
    const verification = {
      source: 'tiktok-studio-row',
      captionMatched: true,
      public: true,
      underReview: false,
    }
    const receipt = receiptFor(item, url, verification)
    const { fingerprint } = after
    await ask(workspaceId, `/${publicationId}/reconcile`, {
      workspaceId,
      fingerprint,
      platform: 'tiktok',
      receipt,
    })
    return true
  }

  interface ReadBackStep {
    attempt?: number
    deferrals?: number
    delayMs?: number | undefined
  }

  function scheduleReadBack(
    item: ReadBack,
    { attempt = 0, deferrals = 0, delayMs }: ReadBackStep = {},
  ): void {
    const { publicationId, platform } = item
    const usualMs = timing.readBackDelays[attempt]
    const isKnown = publicationId && validPlatform(platform)
    if (!isKnown || usualMs === undefined) return
    const waitMs = deferrals > 0 ? timing.deferralMs : (delayMs ?? usualMs)
    plan(`${publicationId}:${platform}`, waitMs, async () => {
      const result = await readBack(item, attempt).catch(() => 'deferred' as const)
      if (result === 'settled') return
      const isPutOff = result === 'deferred' && deferrals < MAX_DEFERRALS
      scheduleReadBack(item, isPutOff ? { attempt, deferrals: deferrals + 1 } : { attempt: attempt + 1 })
    })
  }

  async function readBack(item: ReadBack, attempt: number): Promise<'settled' | 'deferred' | 'not-found'> {
    if (isOccupied()) return 'deferred'
    const { publicationId, workspaceId, platform } = item
    const publication = await findPublication(workspaceId, publicationId)
    const state = publication?.channels[platform]
    const search = state?.status === 'uncertain' ? state.autoConfirm?.status : undefined
    if (!publication?.fingerprint || !search || search === 'stopped') return 'settled'
    if (publication.status === 'publishing' || isOccupied()) return 'deferred'
    const { fingerprint } = publication
    const request = { workspaceId, platform, fingerprint }
    // Several brands may post to the same account.
    const publications = await listAllPublications()
    const known = otherPosts(publications, publication, platform)
    const post = { ...item, known, among: stoodBeforeNext(publications, publication, platform) }
    const found = await withReader(item, (page) => readBackPublishedPost(page, post)).catch(() => undefined)
    if (found) {
      const { source, url } = found
      const verification = { source, captionMatched: true, public: true, underReview: false }
      const receipt = receiptFor(item, url, verification)
      const taken = ask(workspaceId, `/${publicationId}/reconcile`, { ...request, receipt })
      if (await taken.catch(() => undefined)) {
        finished({ publicationId, completed: true }, platform)
        return 'settled'
      }
      // It was found: what is being sent just now must not turn that into nothing.
      if (isOccupied()) return 'deferred'
    }
    if (search === 'not-found') return 'not-found'
    const nextMs = attempt + 1 < timing.looksUntilTold ? timing.readBackDelays[attempt + 1] : undefined
    await ask(workspaceId, `/${publicationId}/auto-confirm`, {
      ...request,
      status: nextMs === undefined ? 'not-found' : 'checking',
      attempts: attempt + 1,
      nextAt: nextMs === undefined ? null : new Date(Date.now() + nextMs).toISOString(),
    }).catch(() => {})
    announce()
    return 'not-found'
  }

  /** An earlier start of the program may have left posts unsettled. */
  async function resume(): Promise<void> {
    let isHeld = false
    for (const publication of await listAllPublications()) {
      isHeld ||= publication.status === 'publishing' && publication.transport === 'desktop'
      for (const platform of ['tiktok', 'instagram'] as const) resumeChannel(publication, platform)
    }
    if (!isHeld || parts.publisher?.isActive()) return
    options.replaceService()
    // Only the new service knows what became of the run.
    plan('resume', timing.deferralMs, () => resume().catch(() => {}))
  }

  function resumeChannel(publication: Publication, platform: AccountPlatform): void {
    const { id, workspaceId = 'main', instagramMediaType } = publication
    const state = publication.channels[platform]
    const { account, caption, profileId } = scopeOf(publication, platform)
    if (!state || !account || !caption) return
    const post = { publicationId: id, workspaceId, profileId, account, caption }
    if (platform === 'tiktok' && state.status === 'pending-review' && state.url) {
      schedulePendingReview({ ...post, platform, url: state.url })
    }
    const { autoConfirm } = state
    if (state.status !== 'uncertain' || !autoConfirm || autoConfirm.status === 'stopped') return
    const startedAt = attemptStart(publication, platform)
    if (autoConfirm.status === 'not-found' && Date.now() - startedAt > SHOWS_WITHIN_MS) return
    const dueMs = Date.parse(autoConfirm.nextAt ?? '') - Date.now()
    const item: ReadBack = {
      ...post,
      platform,
      createdAfter: startedAt - CLOCK_TOLERANCE_MS,
      isReel: platform === 'instagram' && instagramMediaType === 'reel',
      expectedUrl: null,
    }
    scheduleReadBack(item, {
      attempt: Math.min(timing.readBackDelays.length - 1, Number(autoConfirm.attempts) || 0),
      // Once nothing was found, no time is noted: it may have come to light while the program was closed.
      delayMs: Number.isFinite(dueMs) ? Math.max(timing.shortestResumedMs, dueMs) : timing.readBackDelays[0],
    })
  }

  async function linkContext(request: JsonRecord) {
    const { publicationId, platform } = request
    const workspaceId = textForm(request.workspaceId) || 'main'
    if (!/^[\w-]{1,100}$/.test(textForm(publicationId)) || !validPlatform(platform)) {
      throw new Error(t('Dieser Beitrag kann nicht verknüpft werden.'))
    }
    if (isOccupied()) {
      throw new Error(t('Gerade läuft eine Veröffentlichung oder Suche. Versuche es gleich noch einmal.'))
    }
    const publication = await findPublication(workspaceId, textForm(publicationId))
    const state: ChannelState | undefined = publication?.channels[platform]
    if (!publication?.fingerprint || !['uncertain', 'reported'].includes(state?.status ?? '')) {
      throw new Error(t('Dieser Kanal wartet nicht auf einen Nachweis.'))
    }
    const scope = scopeOf(publication, platform)
    if (!scope.account || !scope.caption) {
      throw new Error(t('Für diesen Kanal ist kein Konto gespeichert.'))
    }
    return { ...scope, publicationId: publication.id, workspaceId, platform, publication }
  }

  return {
    isBusy: () => inProgress > 0,
    withHiddenPage: (profile, step) => withHiddenPage(profile, step),

    async unsentOn({ publicationId, workspaceId }, platforms) {
      const publication = await findPublication(workspaceId, publicationId).catch(() => undefined)
      if (!publication) return [...platforms]
      const { channels, resumeChannels }: ResumedPublication = publication
      return platforms.filter(
        (platform) =>
          ['ready', 'blocked'].includes(channels[platform]?.status ?? '') &&
          // The others stay where they stopped.
          (!resumeChannels?.length || resumeChannels.includes(platform)),
      )
    },

    async findPostedByHand({ publicationId, workspaceId }, platform) {
      const publication = await findPublication(workspaceId, publicationId)
      const state = publication?.channels[platform]
      if (!publication || !(state?.earlierPosts || hasWaited(publication))) return undefined
      const publications = await listAllPublications()
      // This run has begun since.
      const createdAfter = missingSince(publication, platform) - CLOCK_TOLERANCE_MS
      // What was settled before is older than anything that is looked for.
      const isOlder = ({ channels }: Publication) =>
        Date.parse(channels[platform]?.updatedAt ?? '') < createdAfter
      const twins = namelessTwins(publications, publication, platform, { isWhole: true }).filter(
        (post) => !isOlder(post),
      )
      // An unclear one may be what shows there, or may not. Those that are surely out are counted below.
      if (twins.some(({ channels }) => channels[platform]?.status !== 'published')) return undefined
      const { account, caption, profileId } = scopeOf(publication, platform)
      const post = {
        platform,
        account,
        caption,
        createdAfter,
        known: otherPosts(publications, publication, platform),
        isWhole: true,
        isReel: platform === 'instagram' && publication.instagramMediaType === 'reel',
        // One look: it has had its time to show.
        timeoutMs: 0,
      }
      const before = twins.length + copiedBefore(publications, publication, platform)
      const found = await withReader({ profileId, workspaceId, platform, account }, async (page) => {
        const newest = await readBackPublishedPost(page, post)
        const known = [...post.known]
        // It is there only if there is one more than the others can be.
        for (let last = newest, left = before; last && left > 0; left--) {
          known.push(last.url)
          last = await readBackPublishedPost(page, { ...post, known })
          if (!last) return undefined
        }
        return newest
      })
      if (!found) return undefined
      const verification = { source: found.source, captionMatched: true, public: true, underReview: false }
      return receiptFor({ account, profileId: null }, found.url, verification)
    },

    async callOff({ publicationId, workspaceId }) {
      await ask(workspaceId, `/${publicationId}/desktop-call-off`, { workspaceId })
    },

    async reportPostedByHand({ publicationId, workspaceId }, platforms) {
      const fingerprint = (await findPublication(workspaceId, publicationId))?.fingerprint
      const confirm = CONFIRMATIONS.postedByHand
      for (const platform of platforms) {
        await ask(workspaceId, `/${publicationId}/manual-report`, {
          workspaceId,
          platform,
          fingerprint,
          confirm,
        })
      }
      announce()
    },

    follow({ pendingReviews, readBacks }) {
      for (const item of pendingReviews) schedulePendingReview(item)
      for (const item of readBacks) scheduleReadBack(item)
    },

    resumeReadBacks: () => void resume().catch(() => {}),

    async recentPosts(request) {
      const context = await linkContext(request)
      await accounts().cancelAccountPreflight()
      const posts = await withReader(context, (page) => listRecentPosts(page, { ...context, limit: 6 }))
      return { posts: posts.map((post) => ({ ...post })) }
    },

    async linkPost(request) {
      const context = await linkContext(request)
      const { publicationId, workspaceId, platform, account, publication } = context
      await accounts().cancelAccountPreflight()
      const { url } = request
      const check = await withReader(context, (page) => verifyLinkedPost(page, { ...context, url }))
      if (!check.verified) return { linked: false, reason: check.reason }
      const { postedAt } = check
      const verification = {
        source: 'linked-post-readback',
        accountMatched: true,
        captionMatched: true,
        ...(postedAt ? { postedAt } : {}),
      }
      try {
        const linked = await ask(workspaceId, `/${publicationId}/link-post`, {
          workspaceId,
          platform,
          fingerprint: publication.fingerprint,
          source: request.source === 'recent' ? 'recent' : 'pasted',
          url,
          receipt: receiptFor({ account, profileId: context.profileId }, check.url, verification),
        })
        finished({ publicationId, completed: true }, platform)
        return { linked: true, publication: linked }
      } catch (error) {
        return { linked: false, reason: 'rejected', error: messageOf(error) }
      }
    },

    end() {
      for (const timer of timers.values()) clearTimeout(timer)
      timers.clear()
    },
  }
}

/** It had stopped, missed its time, or comes from a copy of the library. */
const hasWaited = ({ isOfCopy, resumeImmutable, scheduledAt }: ResumedPublication) =>
  isOfCopy === true || resumeImmutable === true || Date.now() - Date.parse(scheduledAt ?? '') > LATE_MS

/**
 * Whoever posts by hand what was never tried does so once it has missed its time. Many write the same each week: what
 * stood there before is another post, and this one would never go out.
 */
function missingSince(
  { createdAt, scheduledAt, isOfCopy, resumeImmutable, channels }: ResumedPublication,
  platform: AccountPlatform,
): number {
  const wasTried = isOfCopy || resumeImmutable || channels[platform]?.earlierPosts
  return Date.parse((!wasTried && scheduledAt) || createdAt)
}

/** Earlier attempts with the same text look alike, but their posts are spoken for, or stood there before. */
function otherPosts(
  publications: readonly Publication[],
  { id, channels }: Publication,
  platform: AccountPlatform,
): string[] {
  const others = publications.filter((publication) => publication.id !== id)
  const known = others.flatMap((publication) => publication.channels[platform]?.url ?? [])
  return [...known, ...(channels[platform]?.earlierPosts ?? [])]
}

/** Other posts that look the same, and that the platform may have without having named them. */
const namelessTwins = (
  publications: readonly Publication[],
  publication: Publication,
  platform: AccountPlatform,
  options?: { isWhole: boolean },
): Publication[] =>
  lookalikes(publications, publication, platform, options).filter(({ channels }) => {
    const state = channels[platform]
    return mayBeOut(state) && !state?.url
  })

/** In a copy of the library, how many earlier slideshows with the same caption may be out as well. */
function copiedBefore(
  publications: readonly Publication[],
  publication: ResumedPublication,
  platform: AccountPlatform,
): number {
  const { isOfCopy, draftId, createdAt } = publication
  if (!isOfCopy) return 0
  const before = lookalikes(publications, publication, platform, { isWhole: true }).filter(
    (post: ResumedPublication) =>
      post.isOfCopy &&
      post.channels[platform]?.status === 'ready' &&
      post.draftId !== draftId &&
      post.createdAt < createdAt,
  )
  return new Set(before.map((post) => post.draftId)).size
}

function lookalikes(
  publications: readonly Publication[],
  publication: Publication,
  platform: AccountPlatform,
  { isWhole = false } = {},
): Publication[] {
  const { account, caption } = scopeOf(publication, platform)
  // As posts are compared on their own pages: the next one of a series may only say more before it.
  const compared = isWhole ? captionKey(caption) : captionKey(caption).slice(0, 40)
  const looksTheSame = (post: Publication) => {
    const other = scopeOf(post, platform)
    return (
      accountHandle(other.account) === accountHandle(account) && captionKey(other.caption).includes(compared)
    )
  }
  return publications.filter((post) => post.id !== publication.id && looksTheSame(post))
}

/**
 * Whoever posts again soon, with the same caption: the platform may not have named that post, and it isn't this one.
 * None of them can be it where the account couldn't be read in between.
 */
function stoodBeforeNext(
  publications: readonly Publication[],
  publication: Publication,
  platform: AccountPlatform,
): readonly string[] | undefined {
  const sentAt = (post: Publication) => attemptStart(post, platform)
  const [next] = namelessTwins(publications, publication, platform)
    .filter((post) => sentAt(post) > sentAt(publication))
    .sort((a, b) => sentAt(a) - sentAt(b))
  return next && (next.channels[platform]?.earlierPosts ?? [])
}

function scopeOf({ accountTargets, targets, captions }: Publication, platform: AccountPlatform) {
  const target = accountTargets?.[platform]
  return {
    profileId: target?.profileId ?? null,
    account: target?.expectedHandle ?? targets?.[platform] ?? '',
    caption: captions?.[platform] ?? '',
  }
}

function receiptFor(
  { account, profileId }: { account: string; profileId: string | null },
  url: string,
  verification: NonNullable<PlatformReceipt['verification']>,
): PlatformReceipt {
  return {
    confirmed: true,
    account,
    ...(profileId ? { profileId } : {}),
    signal: 'verified-post',
    contentMatched: true,
    url,
    verification,
  }
}
