/*
 * Shows what a search, a link or the bookmarks have brought: tools for sorting and filtering,
 * notes, errors, and a grid of cards that grows as one scrolls. Found posts and page state come in
 * by props; sorting, filtering and scrolling go back through the page's change function. The cards
 * of the first drawing appear at once, and later ones wait their turn as empty places of the first
 * card's height. Behind them, a marker at the end asks for the next portion once the last one has
 * arrived in full.
 */
import './DiscoverResults.css'
import { type JSX, memo, type RefObject, useEffect, useEffectEvent, useRef, useState } from 'react'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { useActivityCenter } from '../../features/activity/activity-context.ts'
import type { DiscoverViewProps } from '../../features/frame/screen-props.ts'
import { Button } from '../../kit/Button.tsx'
import { ErrorBanner } from '../../kit/ErrorBanner.tsx'
import { Select } from '../../kit/Select.tsx'
import { SkeletonDecks } from '../../kit/Skeleton.tsx'
import { Spinner } from '../../kit/Spinner.tsx'
import { showToast } from '../../kit/toast-stack.ts'
import type { DiscoveryAnswer, DiscoveryPost } from '../../models/discover/discovery-answer.ts'
import { discoveryKey } from '../../models/discover/post-title.ts'
import { previewSlideCount, slidePreviews } from '../../models/references/reference-media.ts'
import type { StatusRecord } from '../../models/status/status-types.ts'
import { cardHeadline, isFirstFoundBy, knownMetric, metric } from './card-facts.ts'
import { ActiveFilterPills } from './controls/ActiveFilterPills.tsx'
import { ConceptChips } from './controls/ConceptChips.tsx'
import { DiscoverFilterPanel } from './controls/DiscoverFilterPanel.tsx'
import { ResultsSummary } from './controls/ResultsSummary.tsx'
import { SaveSearchForm } from './controls/SaveSearchForm.tsx'
import { DiscoverCard } from './DiscoverCard.tsx'
import { MatchReason } from './MoreActionsMenu.tsx'
import { NothingFound } from './NothingFound.tsx'
import { resultsSource } from './results-source.ts'
import type { DiscoverPage, DiscoverState } from './use-discover-view.ts'
import { type FoundPosts, MOST_CARDS, PORTION } from './use-found-posts.ts'
import type { Research } from './use-research.ts'
import type { SavedSearches } from './use-saved-searches.ts'
import { useEarlyLayout, useTurn } from './use-turn.ts'
import type { Ranking } from './view-state.ts'

/**
 * Cards at index 0 to 7 are marked as priority, which DiscoverCard hands on to the carousel.
 */
const PRIORITY_CARDS = 8

const SORTS: readonly { value: Ranking | 'mix'; label: string }[] = [
  { value: 'mix', label: 'Gemischt nach Konzept' },
  { value: 'velocity', label: 'Aufrufe pro Tag' },
  { value: 'views', label: 'Meiste Aufrufe' },
  { value: 'saves', label: 'Am häufigsten gespeichert' },
  { value: 'likes', label: 'Meiste Likes' },
  { value: 'shares', label: 'Am häufigsten geteilt' },
]

export interface ResultsProps extends Pick<DiscoverViewProps, 'onAdapt' | 'onInspect'> {
  page: DiscoverPage
  research: Research
  found: FoundPosts
  searches: SavedSearches
}

