/*
 * Chooses found posts, gets their slides stored and reports the outcome. selectDetails fills the
 * list of addresses in the run's state, captureDetails works through it, captureStrongest then
 * fetches all slides of a few posts, and finish counts what came of it. These steps share that
 * state and persist it after each piece of work, so that a resumed run goes on at the stored
 * index. Posts whose slides came with the platform's data are stored through the bridge without a
 * visit to their page.
 */
import { listOf, recordOf } from '../../src/models/core/json.ts'
import { MAX_SLIDES } from '../../src/models/drafts/slide-mapping.ts'
import type { MediaEntry } from '../../src/models/research/bridge-protocol.ts'
import { compareCandidates, postIdentity } from '../../src/models/research/metrics.ts'
import { diversifyCandidates } from '../../src/models/research/query-plans.ts'
import type { ResearchJob } from '../../src/models/research/research-job.ts'
import type { Capture } from './page-reader.ts'
import type { Run } from './research-run.ts'
import {
  type Candidate,
  type DetailResult,
  isRelevant,
  kindOf,
  mergeReading,
  postIdOf,
  type RunState,
  relevanceOf,
  resultsOf,
  selectionThreshold,
  storedFilesOf,
  viewStats,
  viewsOf,
} from './run-state.ts'

const BATCH_BETWEEN_VISITS = 12
const LAST_BATCH = 60
const LOWER_FLOOR_PREVIEWS = 3
const MOST_FULL_CAPTURES = 5
const STRONG_VIEWS = 1_000_000
const MOST_STRONG_RESULTS = 60
const DEFAULT_STRONG_RESULTS = 50

interface QualityOptions {
  minViews?: number | undefined
  target?: number | undefined
}

/**
 * A missing or zero minimum means one million views.
 */
const strongFloor = (minViews = 0): number => (minViews > 0 ? minViews : STRONG_VIEWS)

/** Strong posts on the topic of which at least two slides are known and one is stored. */
export function completedStrongCount(
  results: readonly DetailResult[],
  candidates: readonly Candidate[],
  { minViews }: QualityOptions = {},
): number {
  const floor = strongFloor(minViews)
  // Unknown views count as -1 and so lie below any floor. Posts are compared by identity here, so
  // the results' addresses needn't match the candidates' letter by letter.
  const strong = new Set(
    candidates
      .filter((post) => relevanceOf(post) === 'match' && (viewsOf(post) ?? -1) >= floor)
      .map((post) => postIdentity(post.url)),
  )
  return results.filter(
    ({ url, storedFiles, slideCount }) =>
      storedFiles >= 1 && slideCount >= 2 && strong.has(postIdentity(url)),
  ).length
}

/** Whether there is enough to stop looking at further creators. */
export function qualityStopState(
  results: readonly DetailResult[],
  candidates: readonly Candidate[],
  options: QualityOptions = {},
): { count: number; targetReached: boolean; floor: number } {
  const count = completedStrongCount(results, candidates, options)
  // A target of 0 counts as none given and becomes 50; a target of 100 is cut to 60.
  const wanted = Math.min(MOST_STRONG_RESULTS, options.target || DEFAULT_STRONG_RESULTS)
  return { count, targetReached: count >= wanted, floor: strongFloor(options.minViews) }
}

/** Everything captured belongs to the result; whoever resumes the search visits nothing twice. */
export function endBatches(state: RunState): void {
  // With the index at the end of the list captureDetails finds nothing more to visit, and finish
  // takes the length of this list as the number of ideas.
  state.detailUrls = state.detailResults.map(({ url }) => url)
  state.detailIndex = state.detailUrls.length
}

const grouped = (count: number): string => count.toLocaleString('de-DE')

function viewCounts(run: Run) {
  const results = resultsOf(run)
  const { known, above50k, above1m } = viewStats(results)
  return {
    candidates: results.length,
    viewsKnown: known,
    viewsAtLeast50k: above50k,
    viewsAtLeast1m: above1m,
  }
}

