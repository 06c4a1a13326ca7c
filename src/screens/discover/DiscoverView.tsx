/*
 * Puts the discover page together from a few hooks and the parts that draw what they return. The
 * page state feeds research, and both of them feed the found posts and the saved searches, so the
 * hooks have to be called in that order. The parts get these objects whole and act on them: change
 * alters the scope or filters, apply turns to another topic, steer directs a running job. The
 * creators scope leaves all this aside and has a page of its own.
 */
import './DiscoverView.css'
import { ArrowLeft, Download, Ellipsis, Upload, Users } from 'lucide'
import type { JSX } from 'react'
import { runsOnPhone } from '../../clients/desktop-bridge.ts'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { isLostConnection } from '../../clients/local-jobs.ts'
import type { DiscoverViewProps } from '../../features/frame/screen-props.ts'
import { Button } from '../../kit/Button.tsx'
import { ErrorBanner } from '../../kit/ErrorBanner.tsx'
import { Icon } from '../../kit/Icon.tsx'
import { MenuButton } from '../../kit/menus.tsx'
import { PageHead } from '../../kit/PageHead.tsx'
import { SearchField } from '../../kit/SearchField.tsx'
import { isUnseen } from '../../kit/second-press.ts'
import { relatedTopics } from '../../models/research/query-plans.ts'
import { QuickStartRow } from './controls/QuickStartRow.tsx'
import { SearchTabsRow } from './controls/SearchTabsRow.tsx'
import { DiscoverResults } from './DiscoverResults.tsx'
import { EXAMPLE_TOPICS, quickStartChips } from './quick-start.ts'
import { RadarTabs } from './RadarTabs.tsx'
import { ResearchProgress } from './ResearchProgress.tsx'
import { SearchForm } from './SearchForm.tsx'
import { type DiscoverPage, useDiscoverView } from './use-discover-view.ts'
import { type FoundPosts, useFoundPosts } from './use-found-posts.ts'
import { type Research, useResearch } from './use-research.ts'
import { type SavedSearches, useSavedSearches } from './use-saved-searches.ts'