/** The found slideshows, and everything that narrows them. */
export function DiscoverResults(props: ResultsProps): JSX.Element {
  const { page, found } = props
  const { t } = useLocale()
  const { state, change } = page
  const { scope, linkFocus, concept, dropped } = state
  const { result, error, loading, bookmarks, isStart } = found
  // A missing answer counts as no items here, so the parts below also ask for result itself:
  // 'nothing found' needs an answer that came, is empty and has no error beside it. Cards don't
  // ask about the error, so an answer that is still there stays visible below the banner.
  const items = result?.items ?? []
  // A start page stays bare while nothing is bookmarked. One bookmark, or a scope other than
  // 'search', is enough to bring the controls in.
  const hasControls = !isStart || bookmarks.ids.length > 0 || scope !== 'search'
  const isSaved = scope === 'saved'
  return (
    <section className="discover-results" aria-label={t('Slideshows')}>
      {hasControls && <Controls {...props} />}
      {scope === 'search' && dropped.length > 0 && (
        <p role="status" className="discover-note">
          {t('Keine exakten Treffer – ohne {filters} gezeigt.', {
            filters: dropped.map(({ label }) => t(label)).join(', '),
          })}
        </p>
      )}
      {hasControls && !isSaved && !linkFocus && (
        <ConceptChips
          counts={result?.concepts ?? {}}
          concept={concept}
          isMixed={state.mix}
          onChange={(next) => change({ concept: next })}
        />
      )}
      {error && (
        <ErrorBanner
          title={t('Die Slideshows konnten nicht geladen werden')}
          details={t(error)}
          detailsLabel={t('Technische Details')}
          action={
            <Button size="compact" onClick={found.reload}>
              {t('Erneut versuchen')}
            </Button>
          }
        >
          {t('Deine gespeicherten Slideshows sind sicher. Versuche es gleich noch einmal.')}
        </ErrorBanner>
      )}
      {loading && <SkeletonDecks label={t('Slideshows werden geladen …')} />}
      {result && items.length > 0 && <Cards {...props} answer={result} />}
      {result && !error && items.length === 0 && (
        <NothingFound page={page} research={props.research} found={found} answer={result} />
      )}
      {found.otherBookmarks && !loading && (
        <div className="discover-more">
          <p>
            <Button onClick={found.otherBookmarks}>{t('Weitere gemerkte Slideshows zeigen')}</Button>
          </p>
        </div>
      )}
      {bookmarks.error && (
        <p role="alert" className="discover-problem">
          {t(bookmarks.error)}
        </p>
      )}
    </section>
  )
}

function Controls({ page, research, found, searches }: ResultsProps): JSX.Element {
  const { t } = useLocale()
  const { state, change } = page
  // In the state, mix is a flag beside the ranking, and the select shows it first. Picking 'mix'
  // sends the flag alone; picking a ranking must also send mix as false, or the select would go on
  // showing the mix.
  const { scope, ranking, mix, secondMetric, searchValue } = state
  const { result, activeFilters, resetAll } = found
  const isSaved = scope === 'saved'
  return (
    <>
      <div className="discover-tools">
        <ResultsSummary
          page={page}
          research={research}
          answer={result}
          source={sourceOf(state, research, found)}
        />
        {!isSaved && (
          <DiscoverFilterPanel
            facetCounts={result?.facets}
            narrowing={state}
            onChange={change}
            secondMetric={secondMetric}
            onSecondMetric={(next) => change({ secondMetric: next })}
            activeCount={activeFilters}
            resultCount={result?.total ?? 0}
            onReset={resetAll}
            savedSearch={<SaveSearchForm searches={searches} query={searchValue} />}
            notes={result && <FilterNotes counts={result.counts} />}
          />
        )}
        <Select
          label={t('Sortieren')}
          labelHidden
          aria-label={t('Slideshows sortieren')}
          className="discover-sort"
          options={SORTS.map(({ value, label }) => ({ value, label: t(label) }))}
          value={mix ? 'mix' : ranking}
          onChange={(next) => change(next === 'mix' ? { mix: true } : { mix: false, ranking: next })}
        />
      </div>
      {!isSaved && <ActiveFilterPills narrowing={state} onChange={change} onReset={resetAll} />}
    </>
  )
}

/**
 * Gathers what resultsSource needs to tell where the shown posts come from. Controls and Cards
 * both ask here, so the summary and the marks for new posts follow the same answer.
 */
function sourceOf(
  { scope, linkFocus, presetQuery }: DiscoverState,
  research: Research,
  { isStored }: FoundPosts,
) {
  // An earlier tab overrules the running job: its query becomes the keyword, and the list no
  // longer counts as running. A silent search doesn't count as running either, and stored posts
  // keep a search with an id from counting as a topic search.
  const { earlierTab, job, searchJobId, appliedQuery, researching, isSilent } = research
  return resultsSource({
    scope,
    linkFocus,
    presetQuery,
    isTopicSearch: searchJobId !== '' && !isStored,
    jobKeyword: earlierTab?.query ?? String(job?.keyword ?? ''),
    appliedQuery,
    running: researching && !isSilent && !earlierTab,
  })
}

