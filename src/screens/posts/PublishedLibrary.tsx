/*
 * Lists the sent posts of the active workspace in sections, with filters, search, a trash view
 * and, below them, posts of other channels. The loaded history is split by trash state, grouped
 * into posts, narrowed by search and then by filter, and finally cut to the rows to be drawn.
 * View, filter and search are kept state, and together they name the list whose drawn length is
 * remembered. One trash object holds selection, pending work and the purge question for the rows,
 * the selection bar and the dialog, so changes of view, filter or search through the tools also
 * clear it.
 */
import './PublishedLibrary.css'
import { RotateCw, Trash2 } from 'lucide'
import { type JSX, useEffect, useEffectEvent } from 'react'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { mayAsk } from '../../clients/may-ask.ts'
import { usePageWish } from '../../clients/page-wishes.ts'
import { usePublicationHistory } from '../../clients/publication-history-client.ts'
import { useKeptState } from '../../clients/use-kept-state.ts'
import { useSettledValue } from '../../clients/use-settled-value.ts'
import { activeWorkspaceId } from '../../clients/workspace-scope.ts'
import type { DraftOpener, OpenPublication } from '../../features/frame/screen-props.ts'
import { usePublicationResults } from '../../features/results/use-publication-results.ts'
import { Button } from '../../kit/Button.tsx'
import { Checkbox } from '../../kit/Checkbox.tsx'
import { ConfirmDialog } from '../../kit/ConfirmDialog.tsx'
import { EmptyState } from '../../kit/EmptyState.tsx'
import { ErrorBanner } from '../../kit/ErrorBanner.tsx'
import { Icon } from '../../kit/Icon.tsx'
import { IconButton } from '../../kit/IconButton.tsx'
import { ListEnd } from '../../kit/ListEnd.tsx'
import { SearchField } from '../../kit/SearchField.tsx'
import { Skeleton } from '../../kit/Skeleton.tsx'
import { statusIcons } from '../../kit/status/StatusChip.tsx'
import { foldText } from '../../models/core/text.ts'
import type { DraftCard } from '../../models/drafts/draft-card.ts'
import { draftDisplayTitle } from '../../models/drafts/draft-presentation.ts'
import { platformName } from '../../models/publishing/channel-capabilities.ts'
import type { ListedPublication } from '../../models/publishing/listed-publication.ts'
import {
  groupPublicationOccurrences,
  type PublicationGroup,
  publicationGroupMatchesFilter,
  publicationGroupMatchesQuery,
} from '../../models/publishing/publication-groups.ts'
import { type HistoryGroup, publicationChannels } from '../../models/publishing/publication-history.ts'
import {
  channelPostGroup,
  channelPostPlace,
  isOver,
  OtherChannelPosts,
  useOtherChannelPosts,
} from './OtherChannelPosts.tsx'
import { PublicationGroupRow } from './PublicationGroupRow.tsx'
import { isActiveAttempt, MOST_AT_ONCE, useLibraryTrash } from './use-library-trash.ts'

/** Years of posts would take seconds to draw at once. */
const ROWS_AT_ONCE = 20

type Filter = HistoryGroup | 'all'
/**
 * The row component imports this type back from here; as a type import it adds no circular
 * dependency at run time.
 */
export type SentGroup = PublicationGroup<ListedPublication>

const filters: readonly { id: Filter; label: string }[] = [
  { id: 'all', label: 'Alle' },
  { id: 'review', label: 'Braucht dich' },
  { id: 'progress', label: 'Läuft' },
  { id: 'published', label: 'Live' },
  { id: 'history', label: 'Verlauf' },
]
/**
 * The order is that of the page, and also the order in which sections use up the rows that may be
 * drawn.
 */
const sections: readonly { id: HistoryGroup; label: string }[] = [
  { id: 'review', label: 'Braucht dich' },
  { id: 'progress', label: 'Läuft oder wartet' },
  { id: 'published', label: 'Live' },
  { id: 'history', label: 'Verlauf' },
]

/**
 * drafts may include trashed ones; the lookups below decide for themselves whether these count.
 */
interface PublishedLibraryProps {
  drafts: readonly DraftCard[]
  onDraft: DraftOpener
  onResult: OpenPublication
}

