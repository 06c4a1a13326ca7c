/*
 * Assembles the results state of one workspace from publications, drafts, listings, snapshots,
 * daily histories and the refresh record. Confirmed publications are matched with what the
 * platforms list, by post id or else by time, account and words; a listing that a publication
 * claims disappears from the imported rows. The order matters: deleted posts are forgotten first,
 * then addresses are assigned, and only after that are the remaining listings shown as imported.
 * Scores, series, platform standings and best times are computed from the merged rows. A finished
 * state can be reused until the revision, the connections or the ten-minute slot changes.
 */
import type { JsonRecord } from '../../src/models/core/json.ts'
import { isFiniteNumber } from '../../src/models/core/numbers.ts'
import { oneLine } from '../../src/models/core/text.ts'
import { median, tiktokPostTime } from '../../src/models/discover/outlier-score.ts'
import { medianWithout, withAccountScores } from '../../src/models/results/account-scores.ts'
import { BEST_TIME_SLOTS, type BestTimes, bestPostingTimes } from '../../src/models/results/best-times.ts'
import {
  type HookKind,
  METRIC_KEYS,
  PERIODS,
  PLATFORM_IDS,
  PLATFORM_NAMES,
  type PlatformInfo,
  type PostMetrics,
  type ResultPlatform,
  type ResultPost,
  type ViewsPoint,
} from '../../src/models/results/result-types.ts'
import { isImported } from '../../src/models/results/results-model.ts'
import type { Breakout, ResultsState } from '../../src/models/results/results-state.ts'
import { belongsToWorkspace, type Workspace } from '../../src/models/workspace/workspaces.ts'
import { brandAccountMatch, brandHandles } from './brand-accounts.ts'
import { draftFactsOf, type FormatName, hookPattern } from './draft-facts.ts'
import { type MetricConnection, REQUIRED_METRIC_SCOPES } from './metric-connections.ts'
import { providedMetrics } from './metric-providers.ts'
import { AUTO_REFRESH_MS, isOfAccount, isOfLogin, LIST_SOURCES, MANUAL_REFRESH_MS } from './metric-sync.ts'
import { captionTitle } from './platform-answers.ts'
import {
  attemptedPosts,
  deletedPosts,
  displayablePosts,
  type ListedPublication,
  localPreviewOf,
} from './published-posts.ts'
import {
  type DailyPoint,
  latestByPost,
  type MetricObservation,
  type MetricSnapshot,
  periodBaselines,
  plainHandle,
  type RefreshEntry,
  type StoredSync,
  tiktokHandleFromUrl,
} from './result-records.ts'
import type { ResultStore } from './result-store.ts'

/** Other measured posts of a platform that a publication is compared with. */
const OWN_MIN_POSTS = 5
const WEEK_MS = 604_800_000
/**
 * Bounds two things: how far a listing may lie from a confirmation to be its post, and how much
 * later than the platform's time a stored time must be to give way to it.
 */
const LATE_MS = 3_600_000
/** Nobody posts by hand so soon beside a post of their own. */
const CORRECTED_MS = 120_000
/**
 * Length of the slot in which a built state may be reused, and so also how far ahead build looks
 * for period baselines.
 */
const REMEMBERED_MS = 600_000
const MAX_REMEMBERED = 8

interface BestGroup {
  key: string
  n: number
  medianScore: number | null
  medianViews: number | null
}

/** The interface's answer, with what other readers may want to know. */
interface FullResultsState extends ResultsState {
  tiktokSync: StoredSync | null
  periods: readonly number[]
  bestFormats: BestGroup[]
  bestHooks: BestGroup[]
  autoRefreshMs: number
  manualRefreshMs: number
  minPosts: number
}

interface ResultsStateOptions {
  results: ResultStore
  connections: {
    forPlatform: (workspaceId: string, platform: ResultPlatform) => Promise<MetricConnection | null>
    configured: (platform: ResultPlatform) => boolean
    sandbox: (platform: ResultPlatform) => boolean
  }
  publications: () => readonly ListedPublication[]
  /** What is kept of those that were removed for good. */
  removed: () => readonly ListedPublication[]
  /** Every draft, parsed once and shared. */
  drafts: () => readonly JsonRecord[]
  formatName: FormatName
  brands: () => readonly Workspace[]
  /** Changes with everything that is read here. */
  revision: () => string
  now: () => number
}

