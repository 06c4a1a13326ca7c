/*
 * Offers the fonts in a searchable popover, each row showing the sample text in its own letters.
 * The sections from font-choices are flattened into one list, and arrow keys, pointer and Enter
 * all work on an index into it. Choosing remembers the font, closes the popover and reports the id
 * to the parent. A row loads its font only when it scrolls near, and a set shared by all pickers
 * keeps which rows have done so.
 */
import './FontPicker.css'
import { Check, ChevronDown, ChevronUp, Search } from 'lucide'
import {
  type JSX,
  type KeyboardEvent,
  useEffect,
  useId,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
} from 'react'
import { useLocale } from '../../../clients/LocaleProvider.tsx'
import { Popover } from '../../../kit/floating/Popover.tsx'
import { Icon } from '../../../kit/Icon.tsx'
import { getFormattingLocale } from '../../../locales/translate.ts'
import { FONT_OPTIONS, getFontInfo } from '../../../models/slide/fonts.ts'
import type { FontStyleId } from '../../../models/slide/slide-types.ts'
import { loadTypographyFonts } from '../../../render/page-fonts.ts'
import { useEditor } from '../editor-state.ts'
import { deckFonts, fontSample, fontSections, readRecentFonts, rememberFont } from './font-choices.ts'

/** Fonts that were shown once in their own letters. */
const shownFonts = new Set<string>()

/** A font, chosen by how the user's own words look in it. */
export function FontPicker({
  value = 'classic',
  onChange,
  label,
  sample = '',
}: {
  value?: string
  onChange: (id: FontStyleId) => void
  label?: string
  sample?: string
}): JSX.Element {
  const { t } = useLocale()
  const { props } = useEditor()
  const opener = useRef<HTMLButtonElement>(null)
  const search = useRef<HTMLInputElement>(null)
  const listId = useId()
  const [open, setOpen] = useState(false)
  const [query, setQuery] = useState('')
  // Passed as a function, so the remembered fonts are read at the first render only; later changes
  // come through choose.
  const [recent, setRecent] = useState(readRecentFonts)
  const used = useMemo(() => deckFonts(props.slides), [props.slides])
  const sections = fontSections({ all: FONT_OPTIONS, used, recent, query, locale: getFormattingLocale() })
  // A font can stand in more than one section, so each row keeps its section, which also makes its
  // React key unique.
  const options = sections.flatMap(({ id, fonts }) => fonts.map((font) => ({ section: id, font })))
  // Gives -1 when the section doesn't hold the current font.
  const currentIn = (section: string) =>
    options.findIndex((option) => option.font.id === value && option.section === section)
  // The highlight begins at the current font in the full list, or in the hits while searching, and
  // at row 0 if it isn't there.
  const first = Math.max(0, currentIn(query.trim() ? 'search' : 'all'))
  const [chosen, setChosen] = useState<{ key: string; index: number } | null>(null)
  // An index has meaning only for the list it was set in. With 24 rows and no query the key is
  // "|classic|24"; typing "s" changes it, and the highlight falls back to first without an effect
  // that resets it.
  const key = `${query}|${value}|${options.length}`
  const active = chosen?.key === key ? chosen.index : first

  const ariaLabel = label ?? t('Schrift wählen')
  const shown = fontSample(sample)
  const font = getFontInfo(value)

  const close = () => {
    setOpen(false)
    setQuery('')
  }
  const choose = (id: string) => {
    // The returned list goes into the state, so the section is up to date when the popover opens
    // next.
    setRecent(rememberFont(id, recent))
    close()
    onChange(id as FontStyleId)
    // The search field that had the focus goes away with the popover, so the keyboard continues
    // from the button.
    opener.current?.focus()
  }
  const keyPressed = (event: KeyboardEvent) => {
    // Any other key gives undefined and falls through to the Enter check.
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.key]
    if (step) {
      // Keeps the page from scrolling and the text cursor from jumping within the search field.
      event.preventDefault()
      // The first arrow press only opens the list; the highlight stays on the current font.
      if (!open) setOpen(true)
      else if (options.length > 0) {
        // Adding the length keeps the remainder from going negative: with 5 rows, up from row 0
        // gives (0 - 1 + 5) % 5 = 4, the last one.
        setChosen({ key, index: (active + step + options.length) % options.length })
      }
    } else if (event.key === 'Enter' && open && options[active]) {
      // On the button, Enter would otherwise also count as a click and toggle the popover.
      event.preventDefault()
      choose(options[active].font.id)
    }
  }
  return (
    <>
      <button
        ref={opener}
        type="button"
        className="font-picker"
        aria-label={`${ariaLabel}: ${t(font.label)}`}
        aria-haspopup="listbox"
        aria-expanded={open}
        style={{ fontFamily: font.family }}
        onClick={() => (open ? close() : setOpen(true))}
        onKeyDown={keyPressed}
      >
        <span>{t(font.label)}</span>
        <Icon icon={open ? ChevronUp : ChevronDown} size={14} />
      </button>
      <Popover
        open={open}
        anchor={opener}
        role="none"
        matchAnchorWidth
        exclusive
        initialFocus={search}
        className="font-popover"
        style={{ maxHeight: 'min(460px, 100dvh - 16px)' }}
        onClose={close}
      >
        <label className="font-search">
          <Icon icon={Search} size={14} />
          <input
            ref={search}
            type="text"
            role="combobox"
            aria-label={t('Schriften suchen')}
            aria-expanded="true"
            aria-controls={listId}
            aria-activedescendant={options.length > 0 ? `${listId}-${active}` : undefined}
            placeholder={t('Schriften suchen …')}
            autoComplete="off"
            spellCheck={false}
            value={query}
            onChange={(event) => setQuery(event.target.value)}
            onKeyDown={keyPressed}
          />
        </label>
        <div id={listId} role="listbox" aria-label={ariaLabel} className="font-list">
          {options.length === 0 && <p className="inspector-note">{t('Keine Schrift gefunden.')}</p>}
          {options.map((option, index) => (
            <div key={`${option.section}-${option.font.id}`} role="none">
              {option.section !== options[index - 1]?.section && option.section !== 'search' && (
                <h3>{t(sections.find(({ id }) => id === option.section)?.label ?? '')}</h3>
              )}
              <FontChoice
                id={`${listId}-${index}`}
                font={option.font}
                sample={shown}
                isCurrent={option.font.id === value}
                isActive={index === active}
                onActive={() => setChosen({ key, index })}
                onChoose={() => choose(option.font.id)}
              />
            </div>
          ))}
        </div>
      </Popover>
    </>
  )
}