/** Every send of the brand, one row per post: what needs the user stands first. */
export function PublishedLibrary({ drafts, onDraft, onResult }: PublishedLibraryProps): JSX.Element {
  const { t } = useLocale()
  const workspaceId = activeWorkspaceId()
  const history = usePublicationHistory({ workspaceId })
  const results = usePublicationResults(workspaceId)
  const others = useOtherChannelPosts(workspaceId)
  const [view, setView] = useKeptState<'active' | 'trash'>('sent view', 'active')
  const [filter, setFilter] = useKeptState<Filter>('sent filter', 'all')
  const [search, setSearch] = useKeptState('sent search', '')
  // Matching, counting and the list name use this settled text, while the field and the reset
  // button follow search directly.
  const query = useSettledValue(search, 250)
  // Any change of view, filter or settled search gives another name, and with it both lists start
  // again at their first 20 rows.
  const list = `${view} ${filter} ${query}`
  // Grows by 20 whenever the end of the list comes near. With 45 posts it goes from 20 to 40 to
  // 60, and at 60 the end marker is gone.
  const [drawnRows, drawRows] = useDrawnRows('sent rows', list)
  const [drawnOthers, drawOthers] = useDrawnRows('other channels', list)
  const trash = useLibraryTrash({ workspaceId, publications: history.publications, refresh: history.refresh })
  // An effect event sees the current trash object without making it a dependency, so the effect
  // below runs for a new query and not on each render.
  const startAnew = useEffectEvent(() => trash.clear())
  // Nobody removes what they no longer see.
  // biome-ignore lint/correctness/useExhaustiveDependencies: another search shows other rows
  useEffect(() => startAnew(), [query])

  // Trashed drafts are left out, so their posts are shown as if they had no draft: no artwork and
  // no entry to open one.
  const draftsById = new Map(drafts.filter(({ trashedAt }) => !trashedAt).map((draft) => [draft.id, draft]))
  const draftOf = ({ draftId }: { draftId?: string | null }) => draftsById.get(draftId ?? '')
  // The sent titles come before the present name of the draft. An empty result is allowed here;
  // the row puts a general name in its place.
  const titleOf = (publication: ListedPublication) => {
    const draft = draftOf(publication)
    return publication.tiktokTitle || publication.title || (draft && draftDisplayTitle({ ...draft })) || ''
  }
  // Takes the first attempt in the group's order that has any numbers, and skips those with an
  // empty list. The attempts are not added together.
  const resultsOf = ({ occurrences }: SentGroup) =>
    occurrences.map(({ id }) => results.get(id)).find((found) => found?.length) ?? []
  const searchText = (publication: ListedPublication) => {
    const channels = publicationChannels(publication).map(([channel]) => platformName(channel))
    // Its slideshow may have another name since.
    const draft = draftOf(publication)
    // Added beside the sent titles, so a post is found by its old name as well as by the present
    // one.
    const name = draft && draftDisplayTitle({ ...draft })
    return [publication.tiktokTitle, publication.title, name, ...channels].join(' ')
  }
  // Attempts are split by trash state before they are grouped. A post with two active attempts and
  // one trashed can therefore stand in both views, each with its own share of the attempts.
  const groupsOf = (isTrash: boolean) =>
    groupPublicationOccurrences(
      history.publications.filter(({ trashedAt }) => Boolean(trashedAt) === isTrash),
    )
  const active = groupsOf(false)
  const trashed = groupsOf(true)
  const inView = view === 'trash' ? trashed : active
  // Search comes first and the filter second, because the numbers on the filter buttons need the
  // posts found before any filter is applied.
  const found = inView.filter((group) => publicationGroupMatchesQuery(group, query, searchText))
  // The trash has no sections by status, so a filter kept from earlier must not hide anything
  // there.
  const shown = found.filter((group) =>
    publicationGroupMatchesFilter(group, view === 'trash' ? 'all' : filter),
  )
  // Looks through all drafts, trashed ones too, unlike draftOf: a name is still useful when the
  // draft can no longer be opened.
  const nameOfDraft = (id: string) => {
    const draft = drafts.find((each) => each.id === id)
    return draft ? draftDisplayTitle({ ...draft }) : ''
  }
  // Other channels' posts are not listed in the trash, so a search made there is not applied to
  // them and their share of the filter counts stays whole.
  const needle = foldText(view === 'trash' ? '' : query.trim())
  const foundOthers = others.posts.filter((post) => {
    const words = [post.title || nameOfDraft(post.draftId ?? ''), platformName(post.channel)].join(' ')
    return foldText(words).includes(needle)
  })
  // Other channels' posts are sorted by their own group function, but under the same filter ids as
  // the sent posts.
  const othersFor = (id: Filter) =>
    foundOthers.filter((post) => id === 'all' || channelPostGroup(post) === id)
  // In the trash view the search applies to trashed posts, so the filter buttons count all active
  // ones. With a search in the active view they count what was found, for each filter and not just
  // the chosen one.
  const countFor = (id: Filter) =>
    (view === 'trash' ? active : found).filter((group) => publicationGroupMatchesFilter(group, id)).length +
    othersFor(id).length
  // The selection goes with each change of view or filter, so that a bulk action cannot reach
  // posts selected in a list that is no longer shown.
  const show = (nextView: typeof view, nextFilter: Filter) => {
    setView(nextView)
    setFilter(nextFilter)
    trash.clear()
  }

  // With all posts shown, each group goes to the section of its latest state. With one filter
  // chosen just that section is left and takes everything that passed the filter, without another
  // look at the state.
  const shownSections =
    view === 'trash'
      ? [{ id: 'trash', label: 'Papierkorb', groups: shown }]
      : sections
          .filter(({ id }) => filter === 'all' || filter === id)
          .map(({ id, label }) => ({
            id,
            label,
            groups: filter === 'all' ? shown.filter(({ latestState }) => latestState.group === id) : shown,
          }))
  // Counts all matching posts, not the drawn ones; the comparison with drawnRows tells whether
  // more are to come.
  const total = shownSections.reduce((sum, { groups }) => sum + groups.length, 0)
  const shownOthers = view === 'active' ? othersFor(filter) : []
  // Ignores search and filter on purpose of the empty state: it separates a list where nothing
  // matches from one that has nothing in it.
  const hasAny = inView.length > 0 || (view === 'active' && others.posts.length > 0)
  const isFiltered = search.trim() !== '' || filter !== 'all'

  // Brings a wished-for post into sight in steps. The answer is true only once it has been
  // scrolled to; each other path changes what is drawn or shown, or finds the post unknown, and
  // answers false.
  usePageWish('published-library', ({ channelPost }) => {
    if (!others.posts.some(({ id }) => id === channelPost)) return false
    // Searched in the filtered list, so -1 means that the post exists but the present view, filter
    // or search hides it.
    const place = shownOthers.findIndex(({ id }) => id === channelPost)
    // The place counts from zero, hence the one added. A post at place 25 with 20 drawn raises the
    // count to 26, after which 25 is no longer beyond the end and the scrolling can happen.
    if (place >= drawnOthers) {
      drawOthers(place + 1)
      return false
    }
    if (place >= 0) {
      document.getElementById(channelPostPlace(channelPost))?.scrollIntoView({ block: 'center' })
      return true
    }
    // What was narrowed before hides it.
    show('active', 'all')
    // The search has to go as well, since show resets just view and filter and a remaining search
    // could still hide the post.
    setSearch('')
    return false
  })

  return (
    <div className="sent">
      <div className="sent-tools">
        <div role="group" aria-label={t('Veröffentlichungen filtern')}>
          {filters.map(({ id, label }) => (
            <button
              key={id}
              type="button"
              className="sent-filter"
              aria-pressed={view === 'active' && filter === id}
              onClick={() => show('active', id)}
            >
              {t(label)} <span>{countFor(id)}</span>
            </button>
          ))}
          <button
            type="button"
            className="sent-filter"
            aria-pressed={view === 'trash'}
            onClick={() => show('trash', 'all')}
          >
            <Icon icon={Trash2} size={14} /> {t('Papierkorb')} <span>{trashed.length}</span>
          </button>
        </div>
        <SearchField
          className="sent-search"
          label={t('Veröffentlichungen durchsuchen')}
          placeholder={t('Titel oder Kanal suchen …')}
          value={search}
          onChange={setSearch}
        />
        <IconButton
          icon={RotateCw}
          edge
          label={t('Aktualisieren')}
          busy={history.loading}
          disabled={history.loading || trash.pending}
          onClick={() => void history.refresh().catch(() => {})}
        />
      </div>
      {trash.error && <ErrorBanner className="banner-in-sight" title={t(trash.error)} />}
      {Boolean(history.error) && (
        <ErrorBanner
          title={t('Veröffentlichungen konnten nicht geladen werden.')}
          action={
            <Button size="compact" onClick={() => void history.refresh().catch(() => {})}>
              {t('Erneut versuchen')}
            </Button>
          }
        >
          {history.ready && t('Der zuletzt geladene Verlauf bleibt sichtbar.')}
        </ErrorBanner>
      )}
      {view === 'trash' && shown.length > 0 && <TrashTools groups={shown} trash={trash} titleOf={titleOf} />}
      {history.loading && (
        <div role="status" aria-label={t('Veröffentlichungen werden geladen …')} className="sent-loading">
          <Skeleton />
          <Skeleton />
          <Skeleton />
        </div>
      )}
      <div className="sent-groups">
        {firstRows(shownSections, drawnRows).map(
          ({ id, label, groups, rows }) =>
            rows.length > 0 && (
              <section key={id} className="sent-section" data-group={id}>
                <h2>
                  {id === 'review' && <Icon icon={statusIcons['needs-you']} size={18} />}
                  {t(label)} <span>{groups.length}</span>
                </h2>
                <ul>
                  {rows.map((group) => {
                    // Looked up by the latest attempt. The same draft supplies the artwork and
                    // decides whether the row gets an onDraft at all.
                    const draft = draftOf(group.latest)
                    return (
                      <PublicationGroupRow
                        key={group.key}
                        group={group}
                        title={titleOf(group.latest) || t('Gespeicherter Beitrag')}
                        draft={draft}
                        results={resultsOf(group)}
                        trash={trash}
                        inTrash={view === 'trash'}
                        onResult={onResult}
                        onDraft={draft && ((opening) => void onDraft(draft, opening))}
                      />
                    )
                  })}
                </ul>
              </section>
            ),
        )}
        {drawnRows < total && <ListEnd key={drawnRows} onNear={() => drawRows(drawnRows + ROWS_AT_ONCE)} />}
        {shownOthers.length > 0 && (
          <OtherChannelPosts
            posts={shownOthers}
            drawn={drawnOthers}
            titleOf={nameOfDraft}
            toDraft={(post) => {
              // No opener is handed down when the post is over or its draft is missing or trashed,
              // so there is nothing to click.
              const draft = isOver(post, others.posts) ? undefined : draftOf(post)
              // The draft opens for this one channel, and goes to publishing only if mayAsk
              // permits it.
              const opening = { publish: mayAsk('channel-posts'), channels: [post.channel] }
              return draft && (() => void onDraft(draft, opening))
            }}
            onChanged={others.read}
          />
        )}
        {drawnOthers < shownOthers.length && (
          <ListEnd key={`others ${drawnOthers}`} onNear={() => drawOthers(drawnOthers + ROWS_AT_ONCE)} />
        )}
      </div>
      {shown.length === 0 && history.ready && shownOthers.length === 0 && (
        <EmptyState
          title={
            hasAny
              ? t('Keine passenden Veröffentlichungen')
              : view === 'trash'
                ? t('Dein Papierkorb ist leer')
                : t('Noch keine Veröffentlichungen')
          }
          text={
            hasAny
              ? t('Ändere deine Suche oder den Filter.')
              : view === 'trash'
                ? t('Lokal entfernte Veröffentlichungen kannst du hier wiederherstellen.')
                : t('Sobald du einen Beitrag veröffentlichst, siehst du hier das Ergebnis für jeden Kanal.')
          }
          action={
            isFiltered && (
              <Button
                onClick={() => {
                  // The view is left alone: a reset made in the trash stays in the trash.
                  setSearch('')
                  setFilter('all')
                }}
              >
                {t('Filter zurücksetzen')}
              </Button>
            )
          }
        />
      )}
      {trash.purging && <PurgeDialog trash={trash} />}
    </div>
  )
}