/** Chooses the posts whose own pages are visited next; ends the run when there will never be any. */
export async function selectDetails(run: Run): Promise<'selected' | 'next-batch' | 'over'> {
  const { job, kind, state } = run
  const isTopic = kind === 'research'
  const threshold = selectionThreshold(job)
  const relevant = resultsOf(run).toSorted(compareCandidates)
  // Zero views are a reading; only null means that nobody could read them.
  const measured = relevant.filter((post) => viewsOf(post) !== null)
  const verified = isTopic ? measured.filter((post) => viewsOf(post)! >= threshold) : measured
  // A topic search drops posts with unknown views. Other kinds of run keep them, behind the
  // measured ones.
  const chosen = isTopic ? verified : [...verified, ...relevant.filter((post) => viewsOf(post) === null)]
  const ordered = isTopic && state.conceptPlan ? diversifyCandidates(chosen) : chosen
  // What already has a result isn't chosen again, even if it was found under another address of
  // the same post.
  const captured = new Set(state.detailResults.map(({ url }) => postIdentity(url)))
  const isNew = (post: Candidate) => !captured.has(postIdentity(post.url))
  const hasCreatorsLeft = state.profileIndex < state.handles.length
  // While creators are left to visit, a batch stays small so that the search soon gets back to
  // them. Of 70 new posts, 12 are taken then, and 60 once no creator is left.
  let selected = ordered.filter(isNew).slice(0, hasCreatorsLeft ? BATCH_BETWEEN_VISITS : LAST_BATCH)

  // Happens at most once in a run, and only when no post reaches the threshold: a few matching
  // posts below it are shown rather than nothing.
  if (isTopic && selected.length === 0 && verified.length === 0 && !state.lowerFloorPreviewUsed) {
    const matches = measured.filter((post) => relevanceOf(post) === 'match')
    // Cuts to three first and then drops the captured ones, so a captured post isn't replaced by
    // the fourth.
    selected = matches.slice(0, LOWER_FLOOR_PREVIEWS).filter(isNew)
    if (selected.length > 0) state.lowerFloorPreviewUsed = true
  }
  if (selected.length === 0) {
    // Nothing to visit now, but further creators may still bring posts, so the run isn't ended.
    if (hasCreatorsLeft) {
      await run.persist()
      return 'next-batch'
    }
    // Without any result the run ends here with its reason. With results from earlier batches it
    // goes on to the end as over.
    if (state.detailResults.length === 0) return endWithoutHits(run, threshold)
    endBatches(state)
    return 'over'
  }

  // The new list and the index 0 belong together and are persisted together, or a resumed run
  // would start in the middle of the new batch.
  state.detailUrls = selected.map(({ url }) => url)
  state.detailIndex = 0
  state.selectionMode =
    verified.length > 0 ? 'verified-views' : isTopic ? 'lower-floor-preview' : 'explicit-handoff'
  state.phase = 'details'
  await run.persist()
  const texts = {
    'verified-views': `${verified.length} Treffer mit mindestens ${grouped(threshold)} echten Profil-Views ausgewählt; ${selected.length} Details werden geladen.`,
    'explicit-handoff': 'Ausgewählte Originale werden geladen.',
    'lower-floor-preview': `${selected.length} passende Vorschauen unter deiner Aufrufgrenze werden gesichert. Die Suche nach stärkeren Treffern läuft weiter.`,
  }
  await run.report(texts[state.selectionMode], { measured: verified.length })
  return 'selected'
}