/**
 * Calls read at once for every known platform, so the record has no gaps and later lookups need no
 * check.
 */
const perPlatform = <Value>(read: (channel: ResultPlatform) => Value) =>
  Object.fromEntries(PLATFORM_IDS.map((id) => [id, read(id)])) as Record<ResultPlatform, Value>

/**
 * A missing id still gives a key, such as youtube:null, which is why the lookups of listings and
 * series ask for platformId first.
 */
const postKey = (channel: string, platformId: unknown) => `${channel}:${platformId}`

/**
 * Points to this server's own thumbnail route rather than to the platform. The id a/b in workspace
 * x gives id=a%2Fb&workspace=x; for main the workspace is left out. Without a picture, or once
 * archived, the result is null.
 */
function thumbnailPath({ id, workspaceId, thumbnailUrl, archived }: MetricObservation): string | null {
  if (!thumbnailUrl || archived) return null
  const brand = workspaceId === 'main' ? '' : `&workspace=${encodeURIComponent(workspaceId)}`
  return `/api/results/thumbnail?id=${encodeURIComponent(id)}${brand}`
}

/** Whether a platform lists a post by the words of this publication. */
function hasWordsOf(
  { channel, title }: MetricObservation,
  { captions, tiktokTitle }: ListedPublication,
): boolean {
  // Instagram mostly leaves out the "@" before a name.
  const plain = (text: string | null | undefined) => (text ?? '').replaceAll('@', '')
  // Other platforms must match in full: the caption goes through captionTitle, and both sides lose
  // their @ signs before they are compared.
  if (channel !== 'tiktok') return plain(title) === plain(captionTitle(plain(captions?.[channel])))
  // It shows the title, the description or both, cuts what is too long, and has its own way to write hashtags.
  const wordsOf = (text: unknown) => oneLine(text).toLowerCase()
  // Drops a closing ellipsis, in either form, so that a title that was cut can still be the
  // beginning of the full text.
  const listed = wordsOf(title).replace(/ ?(?:…|\.\.\.)$/, '')
  const [heading, caption] = [wordsOf(tiktokTitle), wordsOf(captions?.tiktok)]
  // Heading Neue Serie and caption Teil 1 are also tried as one text, which is what a listing cut
  // to "neue serie teil" matches. An empty listing would be a beginning of every text, so it only
  // matches a publication whose heading or caption is empty.
  return [heading, caption, `${heading} ${caption}`].some((text) =>
    listed ? text.startsWith(listed) : text === '',
  )
}

/**
 * The account under each of its names. TikTok's statistics page tells nothing else of it, and lists its latest posts
 * alone: whoever has listed one of them before is the same account.
 */
function namesakesOf(accountId: string, observations: readonly MetricObservation[]): ReadonlySet<string> {
  const read = observations.filter(({ source }) => source === 'tiktok-studio')
  const accounts = new Set([accountId])
  // Widens the set until a round adds no account. If a listed posts 1 and 2, b 2 and 3, c 3 and 4,
  // then starting from c the first round adds b through post 3, the second adds a through post 2,
  // and the third ends it.
  for (let known = 0; known < accounts.size; ) {
    known = accounts.size
    const posts = new Set(read.filter((each) => accounts.has(each.accountId)).map((each) => each.platformId))
    for (const each of read) if (posts.has(each.platformId)) accounts.add(each.accountId)
  }
  return accounts
}