/** What does well out there: search it, narrow it, keep it, and make a version of one's own. */
export default function DiscoverView(props: DiscoverViewProps): JSX.Element {
  const { keyword, setKeyword, onAdapt, onInspect } = props
  const { t } = useLocale()
  const page = useDiscoverView(keyword)
  const research = useResearch(page, { keyword, setKeyword })
  const found = useFoundPosts(page, research)
  const searches = useSavedSearches(page, research)
  const { state, change } = page
  const { scope, presetQuery, linkFocus } = state
  const { task, job, tabs, searchJobId, linkError } = research
  const isSaved = scope === 'saved'
  const showsSearch = scope === 'search' && presetQuery === null
  // Emptied for a preset, a link in focus and the scopes other than 'search', so that no tab is
  // marked as the one on show.
  const shownTabId = showsSearch && !linkFocus ? searchJobId : ''
  // Progress on view makes a second sign needless: the tab isn't marked as running, and a lone tab
  // isn't shown at all meanwhile.
  const isRunningHere = research.hasProgress && research.researching
  // What the filters hide was found all the same.
  const foundCount = found.result?.total || found.result?.counts.matches || 0
  /** What an ended search has found is yet to come. */
  const isUncounted = found.loading && !task.active
  // A post that couldn't be read has the whole page to say so.
  const isLostLink = linkFocus !== '' && !task.active && found.result?.counts.found === 0

  // Has to come after the hooks, as React needs the same hooks in the same order on each render.
  // They stay mounted this way, so their state is still there when one comes back from the
  // creators.
  if (scope === 'creators') return <Creators {...props} page={page} />
  return (
    <div className="discover">
      <header className="discover-head">
        <h1>{t('Entdecken')}</h1>
        <SearchForm page={page} research={research} />
        <div className="discover-head-side">
          <RadarTabs
            tab={state.radarTab}
            // With one kind of posts only, it is no more than the way back from the saved ones.
            tabs={isSaved ? ['all'] : []}
            onTab={(radarTab) => change({ radarTab, scope: isSaved ? 'search' : scope })}
            savedCount={found.bookmarks.ids.length}
            saved={isSaved}
            onSaved={() => change({ scope: 'saved' })}
          />
          <PageMenu {...props} page={page} />
        </div>
        {found.isStart && (
          <p>
            {t('Finde Slideshows, die in deiner Nische am besten laufen – und mach deine eigene Version.')}
          </p>
        )}
      </header>
      <QuickStart keyword={keyword} page={page} research={research} found={found} searches={searches} />
      {searches.status.text && (
        <p role="status" className="discover-note">
          {t(searches.status.text, { v0: searches.status.name })}
        </p>
      )}
      {linkError && <ErrorBanner title={t(linkError)} />}
      {/* One lost connection is told of once. */}
      {research.failure && !(found.error && isLostConnection(research.failure)) && (
        <ResearchError research={research} />
      )}
      {scope === 'search' && !(isRunningHere && tabs.tabs.length === 1) && (
        <SearchTabsRow
          tabs={tabs.tabs}
          activeId={shownTabId}
          runningId={research.researching && !research.isSilent && !isRunningHere && job ? job.id : ''}
          onSelect={(id) => {
            tabs.select(id)
            // An id that is no longer among the tabs gives an empty query rather than an error.
            research.apply(tabs.tabs.find((tab) => tab.id === id)?.query ?? '', null)
          }}
          onClose={(id) => {
            tabs.close(id)
            // This list belongs to the current render and may still hold the closed tab, so that
            // one is skipped by id. Closing another tab leaves the shown search alone; closing the
            // shown one goes to the first that is left, or to the keyword if there is none.
            const next = tabs.tabs.find((tab) => tab.id !== id)
            if (id === shownTabId) research.apply(next?.query ?? keyword, null)
          }}
        />
      )}
      {research.hasProgress && job && !isLostLink && !isUncounted && (
        <ResearchProgress
          job={job}
          keyword={String(job.keyword ?? '')}
          resultCount={found.isStored ? 0 : foundCount}
          isSilent={research.isSilent}
          submitting={task.submitting}
          onStop={() => research.steer('cancel')}
          onContinue={() => research.steer('resume')}
          onRestart={() => research.steer('restart')}
          onShowWindow={research.showWindow}
        />
      )}
      <DiscoverResults
        page={page}
        research={research}
        found={found}
        searches={searches}
        onAdapt={onAdapt}
        onInspect={onInspect}
      />
    </div>
  )
}

/**
 * Serves both pages: in the creators scope, its first entry leads back, elsewhere it leads there.
 * Import and export drop out on a phone, and the label changes with them.
 */
function PageMenu({ page, onImport, onExport }: DiscoverViewProps & { page: DiscoverPage }): JSX.Element {
  const { t } = useLocale()
  const isCreators = page.state.scope === 'creators'
  const leave = () => page.change({ scope: 'search' })
  const name = t(runsOnPhone() ? 'Weitere Aktionen' : 'Recherche importieren oder exportieren')
  const menu = (
    <MenuButton
      label={name}
      title={name}
      items={[
        isCreators
          ? {
              id: 'back',
              label: t('Zurück zu Entdecken'),
              icon: ArrowLeft,
              onSelect: leave,
            }
          : {
              id: 'creators',
              label: t('Creator-Übersicht'),
              icon: Users,
              onSelect: () => page.change({ scope: 'creators' }),
            },
        !runsOnPhone() && {
          id: 'import',
          label: t('Recherche importieren'),
          icon: Upload,
          onSelect: onImport,
        },
        !runsOnPhone() && { id: 'export', label: t('Daten exportieren'), icon: Download, onSelect: onExport },
      ]}
    >
      <Icon icon={Ellipsis} />
    </MenuButton>
  )
  if (!isCreators) return menu
  return (
    <>
      <Button icon={ArrowLeft} onClick={leave}>
        {t('Zurück zu Entdecken')}
      </Button>
      {/* On a phone, it would hold nothing else. */}
      {!runsOnPhone() && menu}
    </>
  )
}

