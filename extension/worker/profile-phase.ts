/*
 * Works through the creators in state.handles and turns what their profiles show into view counts
 * for known candidates and, for research, into further candidates. visitProfiles drives the loop;
 * a visit takes its readings from what the service already knows or from the page, merges them
 * into state.candidates, then moves state.profileIndex on and persists. That index is the shared
 * cursor: a run that breaks off inside a visit meets the same creator again. Profiles that show no
 * posts take a failure path, which can end the visits by moving the cursor itself.
 */
import { type JsonRecord, recordOf } from '../../src/models/core/json.ts'
import { textForm } from '../../src/models/core/text.ts'
import { canonicalPostKey, isExcludedCreator, postIdentity } from '../../src/models/research/metrics.ts'
import { classifyRelevance } from '../../src/models/research/relevance.ts'
import type { ProfileState } from './page-programs.ts'
import { TIKTOK_ORIGIN } from './page-reader.ts'
import type { Run } from './research-run.ts'
import {
  boundedCandidates,
  type Candidate,
  handleOf,
  isFromData,
  isRelevant,
  mergeReading,
  type ProfileFailure,
  postIdOf,
  RESEARCH_RESULT_TARGET,
  type RunState,
  resultsOf,
  selectionThreshold,
  viewStats,
  viewsOf,
} from './run-state.ts'
import { updateNoGrowthNoMovePasses } from './search-phase.ts'
import { humanPause } from './worker-session.ts'

/**
 * Failures in a row, not in total: a profile that shows posts, or says why it has none, sets the
 * count back to 0.
 */
const PROFILE_FAILURE_STOP = 4
const MOST_STORED_FAILURES = 40
const MOST_PASSES = 5
/** So many of a creator's latest posts say what the creator usually reaches. */
const ENOUGH_BASELINE = 10
/** A pasted post stands alone: its creator is measured more thoroughly. */
const ENOUGH_LINK_BASELINE = 20
const MOST_NEW_OF_ONE_PROFILE = 16

/** Visits creators until there is something worth a closer look, or nobody is left. */
export async function visitProfiles(run: Run): Promise<void> {
  const { kind, state } = run
  const threshold = selectionThreshold(run.job)
  // A candidate with unknown views isn't in this set, so it counts as new once a visit confirms
  // enough of them: with a threshold of 50,000, a post that goes from null to 80,000 ends the
  // round.
  const qualifiedBefore = new Set(
    state.candidates.filter((post) => qualifies(post, threshold)).map((post) => postIdentity(post.url)),
  )
  const firstIndex = state.profileIndex
  while (state.profileIndex < state.handles.length) {
    await run.checkpoint()
    await visitCreator(run, state.handles[state.profileIndex]!)
    if (kind !== 'research' || state.candidates.some(isFromData)) continue
    // Without a newly qualifying post, two creators visited in this call and one known view count
    // are enough to return.
    const isWorthwhile =
      hasNewQualifyingCandidate(state.candidates, qualifiedBefore, threshold) ||
      (state.profileIndex - firstIndex >= 2 && viewStats(state.candidates).known > 0)
    if (isWorthwhile) return
  }
}

/**
 * Unknown views become -1 and miss a threshold of 0, which a counted 0 meets.
 */
const qualifies = (post: Candidate, minViews: number): boolean =>
  isRelevant(post) && (viewsOf(post) ?? -1) >= minViews

export function hasNewQualifyingCandidate(
  candidates: readonly Candidate[],
  previousKeys: ReadonlySet<string>,
  minViews: number,
): boolean {
  return candidates.some((post) => qualifies(post, minViews) && !previousKeys.has(postIdentity(post.url)))
}

/** What the visit of one creator has shown. */
interface Visit {
  /** The latest reading of each post. */
  readings: Map<string, Candidate>
  /**
   * Filled for research only, pass after pass, so the same post can stand here several times.
   */
  posts: Candidate[]
}