/** The newer side's number counts; what it doesn't know, the older side may. */
function mergeObservation(row: ResultPost, observation: MetricObservation): ResultPost {
  const { metrics: listed, observedAt, source, channel, isShort, reach, mediaType } = observation
  // ISO timestamps compare as text; on a tie the row keeps precedence.
  const isNewer = !row.observedAt || observedAt > row.observedAt
  const [first, second] = isNewer ? [listed, row.metrics] : [row.metrics, listed]
  // Decided metric by metric: newer views of 120 replace 100, a null takes the older 100, and a 0
  // counts as known because ?? passes over null and undefined only.
  const merged = Object.fromEntries(
    METRIC_KEYS.map((key) => [key, first?.[key] ?? second?.[key] ?? null]),
  ) as PostMetrics
  const isKnown = Object.values(merged).some((value) => value !== null)
  const { publishedAt } = observation
  // A stored time of 14:00 gives way to the platform's 12:30, as 90 minutes exceed the hour;
  // against 13:20 it stays. A time that can't be parsed yields NaN, the comparison is false, and
  // the stored one stays.
  const isConfirmedLate = Date.parse(row.publishedAt ?? '') - Date.parse(publishedAt ?? '') > LATE_MS
  return {
    ...row,
    // An unclear post may be found days later; it went out when the platform says.
    ...(isConfirmedLate ? { publishedAt } : {}),
    thumbnail: row.thumbnail ?? thumbnailPath(observation),
    ...(channel === 'youtube' ? { isShort: isShort === true } : {}),
    ...(channel === 'instagram' ? { reach: reach ?? null, mediaType: mediaType ?? null } : {}),
    metrics: isKnown ? merged : (row.metrics ?? listed ?? null),
    ...(isNewer ? { observedAt, source: source || LIST_SOURCES[channel] } : {}),
  }
}

/**
 * Imported rows carry no score, so the best formats and hooks further down rest on publications
 * alone.
 */
function importedRow(observation: MetricObservation, brandAccount: boolean | null): ResultPost {
  // Takes out the platform's picture address, which the answer replaces with a path on this
  // server.
  const { thumbnailUrl: _address, ...shown } = observation
  const { channel, accountId, platformId, handle, source } = observation
  return {
    ...shown,
    thumbnail: thumbnailPath(observation),
    external: true,
    origin: 'imported',
    confirmed: false,
    measurable: true,
    stableKey: `external:${channel}:${accountId}:${platformId}`,
    publicationId: null,
    accountKey: accountId,
    expectedHandle: handle || null,
    source: source || LIST_SOURCES[channel],
    brandAccount,
    score: null,
    scoreReason: 'imported',
    baselineN: 0,
    medianViews: null,
  } as ResultPost
}

/** Publications compared with each other only. People see the account's score, which the interface computes. */
function ownScores(rows: readonly ResultPost[]): Map<string, Partial<ResultPost>> {
  const viewsOf = perPlatform((channel) =>
    rows
      .filter((row) => row.channel === channel)
      .map((row) => row.metrics?.views)
      .filter(isFiniteNumber)
      .sort((a, b) => a - b),
  )
  const scoreOf = ({ channel, metrics }: ResultPost): Partial<ResultPost> => {
    const all = viewsOf[channel]
    const views = metrics?.views
    const isMeasured = isFiniteNumber(views)
    // A measured post is not compared with itself. With views of 10, 20, 30, 40, 50 and 300, the
    // last has five others with a median of 30 and scores 10; with only five measured posts each
    // has four others and gets few-posts.
    const baselineN = all.length - (isMeasured ? 1 : 0)
    const medianViews = baselineN === 0 ? null : isMeasured ? medianWithout(all, views) : median(all)
    const known = { baselineN, medianViews }
    if (baselineN < OWN_MIN_POSTS) return { ...known, scoreReason: 'few-posts' }
    if (!isMeasured) return { ...known, scoreReason: 'no-views' }
    if (!medianViews) return { ...known, scoreReason: 'zero-median' }
    return { ...known, score: views / medianViews, scoreReason: '' }
  }
  // Rows without metrics are left out, and build gives them no-data instead.
  return new Map(rows.filter(({ metrics }) => metrics).map((row) => [row.stableKey, scoreOf(row)]))
}