/** How many rows are drawn, until another list is shown. */
function useDrawnRows(name: string, list: string): [count: number, draw: (count: number) => void] {
  // The count is stored together with the list it belongs to, which makes an effect for resetting
  // it unnecessary.
  const [drawn, setDrawn] = useKeptState(name, { of: list, count: ROWS_AT_ONCE })
  // A count made for another list is ignored, not erased. After drawing 60 rows, another filter
  // starts at 20; going back without having drawn more there finds the 60 again.
  return [drawn.of === list ? drawn.count : ROWS_AT_ONCE, (count) => setDrawn({ of: list, count })]
}

/**
 * Spreads one row budget over the sections from top to bottom. With a count of 20 and sections of
 * 12, 15 and 5 groups, they get 12, 8 and 0 rows. The groups stay complete beside the rows, so a
 * heading can show the full number.
 */
function firstRows<Section extends { groups: readonly SentGroup[] }>(
  sections: readonly Section[],
  count: number,
): (Section & { rows: readonly SentGroup[] })[] {
  // Carried from one section to the next, so the sections must be mapped in page order. It cannot
  // fall below zero, as a slice is never longer than what is left.
  let left = count
  return sections.map((section) => {
    const rows = section.groups.slice(0, left)
    left -= rows.length
    return { ...section, rows }
  })
}