async function visitCreator(run: Run, handle: string): Promise<void> {
  const { kind, state, job } = run
  const wanted = state.candidates.filter((post) => handleOf(post.url) === handle)
  const known = kind === 'research' ? await knownProfile(run, handle, wanted) : null
  const visit = known ?? (await readProfile(run, handle, wanted))

  state.candidates = state.candidates.map((post) => {
    const reading = visit.readings.get(postIdentity(post.url))
    return reading ? mergeReading(post, reading) : post
  })
  if (kind === 'research') {
    // Needs the pool as merged above. Excluded ids become strings because a Set tells 73 from
    // '73', and the ids from addresses are text.
    const added = expandProfileCandidates(visit.posts, {
      keyword: job.keyword,
      existing: state.candidates,
      excludedIds: new Set((job.excludePostIds ?? []).map(String)),
    })
    if (added.length > 0) state.candidates = boundedCandidates([...state.candidates, ...added])
  }
  // Not reached when the visit hands over or its page fails to load, so the index then stays on
  // this creator.
  state.profileIndex++
  await run.persist()

  const results = resultsOf(run)
  const { known: measured, above50k, above1m } = viewStats(results)
  await run.report(
    `${measured} Treffer mit bestätigten Views · ${above50k} ab 50.000 · ${above1m} ab 1 Mio. · Profil ${state.profileIndex}/${state.handles.length}.`,
    {
      measured,
      candidates: results.length,
      phase: 'profiles',
      current: state.profileIndex,
      total: state.handles.length,
      viewsKnown: measured,
      viewsAtLeast50k: above50k,
      viewsAtLeast1m: above1m,
    },
  )
}

/** A creator whom an earlier search has measured is spared the visit. */
async function knownProfile(
  { bridge }: Run,
  handle: string,
  wanted: readonly Candidate[],
): Promise<Visit | null> {
  // A service that fails to answer counts as one that knows nothing: the map stays empty and the
  // profile is read as usual.
  const answer = await bridge.known({ handle, urls: wanted.map(({ url }) => url) }).catch(() => null)
  const known = new Map(
    Object.entries(recordOf(answer?.known)).map(([url, reading]) => [postIdentity(url), recordOf(reading)]),
  )
  // One known post is enough to spare the visit; wanted posts missing from the answer keep the
  // values they have.
  if (known.size === 0) return null
  const readings = new Map<string, Candidate>()
  for (const post of wanted) {
    const key = postIdentity(post.url)
    const reading = known.get(key)
    if (!reading) continue
    readings.set(key, {
      url: post.url,
      views: reading.views,
      raw: {
        // What was found out about the post still holds.
        ...recordOf(post.raw),
        metricKind: 'profile-views',
        viewMetricKind: 'profile-grid',
        viewObservedAt: reading.observedAt,
        knownFromEarlierSearch: true,
      },
    })
  }
  return { readings, posts: [] }
}

/**
 * Each pass waits for cards, captures them and decides whether to go on. Research reads the latest
 * posts first and then, if the tab can be clicked, the popular ones; other kinds stay with the
 * latest and keep only the wanted posts.
 */