function bestGroups(
  rows: readonly ResultPost[],
  keyOf: (row: ResultPost) => string | null | undefined,
  { min = 2 } = {},
): BestGroup[] {
  const groups = new Map<string, ResultPost[]>()
  for (const row of rows) {
    const key = keyOf(row)
    if (!key || !isFiniteNumber(row.score) || row.score <= 0) continue
    const group = groups.get(key)
    if (group) group.push(row)
    else groups.set(key, [row])
  }
  return [...groups]
    .filter(([, members]) => members.length >= min)
    .map(([key, members]) => ({
      key,
      n: members.length,
      medianScore: median(members.map(({ score }) => score)),
      medianViews: median(members.map(({ metrics }) => metrics?.views)),
    }))
    .sort((a, b) => (b.medianScore ?? 0) - (a.medianScore ?? 0))
    .slice(0, 5)
}

/** How the views grew: every measurement, and each further day that is known. */
function viewsSeries(snapshots: readonly MetricSnapshot[], points: readonly DailyPoint[]): ViewsPoint[] {
  // A day with a snapshot takes no daily point, so the same day's number isn't drawn twice.
  const days = new Set(snapshots.map(({ observedAt }) => observedAt.slice(0, 10)))
  const measured = snapshots.map(({ observedAt: at, metrics }) => ({ at, views: metrics.views }))
  const daily = points.filter(({ day }) => !days.has(day)).map(({ at, views }) => ({ at, views }))
  return [...measured, ...daily]
    .filter((point): point is ViewsPoint => point.views !== null)
    .sort((a, b) => (a.at < b.at ? -1 : 1))
}

/** The newest attempt tells how a platform stands; a later success clears an older failure. */
function platformStatus(
  connection: MetricConnection | null,
  sync: StoredSync | null,
  refresh: RefreshEntry | null,
  lastOkAt: string | null,
): NonNullable<PlatformInfo['status']> {
  if (!connection) return 'not-connected'
  if (connection.status === 'reauth') return 'reauth'
  const attempts = [
    ...(sync ? [{ status: sync.status, at: sync.at }] : []),
    ...(refresh ? [{ status: refresh.status, at: refresh.errorAt ?? refresh.at ?? '' }] : []),
  ].sort((a, b) => (a.at < b.at ? 1 : -1))
  // With a sync error at 10:00 and a good refresh at 11:00 the refresh decides and the platform is
  // ok; the other way round it reads error. Any other status falls through to whether a success is
  // known.
  const newest = attempts[0]?.status
  if (newest === 'reauth' || newest === 'rate-limited' || newest === 'error') return newest
  return lastOkAt ? 'ok' : 'never-synced'
}

/** The few best hours, of one platform or of all. Looking up local hours is slow, so that is done once. */
function bestOf(times: BestTimes, channel?: ResultPlatform): BestTimes {
  const { slots, byChannel } = times
  if (!channel) return { ...times, slots: slots.slice(0, BEST_TIME_SLOTS) }
  const measured = byChannel[channel]
  // Filters before cutting, so a platform gets its own best slots even when none of them is among
  // the best overall.
  return {
    ...times,
    slots: slots.filter((slot) => slot.channel === channel).slice(0, BEST_TIME_SLOTS),
    measured: measured ?? 0,
    byChannel: measured === undefined ? {} : { [channel]: measured },
  }
}

/** What the present sign-in has to answer for. */
function refreshOf(
  entry: RefreshEntry | undefined,
  connection: MetricConnection | null,
): RefreshEntry | null {
  if (!entry || !isOfAccount(entry, connection)) return null
  const { login: _login, accountId: _account, ...told } = entry
  // An error belongs to the sign-in that met it. After a new login to the same account only the
  // last success is kept, and without one there is null.
  if (isOfLogin(entry, connection)) return told
  const { at, saved } = told
  return at ? { at, status: 'ok', ...(saved !== undefined && { saved }) } : null
}

function newestFirst({ publishedAt: a }: ResultPost, { publishedAt: b }: ResultPost): number {
  if (a === b) return 0
  return (a ?? '') < (b ?? '') ? 1 : -1
}

function latest(times: readonly (string | null | undefined)[]): string | null {
  return times.reduce<string | null>((newest, time) => (time && time > (newest ?? '') ? time : newest), null)
}

