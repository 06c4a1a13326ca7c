import '../../features/drafts/DraftGrid.css'
import './ContentHub.css'
import { ArrowUpRight, ChevronLeft, ChevronRight, Plus } from 'lucide'
import { useDeferredValue, useRef, useState } from 'react'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { mayAsk } from '../../clients/may-ask.ts'
import { useFoundDrafts } from '../../clients/use-found-drafts.ts'
import { useKeptState } from '../../clients/use-kept-state.ts'
import { useActivityCenter } from '../../features/activity/activity-context.ts'
import type { ContentHubProps } from '../../features/frame/screen-props.ts'
import { Button } from '../../kit/Button.tsx'
import { ConfirmDialog } from '../../kit/ConfirmDialog.tsx'
import { EmptyState } from '../../kit/EmptyState.tsx'
import { IconButton } from '../../kit/IconButton.tsx'
import { PageHead } from '../../kit/PageHead.tsx'
import { Segmented } from '../../kit/Segmented.tsx'
import { DraftCard } from './DraftCard.tsx'
import { DraftTools } from './DraftTools.tsx'
import { keepPlace } from './keep-place.ts'
import { type DraftWish, everyDraft, listDrafts } from './list-drafts.ts'
import { PublishedLibrary } from './PublishedLibrary.tsx'

const CARDS_PER_PAGE = 15

type Tab = 'active' | 'trash' | 'sent'

/** Everything that was made, and where it went: slideshows, their trash, and every send. */
export default function ContentHub(props: ContentHubProps) {
  const { drafts, activeTab, onTab, onDraft, onCreate, onTrash, pendingTrash } = props
  const onPurge = mayAsk('drafts/purge') ? props.onPurge : undefined
  const { t } = useLocale()
  const activity = useActivityCenter()
  // Whoever comes back looks for their slideshows, also after a visit to the trash.
  const [view, setView] = useState<'active' | 'trash'>('active')
  const [wish, setWish] = useKeptState<DraftWish>('posts wish', everyDraft)
  const [chosenPage, setPage] = useKeptState('posts page', 1)
  const search = useDeferredValue(wish.search)
  const list = useRef<HTMLUListElement>(null)

  const trashed = drafts.filter(({ trashedAt }) => trashedAt)
  const active = drafts.filter(({ trashedAt }) => !trashedAt)
  const inView = view === 'trash' ? trashed : active
  // The trash has no tools to search it: all that would be emptied is listed.
  const applied = view === 'trash' ? everyDraft : { ...wish, search }
  const found = listDrafts(inView, applied, useFoundDrafts(applied.search.trim()))
  const pages = Math.max(1, Math.ceil(found.length / CARDS_PER_PAGE))
  const page = Math.min(chosenPage, pages)
  const shown = found.slice((page - 1) * CARDS_PER_PAGE, page * CARDS_PER_PAGE)

  const trash: typeof onTrash = (draft, trashed) => keepPlace(list.current, draft.id, onTrash(draft, trashed))
  const turnTo = (next: number) => {
    setPage(next)
    window.scrollTo({ top: 0 })
  }

  /** Whatever changes the list starts it at its first page. */
  const fromStart =
    <Value,>(change: (value: Value) => void) =>
    (value: Value) => {
      change(value)
      setPage(1)
    }
  const isSent = activeTab === 'published'
  function chooseTab(tab: Tab): void {
    if (tab !== 'sent') fromStart(setView)(tab)
    if (isSent !== (tab === 'sent')) onTab(isSent ? 'drafts' : 'published')
  }
  const create = (
    <Button look="primary" icon={Plus} className="hub-create" onClick={() => onCreate()}>
      {t('Neue Slideshow')}
    </Button>
  )

  return (
    <>
      <PageHead
        title={t('Beiträge')}
        sub={t('Alles, was du gemacht hast – und wohin es ging.')}
        actions={active.length > 0 && create}
      />
      <div className="hub-tools">
        <Segmented<Tab>
          label={t('Beiträge')}
          value={isSent ? 'sent' : view}
          options={[
            { value: 'active', label: `${t('Entwürfe')} ${active.length}` },
            { value: 'trash', label: `${t('Papierkorb')} ${trashed.length}` },
            // The results lead there, too; without them this is the only way.
            ...(isSent || !props.onResults ? [{ value: 'sent' as const, label: t('Versandverlauf') }] : []),
          ]}
          onChange={chooseTab}
        />
        {props.onResults && (
          <Button look="plain" trailing={ArrowUpRight} className="hub-results" onClick={props.onResults}>
            {t('Veröffentlicht')}
          </Button>
        )}
        {!isSent && view === 'trash' && trashed.length > 0 && onPurge && (
          <EmptyTrash ids={trashed.map(({ id }) => id)} onPurge={onPurge} busy={pendingTrash !== null} />
        )}
        {!isSent && view === 'active' && active.length > 0 && (
          <DraftTools wish={wish} onChange={fromStart(setWish)} />
        )}
      </div>
      {isSent ? (
        <PublishedLibrary drafts={drafts} onDraft={onDraft} onResult={props.onResult} />
      ) : (
        <>
          <p className="visually-hidden" role="status">
            {applied.search.trim() && `${t('Entwürfe')}: ${found.length}`}
          </p>
          {shown.length > 0 && (
            <ul ref={list} className="draft-grid">
              {shown.map((draft) => (
                <li key={draft.id} id={draft.id}>
                  <DraftCard
                    draft={draft}
                    onDraft={onDraft}
                    onTrash={trash}
                    onPurge={onPurge}
                    pendingTrash={pendingTrash === draft.id || pendingTrash === 'all'}
                    status={activity ? activity.draftStatus(draft.id) : null}
                    obstacle={activity?.trashObstacle(draft.id) ?? ''}
                  />
                </li>
              ))}
            </ul>
          )}
          {shown.length === 0 && inView.length > 0 && (
            <EmptyState
              title={t('Keine passenden Entwürfe')}
              text={t('Passe die Suche oder den Statusfilter an.')}
              action={
                <Button onClick={() => fromStart(setWish)({ ...everyDraft, sort: wish.sort })}>
                  {t('Filter zurücksetzen')}
                </Button>
              }
            />
          )}
          {inView.length === 0 && view === 'trash' && (
            <EmptyState
              title={t('Dein Papierkorb ist leer')}
              text={t('Gelöschte Entwürfe kannst du hier wiederherstellen.')}
            />
          )}
          {inView.length === 0 && view === 'active' && (
            <EmptyState
              title={t('Noch nichts hier')}
              text={t('Erstelle eine Slideshow aus deiner eigenen Idee.')}
              action={
                <>
                  {create}
                  <Button onClick={props.onDiscover}>{t('Vorlagen entdecken')}</Button>
                </>
              }
            />
          )}
          {pages > 1 && <Pager page={page} pages={pages} onChange={turnTo} />}
        </>
      )}
    </>
  )
}