function endWithoutHits(run: Run, threshold: number): Promise<never> {
  if (run.kind !== 'research') {
    return run.handOver(
      'TikTok hat keine neuen Slideshow-Treffer geliefert. Bitte den sichtbaren Such-Tab prüfen.',
    )
  }
  // Tells three cases apart: nothing found, posts found but no views readable, and views read that
  // all stay below the threshold.
  const counts = viewCounts(run)
  const detail = { measured: counts.candidates, ...counts }
  if (counts.candidates === 0) return run.complete('Keine neuen Treffer für diese Suche.', detail)
  if (counts.viewsKnown === 0) {
    return run.complete(
      `Keine Profil-Aufrufe lesbar. ${counts.candidates} gefundene Slideshows bleiben gespeichert; starte die Suche später neu, um Aufrufe zu prüfen.`,
      detail,
    )
  }
  const text = `Keine bestätigten Treffer ab ${grouped(threshold)} Views.`
  return run.complete(
    `${text} Bei ${counts.viewsKnown} Kandidaten wurden Aufrufe erfasst, davon ${counts.viewsAtLeast50k} ab 50.000 und ${counts.viewsAtLeast1m} ab 1 Mio.`,
    detail,
    text,
  )
}

/** The latest result of a post takes the place of an earlier one. */
function putResult(state: RunState, result: DetailResult): void {
  // Goes by the exact address. Visiting a post again after an interruption therefore replaces its
  // result and doesn't count it twice.
  const index = state.detailResults.findIndex(({ url }) => url === result.url)
  if (index < 0) state.detailResults.push(result)
  else state.detailResults[index] = result
}

/**
 * Unknown numbers become null, never 0. Without a post all three are null.
 */
const metricsOf = (post: Partial<Candidate> = {}): DetailResult['metrics'] => ({
  views: post.views ?? null,
  likes: post.likes ?? null,
  shares: post.shares ?? null,
})

/** Has the service store slides whose addresses the platform has already named. */
async function storeMedia(
  { bridge }: Run,
  urls: readonly string[],
  mode: DetailResult['mode'],
): Promise<MediaEntry[]> {
  // A failed request gives an empty list, so its posts count as having no stored files and the run
  // goes on.
  const answer = await bridge.storeMedia({ ids: urls.map(postIdOf), mode }).catch(() => null)
  return answer?.media ?? []
}

/** It was to read certain posts, and none has shown its images. A creation judges its own captures. */
export const sawNoImages = (job: ResearchJob, { detailResults }: RunState): boolean =>
  kindOf(job) !== 'research' && !job.adaptationId && detailResults.every(({ slideCount }) => slideCount === 0)