/** Everything that the results screen shows, put together from what is stored. */
export function createResultsState({
  results,
  connections,
  publications,
  removed,
  drafts,
  formatName,
  brands,
  revision,
  now,
}: ResultsStateOptions) {
  // An entry exactly seven days old still counts; one whose time can't be parsed drops out, since
  // NaN fails the comparison.
  const recentBreakouts = (workspaceId: string, ms = now()): Breakout[] =>
    (results.refreshRecord(workspaceId).breakouts?.recent ?? []).filter(
      ({ at }) => ms - Date.parse(at) <= WEEK_MS,
    )

  const remembered = new Map<string, { version: string; state: FullResultsState }>()

  /** Open pages ask every half minute, and mostly nothing has changed. */
  async function state(workspaceId: string, { timeZone = 'UTC' } = {}): Promise<FullResultsState> {
    // A lookup that fails counts as no connection, so one platform can't spoil the whole state.
    // The result keeps the order of PLATFORM_IDS, on which build relies to find each connection.
    const found = await Promise.all(
      PLATFORM_IDS.map((id) => connections.forPlatform(workspaceId, id).catch(() => null)),
    )
    // Nothing is awaited from here on, so the revision and the data that build reads belong
    // together.
    const ms = now()
    // Posts grow old without anybody writing.
    const version = `${revision()} ${Math.floor(ms / REMEMBERED_MS)} ${JSON.stringify(found)}`
    const key = `${workspaceId} ${timeZone}`
    const known = remembered.get(key)
    // Only now is renewed. The posts array stays the very same object, by which the routes
    // recognise an unchanged version.
    if (known?.version === version) return { ...known.state, now: new Date(ms).toISOString() }
    const fresh = build(workspaceId, timeZone, found, ms)
    remembered.set(key, { version, state: fresh })
    // A Map lists keys by first insertion and storing a key again doesn't move it, so a ninth key
    // pushes out the one that was added first, not the one used least.
    for (const oldest of remembered.keys()) {
      if (remembered.size <= MAX_REMEMBERED) break
      remembered.delete(oldest)
    }
    return fresh
  }

  function build(
    workspaceId: string,
    timeZone: string,
    found: readonly (MetricConnection | null)[],
    ms: number,
  ): FullResultsState {
    const connectionOf = perPlatform((channel) => found[PLATFORM_IDS.indexOf(channel)] ?? null)
    // Empty for a platform without a connection. That can't match a listing, because observations
    // without an account are dropped below.
    const accountOf = (channel: ResultPlatform) => String(connectionOf[channel]?.accountId ?? '')
    /** A brand may have several accounts, or have left one since. Early posts don't say which one they went to. */
    function accountName({ channel, accountKey }: ResultPost): Pick<ResultPost, 'accountName'> {
      const names = connectionOf[channel]?.accountNames
      // Rows with no account key, or with legacy, get no name; a key that the connection doesn't
      // know falls back to the platform's name.
      const isKnown = names && accountKey && accountKey !== 'legacy'
      return isKnown ? { accountName: names[accountKey] ?? PLATFORM_NAMES[channel] } : {}
    }

    const published = publications()
    const byPublication = new Map(published.map((publication) => [publication.id, publication]))
    const snapshots = results.snapshots(workspaceId)
    const newest = latestByPost(snapshots)
    const draftById = new Map(drafts().map((draft) => [draft.id, draft]))
    const record = results.refreshRecord(workspaceId)

    const observations = results.observations(workspaceId).filter(({ accountId }) => accountId)
    const tiktokAccounts = namesakesOf(accountOf('tiktok'), observations)
    // The sort below uses this to put the preferred listing last, as a Map keeps the last entry of
    // a key: current over archived, then connected over other accounts, then newer over older.
    const isConnected = ({ channel, accountId }: MetricObservation) =>
      channel === 'tiktok' ? tiktokAccounts.has(accountId) : accountId === accountOf(channel)
    /**
     * Of every account: a brand may have two on a channel, and only the one read last counts as connected. What its
     * platform lists no more still has the last numbers of a post from here.
     */
    const listings = new Map(
      observations
        .toSorted(
          (a, b) =>
            Number(!a.archived) - Number(!b.archived) ||
            Number(isConnected(a)) - Number(isConnected(b)) ||
            (a.observedAt < b.observedAt ? -1 : 1),
        )
        .map((observation) => [postKey(observation.channel, observation.platformId), observation]),
    )
    const deleted = deletedPosts([...published, ...removed()], workspaceId)
    function forget({ channel, platformId, reportedAt }: (typeof deleted)[number]): void {
      const key = postKey(channel, platformId)
      // Whatever the platform has listed since is still there.
      if ((listings.get(key)?.observedAt ?? '') <= reportedAt) listings.delete(key)
    }
    // Has to run before timed is built, or a post that is gone could still be matched with a
    // publication.
    deleted.forEach(forget)
    const confirmed = displayablePosts(published, workspaceId)
    // Keys that are taken. withAddress adds to them, so no listing goes to two publications.
    const known = new Set(confirmed.map(({ channel, platformId }) => postKey(channel, platformId)))
    // If no time can be read, at is NaN, its distance is NaN too, and the post is never near
    // anything.
    const timed = [...listings].map(([key, listed]) => ({
      key,
      listed,
      at: tiktokPostTime(listed.platformId, ms) ?? Date.parse(listed.publishedAt ?? ''),
      handle: tiktokHandleFromUrl(listed.url) ?? listed.handle,
    }))
    // The profile is part of the name, so the same handle under two profiles stays apart.
    const nameOf = (channel: string, profile: string | null, handle: string | null | undefined) =>
      `${channel} ${profile} ${plainHandle(handle)}`
    /** Every name that the account of a profile has had: platforms list its earlier posts under the present one. */
    const names = new Set(
      [...confirmed, ...deleted].map((row) => nameOf(row.channel, row.accountKey, row.expectedHandle)),
    )
    const { profileId, handle: presentName } = connectionOf.tiktok ?? {}
    if (profileId) names.add(nameOf('tiktok', profileId, presentName))
    /** By the account's id, which outlasts its names. */
    const namesOf = new Map<string, Set<string>>()
    const addName = (accountId: string, handle: string | null) =>
      namesOf.set(accountId, (namesOf.get(accountId) ?? new Set()).add(plainHandle(handle)))
    // Names are gathered from listings, connections and, last, publications already matched by id;
    // all three must be in before listingOf runs, as isAccountOf reads them.
    for (const { listed, handle } of timed) addName(listed.accountId, handle)
    for (const connection of found) {
      if (connection?.accountId && connection.handle) addName(connection.accountId, connection.handle)
    }
    // Ties an earlier name to the account. If a post sent as alt is listed by account 7, now
    // called neu, then 7 holds both names, and other posts sent as alt by that profile find its
    // listings.
    for (const { channel, platformId, expectedHandle } of confirmed) {
      const listed = listings.get(postKey(channel, platformId))
      if (listed && expectedHandle) addName(listed.accountId, expectedHandle)
    }
    const isAccountOf = (
      { channel, accountKey }: (typeof confirmed)[number],
      { accountId }: MetricObservation,
    ) => [...(namesOf.get(accountId) ?? [])].some((name) => names.has(nameOf(channel, accountKey, name)))
    /** Platforms often confirm a post without its address. Its account lists it, and would show it a second time. */
    function listingOf(row: (typeof confirmed)[number]) {
      // A post that has its id needs no search, and without the publication there are no words to
      // compare.
      const publication = byPublication.get(row.publicationId)
      if (row.platformId || !publication) return undefined
      const confirmedAt = Date.parse(row.publishedAt ?? '')
      const distanceOf = ({ at }: (typeof timed)[number]) => Math.abs(at - confirmedAt)
      const near = timed
        .filter(
          (candidate) =>
            distanceOf(candidate) < LATE_MS &&
            !known.has(candidate.key) &&
            candidate.listed.channel === row.channel &&
            isAccountOf(row, candidate.listed),
        )
        .sort((a, b) => distanceOf(a) - distanceOf(b))
      const same = near.find(({ listed }) => hasWordsOf(listed, publication))
      if (same) return { ...same, distance: distanceOf(same) }
      // Its words may have been corrected there since. Whoever still has theirs chooses first.
      const corrected = near.find((candidate) => distanceOf(candidate) < CORRECTED_MS)
      // The added hour ranks a corrected match behind all those with the same words: one 10
      // seconds away counts 3,610,000, while the same words 50 minutes away count 3,000,000.
      return corrected && { ...corrected, distance: LATE_MS + distanceOf(corrected) }
    }
    function withAddress<Row extends (typeof confirmed)[number]>(row: Row): Row {
      // Searches again rather than using the earlier result, since a closer post may have taken
      // that listing meanwhile.
      const found = listingOf(row)
      if (!found) return row
      known.add(found.key)
      const { platformId, url } = found.listed
      return { ...row, platformId, url, measurable: true }
    }
    // Of several with the same words, one may be gone, and must not take the numbers of another.
    const distances = new Map(confirmed.map((row) => [row, listingOf(row)?.distance ?? 0]))
    // Distances were taken before any search had claimed a listing. The closest matches choose
    // first; posts without a match count 0 and go ahead of them, which costs nobody a listing.
    const addressed = confirmed
      .toSorted((a, b) => distances.get(a)! - distances.get(b)!)
      .map((row) => withAddress(row))
    // Each post that is still there has found its own by now.
    for (const row of deleted) if (!row.platformId) forget(withAddress(row))
    const receipts = addressed.map((row): ResultPost => {
      const key = postKey(row.channel, row.platformId)
      const snapshot = newest.get(key)
      const draft = draftById.get(row.draftId)
      const observation = row.platformId ? listings.get(key) : undefined
      const base: ResultPost = {
        ...row,
        ...draftFactsOf(belongsToWorkspace(draft, workspaceId) ? draft : null, formatName),
        hookKind: hookPattern(row.hook),
        origin: 'radarez',
        brandAccount: true,
        thumbnail: localPreviewOf(byPublication.get(row.publicationId) ?? {}, row.channel),
        metrics: snapshot?.metrics ?? null,
        observedAt: snapshot?.observedAt ?? null,
        source: snapshot?.source ?? null,
      }
      return observation ? mergeObservation(base, observation) : base
    })
    // Done only after the receipts have read their listings. What remains belongs to no
    // publication and can be shown as imported.
    for (const { channel, platformId } of receipts) listings.delete(postKey(channel, platformId))

    // Archived listings and those of other accounts only lent their numbers to publications above.
    const allImported = [...listings.values()].filter((each) => !each.archived && isConnected(each))
    const handles = brandHandles(published)
    const brandById = new Map(brands().map((brand) => [brand.id, brand]))
    const brandOf = perPlatform((channel) => {
      const connection = connectionOf[channel]
      if (!connection) return null
      const own = allImported.filter((observation) => observation.channel === channel)
      return brandAccountMatch({
        workspaceId,
        channel,
        connection,
        handles,
        imported: own,
        brands: brandById,
      })
    })

    // A renamed account begins new histories; its posts keep their ids.
    const historiesOf = Map.groupBy(results.histories(workspaceId), ({ channel, platformId }) =>
      postKey(channel, platformId),
    )
    const snapshotsOf = Map.groupBy(snapshots, ({ channel, platformId }) => postKey(channel, platformId))
    const scores = ownScores(receipts)
    const rows = [
      ...receipts.map((row) => ({
        ...row,
        score: null,
        scoreReason: 'no-data' as const,
        baselineN: 0,
        medianViews: null,
        ...scores.get(row.stableKey),
      })),
      ...allImported.map((each) => importedRow(each, brandOf[each.channel]?.match ?? null)),
    ]
    const posts = rows
      .map((row): ResultPost => {
        const key = postKey(row.channel, row.platformId)
        const points = historiesOf.get(key)?.flatMap((history) => history.points) ?? []
        const series = viewsSeries((row.platformId && snapshotsOf.get(key)) || [], points)
        const present = periodBaselines(points, row.publishedAt, ms)
        // Somebody who is shown this state later may count a post to the period before already.
        const soon = periodBaselines(points, row.publishedAt, ms + REMEMBERED_MS)
        // Where both know a period, the present value wins; soon only adds what will be due within
        // the next ten minutes.
        const periodBaseline = present || soon ? { ...soon, ...present } : null
        return { ...row, ...accountName(row), series, periodBaseline }
      })
      .sort(newestFirst)

    const sync = perPlatform((channel): StoredSync | null => {
      const entry = record.sync?.[channel] ?? (channel === 'tiktok' ? record.tiktokSync : undefined)
      if (!entry || !connectionOf[channel] || String(entry.accountId ?? '') !== accountOf(channel))
        return null
      const { login: _login, ...told } = entry
      // Entries without okAt are dated by their own time if they succeeded.
      const okAt = entry.okAt ?? (entry.status === 'ok' ? entry.at : null)
      if (isOfLogin(entry, connectionOf[channel])) return { ...told, okAt }
      // Under another login of the same account a failure is no longer told, but an earlier
      // success still is.
      return okAt ? { ...told, status: 'ok', code: null, at: okAt, okAt } : null
    })
    const platforms = perPlatform((channel) => {
      const connection = connectionOf[channel]
      const own = posts.filter((post) => post.channel === channel)
      const receiptRows = own.filter((post) => !isImported(post))
      const viewsIn = (list: readonly ResultPost[]) =>
        list.map(({ metrics }) => metrics?.views).filter(isFiniteNumber)
      const ownViews = viewsIn(receiptRows)
      const lastRefresh = refreshOf(record.platforms[channel], connection)
      const lastOkAt = latest([sync[channel]?.okAt, lastRefresh?.status === 'ok' ? lastRefresh.at : null])
      const provides = providedMetrics(channel, connection)
      const scopes = connection?.scopes ?? []
      const needed = REQUIRED_METRIC_SCOPES[channel]
      // minPostsReached asks for more than five, because a post isn't compared with itself: six
      // are needed for five others. scopeMissing stays empty when no scopes are known, as nothing
      // can be concluded then.
      return {
        connected: connection !== null,
        configured: connections.configured(channel) || connection?.source === 'tiktok-studio',
        source: connection?.source ?? null,
        status: platformStatus(connection, sync[channel], lastRefresh, lastOkAt),
        handle: connection?.handle || null,
        displayName: connection?.displayName || null,
        provides,
        missing: METRIC_KEYS.filter((key) => !provides.includes(key)),
        brand: brandOf[channel],
        sandbox: connection !== null && connections.sandbox(channel),
        scopeMissing: scopes.length > 0 ? needed.filter((scope) => !scopes.includes(scope)) : [],
        connectedAt: connection?.connectedAt ?? null,
        posts: own.length,
        postsRadarez: receiptRows.length,
        postsImported: own.length - receiptRows.length,
        measured: viewsIn(own).length,
        measuredOwn: ownViews.length,
        medianViews: median(ownViews),
        medianViewsAll: median(viewsIn(own)),
        lastRefresh,
        sync: sync[channel],
        lastOkAt,
        minPostsReached: ownViews.length > OWN_MIN_POSTS,
      }
    })

    // Leaves out accounts known not to be the brand's; null, where that is unclear, stays in.
    const scored = withAccountScores(
      posts.filter(({ brandAccount }) => brandAccount !== false),
      ms,
    )
    // No limit here, because bestOf cuts the list for each platform; a cut beforehand could leave
    // a platform without slots.
    const allTimes = bestPostingTimes(scored, { timeZone, limit: Number.POSITIVE_INFINITY })
    return {
      posts,
      attempted: attemptedPosts(published, workspaceId),
      platforms,
      sync,
      tiktokSync: sync.tiktok,
      lastSyncAt: latest(PLATFORM_IDS.map((id) => platforms[id].lastOkAt)),
      now: new Date(ms).toISOString(),
      periods: PERIODS,
      breakouts: recentBreakouts(workspaceId, ms),
      bestFormats: bestGroups(posts, ({ format }) => format),
      bestHooks: bestGroups(posts, ({ hook }): HookKind | null => hookPattern(hook)),
      bestTimes: bestOf(allTimes),
      bestTimesByChannel: perPlatform((channel) => bestOf(allTimes, channel)),
      autoRefreshMs: AUTO_REFRESH_MS,
      manualRefreshMs: MANUAL_REFRESH_MS,
      minPosts: OWN_MIN_POSTS,
    }
  }

  return { state, recentBreakouts }
}