/**
 * One row of the list. It never takes the focus by Tab, since the search field keeps it and points
 * to the active row by id.
 */
function FontChoice({
  id,
  font,
  sample,
  isCurrent,
  isActive,
  onActive,
  onChoose,
}: {
  id: string
  font: (typeof FONT_OPTIONS)[number]
  sample: string
  isCurrent: boolean
  isActive: boolean
  onActive: () => void
  onChoose: () => void
}): JSX.Element {
  const { t } = useLocale()
  const element = useRef<HTMLButtonElement>(null)
  // A font that any picker has shown before starts as seen, so reopening the list needs no
  // observer for it.
  const [seen, setSeen] = useState(shownFonts.has(font.id))

  useLayoutEffect(() => {
    // With "nearest", a row that is already in view doesn't move the list.
    if (isActive) element.current?.scrollIntoView({ block: 'nearest' })
  }, [isActive])
  useEffect(() => {
    if (seen || !element.current) return
    // Fonts load when they come into view, not all twenty at once.
    const observer = new IntersectionObserver(
      ([entry]) => {
        // An observer also reports once right after observe(), even for a row that is out of view.
        if (!entry?.isIntersecting) return
        shownFonts.add(font.id)
        // Nothing waits for the load: the family is set at once, and the browser swaps the letters
        // when the font is there.
        void loadTypographyFonts({ family: font.family, weight: font.weights[0]! })
        setSeen(true)
      },
      { rootMargin: '32px 0px' },
    )
    observer.observe(element.current)
    // Runs when the row is seen as well as when it goes away, so each row is observed until its
    // first appearance at most.
    return () => observer.disconnect()
  }, [seen, font])

  return (
    <button
      ref={element}
      id={id}
      type="button"
      role="option"
      aria-selected={isCurrent}
      tabIndex={-1}
      className="font-choice"
      data-active={isActive || undefined}
      onPointerMove={() => !isActive && onActive()}
      onClick={onChoose}
    >
      <span style={seen || isCurrent ? { fontFamily: font.family } : undefined}>{sample}</span>
      <small>{t(font.label)}</small>
      {isCurrent && <Icon icon={Check} size={14} />}
    </button>
  )
}