/** Why there isn't more to see. */
function FilterNotes({ counts }: { counts: DiscoveryAnswer['counts'] }): JSX.Element | null {
  const { t } = useLocale()
  const { hiddenByMetrics = 0, unknownViews = 0, hiddenWithoutPreview = 0, missingPreview = 0 } = counts
  // The larger count, not the sum: 5 hidden and 3 missing are told as 5.
  const pictureless = Math.max(hiddenWithoutPreview, missingPreview)
  // Unknown views alone don't bring up the notes, as they are told as a part of those hidden by
  // metrics.
  if (hiddenByMetrics === 0 && pictureless === 0) return null
  return (
    <details className="filter-notes">
      <summary>{t('So wirken deine Filter')}</summary>
      {hiddenByMetrics > 0 && (
        <p>
          {hiddenByMetrics}{' '}
          {t('Slideshows liegen unter deinen Grenzen für Aufrufe oder Likes.', { count: hiddenByMetrics })}
          {unknownViews > 0 && t(' Bei {v0} davon fehlen bestätigte Aufrufe.', { v0: unknownViews })}
        </p>
      )}
      {pictureless > 0 && (
        <p>
          {pictureless}{' '}
          {t('weitere passende Slideshows haben noch keine gespeicherte Bildvorschau.', {
            count: pictureless,
          })}
        </p>
      )}
    </details>
  )
}

/**
 * The one key for a post in the list, in the bookmark lookup and in toggling; if these differed, a
 * card could show the wrong saved state. An empty discovery key falls back to the id.
 */
const keyOf = (post: DiscoveryPost) => discoveryKey(post) || post.id

/**
 * Works out for each post what depends on the whole page, so that a card needs no access to
 * research or bookmarks. The marker after the list is keyed by the number of items: when the list
 * grows, it mounts anew and queues again for its turn, behind the cards just added.
 */
function Cards(props: ResultsProps & { answer: DiscoveryAnswer }): JSX.Element {
  const { page, research, found, answer, onAdapt, onInspect } = props
  const { items } = answer
  const { state } = page
  const activity = useActivityCenter()
  const source = sourceOf(state, research, found)
  // Posts are held against the latest search only while its results are on show. For another
  // source or an earlier tab, isFirstFoundBy gets an empty id instead.
  const isLatest = (source === 'fresh' || source === 'running') && !research.earlierTab
  const latestSearch = isLatest ? research.searchJobId : ''
  const toggle = (key: string) => {
    const { bookmarks } = found
    bookmarks.toggle(key)
    // Among the saved ones, the card goes with its bookmark.
    if (state.scope !== 'saved') return
    // Undo works from the key alone, since the card has left the list by then.
    const action = { label: 'Rückgängig', onClick: () => bookmarks.toggle(key, true) }
    showToast({ message: 'Aus der Merkliste entfernt.', action })
  }
  const list = useRef<HTMLUListElement>(null)
  // Fixed at the first render. With fewer items than a portion, the limit is still PORTION; with
  // more, all of them are drawn without waiting. Items added past this limit later on wait for
  // their turn.
  const [atOnce] = useState(Math.max(PORTION, items.length))
  useCardHeight(list)
  return (
    <>
      <ul ref={list} className="discover-grid">
        {items.map((post, index) => {
          const key = keyOf(post)
          return (
            <FoundCard
              key={key}
              atOnce={index < atOnce}
              post={post}
              saved={found.bookmarks.has(key)}
              isNew={isFirstFoundBy(post, latestSearch)}
              priority={index < PRIORITY_CARDS}
              secondMetric={state.secondMetric}
              remixStatus={activity?.sourceStatus(post.id) ?? null}
              reasonFor={state.scope === 'search' ? research.appliedQuery : ''}
              includeRelated={state.includeRelated}
              onToggle={toggle}
              onAdapt={onAdapt}
              onInspect={onInspect}
            />
          )
        })}
      </ul>
      <MorePosts key={items.length} answer={answer} atOnce={items.length <= atOnce} page={page} />
    </>
  )
}