async function readProfile(run: Run, handle: string, wanted: readonly Candidate[]): Promise<Visit> {
  const { job, kind, state, tab, reader } = run
  const { sleep } = run.timing
  await reader.navigate(tab, `${TIKTOK_ORIGIN}/@${handle}`, 900)
  const visit: Visit = { readings: new Map(), posts: [] }
  const isTopic = kind === 'research'
  let isPopular = false
  let baseline = 0
  let stagnant = 0
  let stuck = 0
  let moved = true
  // Two passes in a row without a new post end a research visit. Other kinds scroll on, since a
  // wanted post may stand further down, until another check below ends the loop.
  for (let pass = 0; pass < MOST_PASSES && !(isTopic && stagnant >= 2); pass++) {
    await run.checkpoint()
    const page = await reader.waitForProfileCards(tab)
    if (page.blocked) return run.handOver(page.reason)
    if (page.posts.length === 0) {
      await noteFailure(run, handle, page.profileState)
      return visit
    }
    // Cards have shown, so earlier failures no longer form a row, and a later failure of this
    // creator counts as its first.
    delete state.profileLoadFailure
    state.consecutiveProfileFailures = 0

    const only = isTopic ? undefined : wanted.map(({ url }) => url)
    // Only the latest posts, in their own order, say what a creator usually reaches.
    const capture = await reader.capture(tab, job.keyword, 'none', only, { baseline: !isPopular })
    if (capture.blocked) return run.handOver(capture.reason)
    const sample = recordOf(capture.account?.raw).baselineSample
    const rows = Array.isArray(sample) ? sample.length : 0
    // The popular grid is captured without a baseline and gives 0 rows; the maximum keeps, say,
    // the 12 that the latest posts gave.
    baseline = Math.max(baseline, rows)

    const keysBefore = visit.readings.size
    for (const post of capture.posts) visit.readings.set(postIdentity(post.url), post)
    if (isTopic) visit.posts.push(...capture.posts)
    const growth = visit.readings.size - keysBefore
    stagnant = growth === 0 ? stagnant + 1 : 0
    // Here moved still tells of the scroll before this pass; the next one comes further down.
    stuck = updateNoGrowthNoMovePasses(stuck, growth, moved)

    let showsPopular = false
    if (isTopic && pass === 0 && (await reader.clickProfilePopular(tab))) {
      isPopular = true
      showsPopular = true
      await sleep(450)
      const popular = await reader.waitForRenderedContent(tab, false, 'profile')
      if (popular.blocked) return run.handOver(popular.reason)
    }

    const isMeasured = wanted.every((post) => {
      const reading = visit.readings.get(postIdentity(post.url))
      return reading !== undefined && viewsOf(reading) !== null
    })
    // No reading would follow another scroll.
    if (pass === MOST_PASSES - 1) break
    if (isTopic && pass >= 1 && isMeasured && baseline >= ENOUGH_BASELINE) break
    if (!isTopic && isMeasured && (kind !== 'link' || rows >= ENOUGH_LINK_BASELINE)) break
    if (!showsPopular) {
      moved = (await reader.scroll(tab, 1800)).moved
      await sleep(600)
    }
    if (stuck >= 2) break
  }
  return visit
}

/** Trying again, or looking at the page, helps nobody who wants one post of theirs. */
const UNREADABLE: Readonly<Record<string, string>> = {
  private: 'Das Konto ist privat. Seine Beiträge lassen sich nicht lesen.',
  empty: 'Das Konto hat keine Beiträge mehr.',
}

async function noteFailure(run: Run, handle: string, profileState?: ProfileState): Promise<void> {
  const { kind, state, timing, job } = run
  // Must be read before profileFailureStep, which stores this very handle; afterwards it would be
  // true on a first failure too.
  const hasFailedBefore = state.profileLoadFailure?.handle === handle
  const { reason, stop, backoffMs, text } = profileFailureStep(state, handle, profileState)
  if (kind !== 'research') {
    // The creator may have been renamed: old addresses of posts lead to the new ones.
    if (reason === 'missing') return
    // A creation has its own way on without the post.
    if (UNREADABLE[reason] && !job.adaptationId) await run.fail(UNREADABLE[reason])
    // Its person has looked, and wants the post: that may well show where TikTok keeps its creator's list back.
    if (hasFailedBefore) return
    // The run ends here with the index still on this creator. When it is resumed and the profile
    // fails again, hasFailedBefore lets it go on without the profile.
    await run.handOver(
      'Das Profil lädt gerade nicht. Bisherige Treffer bleiben erhalten; bitte TikTok im Recherche-Browser prüfen.',
    )
  }
  if (stop) {
    state.profileGridUnavailable = true
    // One short of the end, because visitCreator adds 1 when this visit returns; only then does
    // the loop in visitProfiles stop.
    state.profileIndex = state.handles.length - 1
  }
  await run.report(text, {
    measured: resultsOf(run).length,
    phase: 'profiles',
    current: Math.min(state.handles.length, state.profileIndex + 1),
    total: state.handles.length,
  })
  if (backoffMs > 0) await timing.sleep(humanPause(backoffMs))
}

interface FailureStep {
  reason: string
  /** The platform shows no profiles at the moment. */
  stop: boolean
  backoffMs: number
  text: string
}