/**
 * Nothing is filtered here: the text goes out through setQuery, and the list of accounts comes in
 * ready to show as a prop.
 */
function Creators(props: DiscoverViewProps & { page: DiscoverPage }): JSX.Element {
  const { t } = useLocale()
  return (
    <>
      <PageHead
        title={t('Creator in deinen Suchen')}
        sub={t('Konten, die bei deinen Themen auftauchen – nach Treffern sortiert.')}
        actions={<PageMenu {...props} />}
      />
      <SearchField
        label={t('Creator durchsuchen')}
        className="creator-search"
        placeholder={t('Name oder Thema suchen …')}
        value={props.query}
        onChange={props.setQuery}
      />
      {props.accountList}
    </>
  )
}

interface QuickStartProps {
  keyword: string
  page: DiscoverPage
  research: Research
  found: FoundPosts
  searches: SavedSearches
}

function QuickStart({ keyword, page, research, found, searches }: QuickStartProps): JSX.Element | null {
  const { locale } = useLocale()
  const { scope, searchValue } = page.state
  const { appliedQuery, researching, task } = research
  // Nothing is offered while a search runs or outside the search scope. Past the start page, the
  // row remains for saved searches alone, and without any it goes.
  if (scope !== 'search' || researching || (!found.isStart && searches.presets.length === 0)) return null
  // ' Yoga' and 'yoga' are one topic, so the chip for what already stands in the search is left
  // out.
  const same = (a: string, b: string) => a.trim().toLowerCase() === b.trim().toLowerCase()
  // Up to three topics close to the applied query are offered; if there are none, the examples for
  // the locale take their place.
  const close = relatedTopics(appliedQuery).slice(0, 3)
  const related = close.length > 0 ? close : EXAMPLE_TOPICS[locale]
  const chips = quickStartChips({ keyword, related, presets: searches.presets })
  return (
    <QuickStartRow
      label={found.isStart ? 'Schnellstart' : 'Gespeicherte Suchen'}
      chips={chips.filter(
        ({ kind, query }) => kind === 'preset' || (found.isStart && !same(query, searchValue)),
      )}
      disabled={task.active || task.submitting}
      onPick={({ kind, id, query }) => {
        // A saved search is loaded by its id, ahead of the check below, which holds for topics
        // alone.
        if (kind === 'preset') return searches.load(id)
        // The next topic moves up into the place of the one that was picked.
        if (isUnseen()) return
        // The note about a saved search no longer fits once a topic follows, so it goes first. The
        // topic is passed as both arguments, whereas the tabs give null as the second.
        searches.clearStatus()
        research.apply(query, query)
      }}
    />
  )
}

/**
 * Tells what went wrong and offers one way on: a fresh start, or another look at how the job
 * stands.
 */
function ResearchError({ research }: { research: Research }): JSX.Element {
  const { t } = useLocale()
  const { task, failure, appliedQuery } = research
  const isAway = isLostConnection(failure)
  // A new start needs a connection, no job at hand and a query that isn't blank. With a job still
  // there, the button calls retry instead and reads 'Status prüfen'. Handler and label both go by
  // this flag, so that the button does what it says.
  const canStart = !isAway && !task.job && appliedQuery.trim() !== ''
  return (
    <ErrorBanner
      title={t(
        isAway
          ? 'Verbindung zur App unterbrochen. Bereits gefundene Slideshows bleiben erhalten.'
          : 'Bei der Suche ist ein Problem aufgetreten.',
      )}
      action={
        <Button
          size="compact"
          disabled={task.submitting}
          onClick={() => (canStart ? void research.start(appliedQuery) : task.retry())}
        >
          {t(canStart ? 'Erneut versuchen' : 'Status prüfen')}
        </Button>
      }
    >
      {t(failure)}
    </ErrorBanner>
  )
}
