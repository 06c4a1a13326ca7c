/*
 * A dialog with one text field above a list of drafts, a Discover search and actions. Each render
 * builds a flat `items` list from the text, and arrows, pointer and Enter all work on that list.
 * The focus stays in the field while `aria-activedescendant` names the active option. Running an
 * option closes the palette first and then calls its `run`.
 */
import './QuickOpen.css'
import { Compass, File, Globe, type IconNode, Plus, Search, Settings } from 'lucide'
import {
  type JSX,
  type KeyboardEvent,
  type RefObject,
  useEffect,
  useId,
  useLayoutEffect,
  useRef,
  useState,
} from 'react'
import { useLocale } from '../clients/LocaleProvider.tsx'
import { wishFor } from '../clients/page-wishes.ts'
import { shortcut } from '../clients/platform.ts'
import { useFoundDrafts } from '../clients/use-found-drafts.ts'
import { getFormattingLocale } from '../locales/translate.ts'
import type { DraftCard } from '../models/drafts/draft-card.ts'
import { DraftArtwork } from './DraftArtwork.tsx'
import { Icon } from './Icon.tsx'
import { KeyCap } from './KeyCap.tsx'
import { Modal } from './Modal.tsx'
import { draftItems, type QuickOpenItem } from './quick-open-items.ts'

/**
 * The order here is the order on screen and also the order in which the arrows pass through the
 * options.
 */
const groups = [
  { id: 'posts', heading: 'Beiträge' },
  { id: 'templates', heading: 'Entdecken' },
  { id: 'actions', heading: 'Aktionen' },
] as const

/**
 * How long in milliseconds a new first option must have stood before Enter takes it.
 */
const READING_MS = 400

/** One field that finds drafts, searches Discover and leads to every page. */
export function QuickOpen({
  drafts,
  navigation,
  onNavigate,
  onDraft,
  onSettings,
  onCreate,
  onConnect,
  onClose,
  typed,
}: {
  drafts: readonly DraftCard[]
  /** The rail's pages, with German labels. */
  navigation: readonly { page: string; label: string; icon?: IconNode }[]
  onNavigate: (page: string) => void
  onDraft: (draft: DraftCard) => void
  onSettings: () => void
  onCreate?: () => void
  /** Only where the research browser is connected by hand. */
  onConnect?: () => void
  onClose: () => void
  /** What was typed before the field was there. */
  typed?: RefObject<string>
}): JSX.Element {
  const { t } = useLocale()
  const listId = useId()
  const list = useRef<HTMLDivElement>(null)
  const [text, setText] = useState('')
  /** By its key: options that are found later don't move it. Null is the first one. */
  const [chosen, setChosen] = useState<string | null>(null)

  const query = text.trim()
  // Lowercased by the rules of the formatting locale, as the action labels are below, so the two
  // can be compared. `query` keeps its case for the Discover label and wish.
  const search = query.toLocaleLowerCase(getFormattingLocale())
  const foundInTexts = useFoundDrafts(query)

  // The label is translated here, so the filter below searches what the user sees and not the
  // German source text.
  const action = (key: string, label: string, icon: IconNode | undefined, run: () => void, kbd?: string) => ({
    key,
    group: 'actions' as const,
    label: t(label),
    icon,
    kbd,
    run,
  })
  const actions: QuickOpenItem[] = [
    ...(onCreate ? [action('new', 'Neue Slideshow', Plus, onCreate)] : []),
    ...navigation.map(({ page, label, icon }) => action(`page:${page}`, label, icon, () => onNavigate(page))),
    action('settings', 'Einstellungen', Settings, onSettings, shortcut(',')),
    ...(onConnect ? [action('connect', 'Recherche-Browser verbinden', Globe, onConnect)] : []),
  ]
  // An empty search is contained in every label, so all actions show before anything is typed.
  const found = [
    ...draftItems(drafts, { search, foundInTexts }, { t, open: onDraft }),
    ...actions.filter(({ label }) => label.toLocaleLowerCase(getFormattingLocale()).includes(search)),
  ]
  // Kept out of `found`, so the note about no matches can appear while this option is still
  // offered.
  const discover: QuickOpenItem = {
    key: 'template-search',
    group: 'templates',
    label: t('„{query}“ entdecken', { query }),
    icon: Compass,
    // The wish is left before navigating, so it is already there when the page opens.
    run: () => {
      wishFor('discover', { search: query, start: false })
      onNavigate('discover')
    },
  }
  // Follows `groups`, so positions in this flat list match the screen. The Discover option joins
  // only once there is something to search for.
  const items = groups.flatMap(({ id }) =>
    id === 'templates' ? (search ? [discover] : []) : found.filter(({ group }) => group === id),
  )
  // `findIndex` gives -1 when nothing is chosen or the chosen option has gone; `Math.max` turns
  // that into 0, the first option.
  const active = Math.max(
    0,
    items.findIndex(({ key }) => key === chosen),
  )
  const first = useFirst(text, items)

  // Takes over the early keystrokes before the browser paints, so the field is not seen empty
  // first.
  useLayoutEffect(() => {
    if (typed?.current) setText(typed.current)
  }, [typed])

  // biome-ignore lint/correctness/useExhaustiveDependencies: another text brings other options
  useLayoutEffect(() => {
    // "nearest" scrolls only as far as needed and leaves the list still when the option is already
    // in view.
    list.current?.querySelector('[aria-selected="true"]')?.scrollIntoView({ block: 'nearest' })
  }, [active, text])

  const run = (item: QuickOpenItem | undefined) => {
    if (!item) return
    // Closing comes first, so whatever the option opens follows after the palette has been told to
    // go.
    onClose()
    item.run()
  }
  const choose = (item: QuickOpenItem | undefined) => setChosen(item?.key ?? null)
  const keyPressed = (event: KeyboardEvent) => {
    // Undefined for all keys but the two arrows. Adding the length before the modulo makes the
    // list go around: with 6 items, up from 0 gives (0 - 1 + 6) % 6 = 5, and down from 5 gives 6 %
    // 6 = 0. Keys that match no branch return early and keep their default, so typing still works.
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.key]
    if (event.key === 'Escape') {
      // Keeps the key from handlers further up, so one press closes once.
      event.stopPropagation()
      onClose()
    } else if (event.key === 'Enter') run(chosen ? items[active] : first())
    else if (step) choose(items[(active + step + items.length) % items.length])
    else return
    event.preventDefault()
  }

  return (
    <Modal title={t('Schnell öffnen')} className="quick-open w720" initialFocus="input" onClose={onClose}>
      <div className="quick-open-search">
        <Icon icon={Search} size={18} />
        <input
          type="text"
          role="combobox"
          aria-label={t('Bereich oder Entwurf suchen')}
          aria-expanded="true"
          aria-controls={listId}
          aria-activedescendant={items[active] && `${listId}-${active}`}
          aria-autocomplete="list"
          autoComplete="off"
          spellCheck={false}
          placeholder={t('Beiträge, Vorlagen, Einstellungen suchen …')}
          value={text}
          onChange={(event) => {
            setText(event.target.value)
            // A new text drops the earlier choice, and the first option becomes active again.
            setChosen(null)
          }}
          onKeyDown={keyPressed}
        />
        <KeyCap>esc</KeyCap>
      </div>
      {found.length === 0 && (
        <p className="quick-open-none" role="status">
          {t('Kein Treffer. Suche nach einem Bereich oder einem Wort aus deinem Entwurf.')}
        </p>
      )}
      <div
        ref={list}
        id={listId}
        className="quick-open-list"
        role="listbox"
        aria-label={t('Bereiche und gespeicherte Entwürfe')}
        // A press on an option leaves the focus in the field.
        onMouseDown={(event) => event.preventDefault()}
      >
        {groups.map(({ id, heading }) => {
          const own = items.filter(({ group }) => group === id)
          if (own.length === 0) return null
          return (
            <div key={id} role="group" aria-label={t(heading)}>
              <p className="quick-open-heading" aria-hidden="true">
                {t(heading)}
              </p>
              {own.map((item) => {
                // The position among all items, not within the group, because `active` and the
                // option ids count through the whole list.
                const index = items.indexOf(item)
                return (
                  <Option
                    key={item.key}
                    id={`${listId}-${index}`}
                    item={item}
                    selected={index === active}
                    onPoint={() => choose(item)}
                    onRun={() => run(item)}
                  />
                )
              })}
            </div>
          )
        })}
      </div>
      <div className="quick-open-foot">
        <span>{t('↑ ↓ Auswählen')}</span>
        <span>{t('↵ Öffnen')}</span>
      </div>
    </Modal>
  )
}