type Trash = ReturnType<typeof useLibraryTrash>

/**
 * Works on the whole filtered trash list, including posts whose rows are not drawn yet. The
 * selection holds attempt ids, so its number can be higher than that of the posts.
 */
function TrashTools({
  groups,
  trash,
  titleOf,
}: {
  groups: readonly SentGroup[]
  trash: Trash
  titleOf: (publication: ListedPublication) => string
}) {
  const { t } = useLocale()
  const { selected, select, pending } = trash
  // Active attempts are left out before the cut, so they use up none of the limit. The limit
  // counts attempts: three posts with two attempts each, one of them active, give five ids.
  const removable = groups
    .flatMap(({ occurrences }) =>
      occurrences.filter((attempt) => !isActiveAttempt(attempt)).map(({ id }) => id),
    )
    .slice(0, MOST_AT_ONCE)
  // Compared with the shortened list, so the box can be ticked even when the trash holds more than
  // the limit. The length check keeps an empty list from counting as fully selected.
  const hasAll = removable.length > 0 && removable.every((id) => selected.includes(id))
  return (
    <div className="sent-selection" role="group" aria-label={t('Papierkorb-Auswahl')}>
      <Checkbox
        checked={hasAll}
        disabled={pending || removable.length === 0}
        onChange={(on) => select(on ? removable : [])}
      >
        {hasAll ? t('Auswahl aufheben') : t('Alle angezeigten auswählen')}
      </Checkbox>
      {selected.length > 0 && (
        <>
          <span>
            {selected.length} {t('ausgewählt')}
          </span>
          <Button disabled={pending} onClick={() => trash.change(selected, false)}>
            {t('Auswahl wiederherstellen')}
          </Button>
          {trash.canPurge && (
            <Button
              look="danger"
              disabled={pending}
              onClick={() => trash.askPurge(selected, groups, titleOf)}
            >
              {t('Auswahl endgültig entfernen')}
            </Button>
          )}
        </>
      )}
    </div>
  )
}