/** Visits the selected posts and stores their previews; for a creation, all their slides. */
export async function captureDetails(run: Run): Promise<void> {
  const { job, kind, state, tab, reader } = run
  // Comes before the loop, which passes over the posts that this step has marked with their
  // source.
  if (kind === 'research') await storePreviewsFromData(run)
  const mode = kind === 'capture' ? 'full' : 'preview'
  while (state.detailIndex < state.detailUrls.length) {
    const url = state.detailUrls[state.detailIndex]!
    if (isStoredFromData(state, url)) {
      state.detailIndex++
      continue
    }
    // Stands before each visit, so the run is checked between two posts and not while one is being
    // read.
    await run.checkpoint()
    await reader.navigate(tab, url, mode === 'full' ? 1500 : 900)
    let capture = await captureOpenPost(run, url, mode)
    // Slides can appear late: one more reading after 900 ms, and whatever that one gives is taken.
    if (!capture.posts[0]?.slides.length) {
      await run.timing.sleep(900)
      capture = await captureOpenPost(run, url, mode)
    }
    const [post] = capture.posts
    if (post) {
      // The post's own page gives a newer reading, which is merged into the candidate so that
      // later choices and counts use it. Other candidates stay as they are.
      state.candidates = state.candidates.map((known) =>
        postIdentity(known.url) === postIdentity(url) ? mergeReading(known, post) : known,
      )
    }
    const storedFiles = storedFilesOf(capture.media, url)
    putResult(state, {
      url,
      mode,
      slideCount: post?.slides.length ?? 0,
      storedFiles,
      metrics: metricsOf(post),
    })
    // Moves on only after the result is in the state, and both are persisted together. A run
    // stopped before this visits the same post again; one stopped after it starts with the next.
    state.detailIndex++
    await run.persist()
    const outcome = storedFiles > 0 ? 'Vorschau gespeichert' : 'Bilder gerade nicht verfügbar'
    await run.report(`Top-Treffer ${state.detailIndex}/${state.detailUrls.length}: ${outcome}.`, {
      measured: state.detailIndex,
      phase: 'details',
      current: state.detailIndex,
      total: state.detailUrls.length,
    })
  }
  // Checked after the whole list, since a single post with slides is enough for the run to go on.
  // The reason given depends on whether the account was found missing.
  if (sawNoImages(job, state)) {
    await run.fail(
      state.profileLoadFailure?.reason === 'missing'
        ? 'Das Konto gibt es nicht mehr.'
        : 'Der Beitrag zeigt keine Bilder. Vielleicht wurde er gelöscht oder ist privat.',
    )
  }

  async function captureOpenPost({ handOver }: Run, url: string, mode: 'preview' | 'full'): Promise<Capture> {
    // Looks for a block twice, before and after the capture, as the page can turn into one in
    // between. Both ways hand the run over and give no capture back.
    const page = await reader.waitForRenderedContent(tab, true)
    if (page.blocked) return handOver(page.reason)
    const capture = await reader.capture(tab, job.keyword, mode, [url])
    return capture.blocked ? handOver(capture.reason) : capture
  }
}

const isStoredFromData = (state: RunState, url: string): boolean =>
  state.detailResults.some((result) => result.url === url && result.source === 'tiktok-data')

async function storePreviewsFromData(run: Run): Promise<void> {
  const { state } = run
  // Only the part of the list that is still ahead, less the posts that have a result: a resumed
  // run doesn't have them stored a second time.
  const waiting = new Set(state.detailUrls.slice(state.detailIndex))
  for (const { url } of state.detailResults) waiting.delete(url)
  const posts = state.candidates.filter(
    (post) =>
      waiting.has(post.url) &&
      recordOf(post.raw).slidesSource === 'tiktok-data' &&
      listOf(post.slides).length > 0,
  )
  if (posts.length === 0) return
  const media = await storeMedia(
    run,
    posts.map(({ url }) => url),
    'preview',
  )
  for (const post of posts) {
    // The source noted here keeps captureDetails from visiting the page and lets captureStrongest
    // fetch the full set without a visit, too.
    putResult(state, {
      url: post.url,
      mode: 'preview',
      source: 'tiktok-data',
      slideCount: listOf(post.slides).length,
      storedFiles: storedFilesOf(media, post.url),
      metrics: metricsOf(post),
    })
  }
  await run.persist()
  const count = state.detailResults.length
  await run.report(`${count} Vorschauen direkt aus TikTok-Daten gesichert.`, {
    measured: count,
    phase: 'details',
    current: count,
    total: state.detailUrls.length,
  })
}