/** Answers what is meant by the first option: one that was only just found has not been read yet. */
function useFirst(text: string, items: readonly QuickOpenItem[]): () => QuickOpenItem | undefined {
  const key = items[0]?.key
  // A ref, since remembering this must not cause another render.
  const shown = useRef({ text, key, before: key, since: 0 })
  useEffect(() => {
    const last = shown.current
    // When the text is unchanged but the first key went from A to B, `before` is A, and for 400 ms
    // Enter still means A. When the text itself changed, `before` is the new first key, so there
    // is nothing older to fall back on.
    shown.current = { text, key, before: last.text === text ? last.key : key, since: performance.now() }
  }, [text, key])
  return () => {
    // Read at the time of the key press, not at render, as the time passed decides the answer.
    const { before, since } = shown.current
    const isRead = performance.now() - since > READING_MS
    // If the earlier option is no longer in the list, the current first one is taken.
    return (!isRead && items.find((item) => item.key === before)) || items[0]
  }
}

function Option({
  id,
  item,
  selected,
  onPoint,
  onRun,
}: {
  id: string
  item: QuickOpenItem
  selected: boolean
  /**
   * Called on pointer movement only while the option is not selected, so moving about within it
   * sets no state.
   */
  onPoint: () => void
  onRun: () => void
}): JSX.Element {
  return (
    // biome-ignore lint/a11y/useKeyWithClickEvents: the search field has the focus and takes the keys
    // biome-ignore lint/a11y/useFocusableInteractive: as above
    <div
      id={id}
      className="quick-open-option"
      role="option"
      aria-selected={selected}
      onPointerMove={() => !selected && onPoint()}
      onClick={onRun}
    >
      <span className="quick-open-mark">
        {item.thumb ? (
          <DraftArtwork draft={item.thumb} maxWidth={56} />
        ) : (
          <Icon icon={item.icon ?? File} size={17} />
        )}
      </span>
      <span className="quick-open-label">{item.label}</span>
      {item.detail && <span className="quick-open-detail">{item.detail}</span>}
      {item.kbd && <KeyCap>{item.kbd}</KeyCap>}
    </div>
  )
}
