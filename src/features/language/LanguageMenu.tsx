/*
 * Shows a popover with a search field and the languages that match it. The outer component passes
 * placement and closing to the popover and the rest to the inner list, which holds the search text
 * and handles the keys. A pick goes straight to the caller, and closing the menu afterwards is up
 * to the caller too.
 */
import './LanguageMenu.css'
import { Check, Search } from 'lucide'
import { type JSX, type KeyboardEvent, useState } from 'react'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import type { Anchor } from '../../kit/floating/anchor.ts'
import { Popover } from '../../kit/floating/Popover.tsx'
import type { Align, Side } from '../../kit/floating/place-anchored.ts'
import { Icon } from '../../kit/Icon.tsx'
import { CONTENT_LANGUAGES, shownLanguageName } from '../../models/language/content-language.ts'

export interface LanguageMenuProps {
  open: boolean
  anchor: Anchor
  /** A language code, or the value of the top option. */
  value: string | null
  onPick: (value: string) => void
  onClose: () => void
  /** Stands above the languages, for following something else. Texts come translated. */
  top?: { value: string; label: string; hint: string }
  /** Translated. */
  label: string
  side?: Side
  align?: Align
}

/** The languages that posts can be written in, with a search. */
export function LanguageMenu({
  open,
  anchor,
  onClose,
  side,
  align,
  ...list
}: LanguageMenuProps): JSX.Element {
  return (
    <Popover
      open={open}
      anchor={anchor}
      side={side}
      align={align ?? 'start'}
      width={300}
      label={list.label}
      exclusive
      initialFocus="input"
      onClose={onClose}
    >
      <LanguageMenuList {...list} />
    </Popover>
  )
}

function LanguageMenuList({
  value,
  onPick,
  top,
  label,
}: Pick<LanguageMenuProps, 'value' | 'onPick' | 'top' | 'label'>): JSX.Element {
  const { t, locale } = useLocale()
  const [text, setText] = useState('')
  // Blanks alone count as no search: an empty query is contained in every name, so all languages
  // stay, and the top option stays with them.
  const query = text.trim().toLowerCase()
  // The search looks at the code, the native name, the prompt name and the name in the app's
  // language. " DE " becomes "de" and finds the code de as well as names with "de" in them.
  const found = CONTENT_LANGUAGES.map(({ code, nativeName, promptName }) => ({
    code,
    nativeName,
    promptName,
    name: shownLanguageName(code, locale),
  })).filter((language) => Object.values(language).some((name) => name.toLowerCase().includes(query)))

  // Sits on the element around both search and list, so keys from the field and from the options
  // bubble up to it.
  const keyPressed = (event: KeyboardEvent<HTMLDivElement>) => {
    const [only, ...others] = found
    // Enter in the search picks when exactly one language is left; with none or several it does
    // nothing. On a focused option it passes through here, and the button's own click does the
    // picking.
    if (event.key === 'Enter' && event.target instanceof HTMLInputElement) {
      event.preventDefault()
      if (only && others.length === 0) onPick(only.code)
    }
    if (event.key !== 'ArrowDown' && event.key !== 'ArrowUp') return
    // Otherwise the arrows would also move the text cursor or scroll the list.
    event.preventDefault()
    const options = [...event.currentTarget.querySelectorAll<HTMLElement>('button')]
    // It is -1 while the focus is in the search: down then leads to option 0, up to the last one.
    const at = options.indexOf(document.activeElement as HTMLElement)
    const next = event.key === 'ArrowDown' ? at + 1 : at < 0 ? options.length - 1 : at - 1
    // The ends hold instead of wrapping: with five options, down on index 4 gives 5 and is cut
    // back to 4. Without options the index is 0, nothing is found there, and the focus stays.
    options[Math.max(0, Math.min(next, options.length - 1))]?.focus()
  }
  // Draws the top option and the languages alike. Its value is also the key, so the top value must
  // not equal a language code.
  const option = (entry: { value: string; name: string; hint: string; lang?: string }) => (
    <button
      key={entry.value}
      type="button"
      role="option"
      aria-selected={entry.value === value}
      onClick={() => onPick(entry.value)}
    >
      <strong lang={entry.lang}>{entry.name}</strong>
      {entry.value === value && <Icon icon={Check} size={14} />}
      <small>{entry.hint}</small>
    </button>
  )
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the arrow keys lead from the search into the list
    <div className="language-menu" onKeyDown={keyPressed}>
      <div className="language-menu-search">
        <Icon icon={Search} />
        <input
          className="field-input"
          value={text}
          aria-label={t('Sprache suchen …')}
          placeholder={t('Sprache suchen …')}
          onChange={(event) => setText(event.target.value)}
        />
      </div>
      <div className="language-menu-list" role="listbox" aria-label={label}>
        {top && !query && option({ value: top.value, name: top.label, hint: top.hint })}
        {found.map(({ code, nativeName, name }) =>
          option({ value: code, name: nativeName, hint: name, lang: code }),
        )}
      </div>
      {found.length === 0 && <p className="language-menu-none">{t('Keine passende Sprache.')}</p>}
    </div>
  )
}