/** Cards that aren't drawn yet take the height of the first one, so that nothing moves when they are. */
function useCardHeight(list: RefObject<HTMLUListElement | null>): void {
  useEffect(() => {
    const first = list.current?.firstElementChild
    if (!first) return
    // Runs again whenever the first card changes size, so a narrower window updates the empty
    // places too. A height of 412.6 becomes 413px; 0, as a hidden list reports, is passed over, or
    // the waiting cards would lose their height.
    const observer = new ResizeObserver(([entry]) => {
      const height = Math.round(entry?.contentRect.height ?? 0)
      if (height > 0) list.current?.style.setProperty('--card-height', `${height}px`)
    })
    observer.observe(first)
    return () => observer.disconnect()
  }, [list])
}

interface FoundCardProps extends Pick<DiscoverViewProps, 'onAdapt' | 'onInspect'> {
  /** Waits for no turn. */
  atOnce: boolean
  post: DiscoveryPost
  saved: boolean
  isNew: boolean
  priority: boolean
  secondMetric: DiscoverState['secondMetric']
  remixStatus: StatusRecord | null
  /** The search that the post may answer. */
  reasonFor: string
  includeRelated: boolean
  onToggle: (key: string) => void
}

/** Takes only what rarely changes, so that a longer list leaves the cards that it had alone. */
const FoundCard = memo(function FoundCard(props: FoundCardProps): JSX.Element {
  // What is left in rest, among it saved, priority and onInspect, goes to DiscoverCard unchanged.
  // The names taken out here serve this wrapper or need another form first.
  const { atOnce, post, reasonFor, includeRelated, onToggle, onAdapt, ...rest } = props
  const isDrawn = useTurn(atOnce)
  const element = useEarlyLayout(isDrawn, atOnce)
  // Both returns give a list item with the same ref, so React keeps the element when the card is
  // filled in.
  if (!isDrawn) return <li ref={element} />
  return (
    <li ref={element}>
      <DiscoverCard
        {...rest}
        post={post}
        title={cardHeadline(post)}
        concept={post.radar?.concept ?? ''}
        views={knownMetric(post, 'views')}
        saves={knownMetric(post, 'saves')}
        likes={knownMetric(post, 'likes')}
        slides={previewSlideCount(post)}
        hasPreview={slidePreviews(post).length > 0}
        metric={metric}
        menu={reasonFor && <MatchReason post={post} query={reasonFor} includeRelated={includeRelated} />}
        onToggleSave={() => onToggle(keyOf(post))}
        onAdapt={(source) => void onAdapt(source)}
      />
    </li>
  )
})

/** Asks for the next portion as the end comes near. */
function MorePosts({
  answer: { items, total },
  atOnce,
  page: { state, change },
}: {
  answer: DiscoveryAnswer
  atOnce: boolean
  page: DiscoverPage
}): JSX.Element | null {
  const { t } = useLocale()
  const end = useRef<HTMLDivElement>(null)
  const asked = PORTION * state.page
  // Ends when all is shown, or when MOST_CARDS have been asked for, however large the total.
  const hasMore = items.length < total && asked < MOST_CARDS
  // Its turn comes after those of the cards.
  const isDrawn = useTurn(atOnce)
  // If a portion were 20, page 2 would ask for 40. With 20 of 90 at hand, the end isn't filled and
  // shows the spinner; with 40, it can be watched again.
  const isFilled = isDrawn && items.length >= Math.min(total, asked)
  // An effect event reads the current page when it fires, so the page needn't be among the
  // effect's dependencies.
  const goOn = useEffectEvent(() => change({ page: state.page + 1 }))
  // biome-ignore lint/correctness/useExhaustiveDependencies: every portion is watched anew
  useEffect(() => {
    // Watching begins only after the portion is here, as a marker still in range could otherwise
    // ask for page after page. Without the browser's observer, no further portion is asked for.
    if (!hasMore || !isFilled || !end.current || typeof IntersectionObserver === 'undefined') return
    const observer = new IntersectionObserver(
      (entries) => {
        if (entries.some(({ isIntersecting }) => isIntersecting)) goOn()
      },
      { rootMargin: '250% 0px' },
    )
    // A new observer reports once right away, so a portion too short to push the end out of range
    // leads straight to the next one.
    observer.observe(end.current)
    return () => observer.disconnect()
  }, [hasMore, isFilled, asked])
  if (!hasMore) return null
  return (
    <div ref={end} className="discover-more">
      {!isFilled && (
        <p role="status">
          <Spinner /> {t('Weitere Slideshows werden geladen …')}
        </p>
      )}
    </div>
  )
}