/** Records a profile that didn't show its posts. Only those that fail to load count towards the end of the visits. */
export function profileFailureStep(
  state: RunState,
  handle: string,
  profileState: ProfileState | undefined,
  at = new Date().toISOString(),
): FailureStep {
  // Both 'error' and a missing state have no entry in facts below, so they count as failures to
  // load.
  const reason = profileState ?? 'no-rendered-cards'
  const failure: ProfileFailure = { handle, at, reason }
  // Keeps one entry for each creator, the newest last, so that the slice drops the oldest.
  const others = (state.profileFailures ?? []).filter((earlier) => earlier.handle !== handle)
  state.profileLoadFailure = failure
  state.profileFailures = [...others, failure].slice(-MOST_STORED_FAILURES)
  const facts: Readonly<Record<string, string>> = {
    private: `@${handle} ist privat · weitere Creator werden geprüft.`,
    missing: `@${handle} gibt es nicht mehr · weitere Creator werden geprüft.`,
    empty: `@${handle} hat keine Beiträge · weitere Creator werden geprüft.`,
  }
  const fact = facts[reason]
  if (fact) {
    state.consecutiveProfileFailures = 0
    return { reason, stop: false, backoffMs: 0, text: fact }
  }
  const count = (state.consecutiveProfileFailures ?? 0) + 1
  state.consecutiveProfileFailures = count
  if (count >= PROFILE_FAILURE_STOP) {
    const text = 'TikTok lädt gerade keine Profile. Die Suche endet mit den Treffern, die schon da sind.'
    return { reason, stop: true, backoffMs: 0, text }
  }
  // The first failure in a row waits 0 ms, the second 8,000 and the third 16,000, before
  // humanPause is applied; the fourth has already returned with stop.
  return {
    reason,
    stop: false,
    backoffMs: 8000 * Math.min(3, count - 1),
    text: `@${handle} lädt gerade nicht · weitere Creator werden geprüft.`,
  }
}

interface ExpansionOptions {
  keyword: string
  /** The pool. */
  existing: readonly Candidate[]
  excludedIds: ReadonlySet<string>
}

/** The most viewed posts of a profile that belong to the topic and that the search has missed. */
export function expandProfileCandidates(
  posts: readonly Candidate[],
  { keyword, existing, excludedIds }: ExpansionOptions,
): Candidate[] {
  // Grows with each addition, which catches repeats from several passes. As the posts are sorted
  // by views, the highest reading of a post is the one that stays.
  const ids = new Set([...excludedIds, ...existing.map((post) => postIdOf(post.url))])
  const added: Candidate[] = []
  const measured = posts.filter(hasObservedViews).toSorted((a, b) => (viewsOf(b) ?? -1) - (viewsOf(a) ?? -1))
  for (const post of measured) {
    if (added.length >= MOST_NEW_OF_ONE_PROFILE) break
    // With a pool 3 short of the target, at most 3 posts are added.
    if (existing.length + added.length >= RESEARCH_RESULT_TARGET) break
    const url = canonicalPostKey(post.url)
    const id = postIdOf(url)
    if (!id || ids.has(id) || isExcludedCreator(post)) continue
    const relevance = classifyRelevance(post, keyword)
    const isOnTopic =
      relevance.status === 'match' || (relevance.status === 'uncertain' && relevance.matchedTerms.length > 0)
    if (!isOnTopic) continue
    ids.add(id)
    // The rank is worked out before the push: with a pool of 30, the first addition gets 30 and
    // the second 31.
    added.push({
      ...post,
      url,
      sourceQuery: `profile:${handleOf(url)}`,
      searchRank: existing.length + added.length,
      raw: {
        ...recordOf(post.raw),
        relevance,
        profileExpansion: true,
        profileExpansionObservedAt: new Date().toISOString(),
      },
    })
  }
  return added
}

/** Counted on the profile itself, or by the platform's own answer. */
function hasObservedViews(post: JsonRecord): boolean {
  const raw = recordOf(post.raw)
  // The first date that is set decides: if it doesn't parse, the post is dropped even when a later
  // field holds a good one.
  const observedAt = raw.viewObservedAt ?? raw.viewsObservedAt ?? raw.metricObservedAt
  return (
    post.type === 'photo' &&
    ['profile-grid', 'tiktok-data'].includes(textForm(raw.viewMetricKind)) &&
    !Number.isNaN(Date.parse(textForm(observedAt))) &&
    viewsOf(post) !== null
  )
}