/** Stores every slide of the strongest posts. */
export async function captureStrongest(run: Run): Promise<void> {
  const { job, state, tab, reader } = run
  // True for a missing index and for 0: until the first post is passed the list may be chosen
  // anew. From 1 on the stored list has to stay, since the index points into it.
  if (!state.fullIndex) {
    state.fullUrls = strongestPreviews(state)
    state.fullIndex = 0
    await run.persist()
  }
  const urls = state.fullUrls ?? []
  // All posts with slides from the data go out in one request. The flag is persisted so that a
  // resumed run doesn't repeat it.
  if (!state.fullDirectDone) {
    const direct = urls.filter((url) => isStoredFromData(state, url))
    const media = direct.length > 0 ? await storeMedia(run, direct, 'full') : []
    for (const url of direct) noteFull(state, url, storedFilesOf(media, url))
    state.fullDirectDone = true
    await run.persist()
  }
  for (let index = state.fullIndex ?? 0; index < urls.length; index++) {
    // Noted before the visit, so a run stopped during it comes back to this post and not to an
    // earlier one.
    state.fullIndex = index
    const url = urls[index]!
    // Done above already, but it keeps its place in the count: when the first two of five are such
    // posts, the first visit reports 3/5.
    if (isStoredFromData(state, url)) continue
    await run.checkpoint()
    await reader.navigate(tab, url, 1500)
    const page = await reader.waitForRenderedContent(tab, true)
    if (page.blocked) await run.handOver(page.reason)
    const capture = await reader.capture(tab, job.keyword, 'full', [url])
    if (capture.blocked) return run.handOver(capture.reason)
    noteFull(state, url, storedFilesOf(capture.media, url))
    const position = index + 1
    // Points at the next post from here on; persisted together with the result that was just
    // noted.
    state.fullIndex = position
    await run.persist()
    await run.report(`Stärkste Vorschauen vollständig sichern ${position}/${urls.length}.`, {
      measured: position,
      phase: 'details',
      current: position,
      total: urls.length,
    })
  }
}

/** A store that failed takes nothing away from the preview that is there. */
function noteFull(state: RunState, url: string, storedFiles: number): void {
  const result = state.detailResults.find((known) => known.url === url)
  // An address without an earlier result is ignored: this step completes previews and adds none.
  if (!result) return
  // When 0 files come back, a preview with 1 stored file keeps its 1; when 6 come back, it has 6.
  // The mode becomes full in both cases.
  putResult(state, { ...result, mode: 'full', storedFiles: storedFiles || result.storedFiles })
}

function strongestPreviews(state: RunState): string[] {
  // Needs a stored file and between two and MAX_SLIDES slides, so posts with a single picture or
  // too many never take one of the five places.
  const complete = new Set(
    state.detailResults
      .filter(
        ({ storedFiles, slideCount }) => storedFiles >= 1 && slideCount >= 2 && slideCount <= MAX_SLIDES,
      )
      .map(({ url }) => url),
  )
  // The filter makes a new list, so sorting it leaves the order of the state's candidates alone.
  const strongest = state.candidates
    .filter((post) => isRelevant(post) && complete.has(post.url))
    .sort(compareCandidates)
  // Spreads the posts before cutting, so that the variety reaches the five that are kept.
  return (state.conceptPlan ? diversifyCandidates(strongest) : strongest)
    .slice(0, MOST_FULL_CAPTURES)
    .map(({ url }) => url)
}

/** The final report. */
export async function finish(run: Run): Promise<never> {
  const { state } = run
  const results = state.detailUrls.length
  const usable = state.detailResults.filter(({ storedFiles }) => storedFiles >= 1).length
  // The mode alone doesn't prove a full set, as noteFull sets it even when the store brought
  // nothing; hence the check for at least two files.
  const complete = state.detailResults.filter(
    ({ mode, storedFiles }) => mode === 'full' && storedFiles >= 2,
  ).length
  const counts = viewCounts(run)
  const basis = state.lowerFloorPreviewUsed
    ? 'mit bestätigten Aufrufen, einschließlich Vorschauen unter deiner Aufrufgrenze'
    : 'mit beobachteten Profil-Views zuerst'
  return run.complete(
    `${results} neue Slideshow-Ideen ${basis}. ${usable} mit Vorschau, ${complete} Top-Kandidaten mit mehreren Originalbildern gesichert. Views bekannt: ${counts.viewsKnown}; ab 50.000: ${counts.viewsAtLeast50k}; ab 1 Mio.: ${counts.viewsAtLeast1m}.`,
    { measured: results, ...counts },
    'Recherche fertig. Die stärksten neuen Treffer stehen in Radarez.',
  )
}