function Pager({ page, pages, onChange }: { page: number; pages: number; onChange: (page: number) => void }) {
  const { t } = useLocale()
  return (
    <nav className="hub-pager" aria-label={t('Seite')}>
      <IconButton
        icon={ChevronLeft}
        label={t('Vorherige Seite')}
        disabled={page === 1}
        onClick={() => onChange(page - 1)}
      />
      <span>
        {t('Seite')} {page} {t('von')} {pages}
      </span>
      <IconButton
        icon={ChevronRight}
        label={t('Nächste Seite')}
        disabled={page === pages}
        onClick={() => onChange(page + 1)}
      />
    </nav>
  )
}

function EmptyTrash({
  ids,
  onPurge,
  busy,
}: {
  ids: string[]
  onPurge: NonNullable<ContentHubProps['onPurge']>
  busy: boolean
}) {
  const { t } = useLocale()
  const [asked, setAsked] = useState<readonly string[] | null>(null)
  // What comes into the trash elsewhere meanwhile stays there.
  const chosen = ids.filter((id) => asked?.includes(id))
  const text =
    chosen.length === 1
      ? '{count} Entwurf wird unwiderruflich gelöscht.'
      : '{count} Entwürfe werden unwiderruflich gelöscht.'
  return (
    <>
      <Button look="danger" disabled={busy} onClick={() => setAsked(ids)}>
        {t('Papierkorb leeren')}
      </Button>
      {chosen.length > 0 && (
        <ConfirmDialog
          title={t('Papierkorb leeren?')}
          confirmLabel={t('Endgültig löschen')}
          busyLabel={t('Wird gelöscht …')}
          busy={busy}
          onCancel={() => setAsked(null)}
          onConfirm={async () => {
            await onPurge(chosen)
            // What was refused is told on the page.
            setAsked(null)
          }}
        >
          {t(text, { count: chosen.length })} {t('Bereits veröffentlichte Beiträge bleiben erhalten.')}
        </ConfirmDialog>
      )}
    </>
  )
}