/**
 * Drawn while trash.purging is set. Cancel and confirm go straight to the trash object, which
 * therefore decides when the dialog disappears.
 */
function PurgeDialog({ trash }: { trash: Trash }) {
  const { t } = useLocale()
  // The empty fallback satisfies the type for the case without a question. The number in the text
  // comes from ids, which are attempts, and not from the titles.
  const { ids, titles } = trash.purging ?? { ids: [], titles: [] }
  // Three titles are written out and the rest is counted: five titles give +2, while three or
  // fewer give zero or less and no addition.
  const more = titles.length - 3
  return (
    <ConfirmDialog
      title={t('Endgültig entfernen?')}
      summary={t('Veröffentlichungen endgültig löschen')}
      confirmLabel={t('Endgültig entfernen')}
      busyLabel={t('Wird endgültig entfernt …')}
      busy={trash.pending}
      error={trash.error}
      onCancel={trash.keep}
      onConfirm={trash.purge}
    >
      <b>{t('{count} lokale Veröffentlichungen', { count: ids.length })}</b>{' '}
      {ids.length === 1
        ? t('wird unwiderruflich aus Radarez gelöscht.')
        : t('werden unwiderruflich aus Radarez gelöscht.')}{' '}
      {t('Deine Entwürfe und Beiträge auf TikTok, Instagram und YouTube bleiben erhalten.')}
      <br />
      {titles.slice(0, 3).join(' · ')}
      {more > 0 && ` · ${t('+{n} weitere', { n: more })}`}
    </ConfirmDialog>
  )
}
