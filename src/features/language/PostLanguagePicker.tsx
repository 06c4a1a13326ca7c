/*
 * Shows the language in effect for a post and lets people change it in a menu. A post's own
 * language wins over the brand's, and the menu's top option gives the own one up. Choices leave as
 * a language or as null, where null means following the brand; the component itself remembers just
 * whether the menu is open.
 */
import './PostLanguagePicker.css'
import { ChevronDown, Languages } from 'lucide'
import { type JSX, useRef, useState } from 'react'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import type { Align, Side } from '../../kit/floating/place-anchored.ts'
import { Icon } from '../../kit/Icon.tsx'
import { Tooltip } from '../../kit/Tooltip.tsx'
import {
  type ContentLanguage,
  contentLanguageNativeName,
  normalizeContentLanguage,
} from '../../models/language/content-language.ts'
import { LanguageMenu } from './LanguageMenu.tsx'

/**
 * Stands for following the brand inside the menu, which needs a string where the callers use null.
 * It must not be a code that normalizing accepts as a language.
 */
const AS_BRAND = 'as-brand'

/** The language of one post: the brand's, or one of its own. */
export function PostLanguagePicker({
  value,
  brandLanguage = 'de',
  onChange,
  disabled = false,
  defaultLabel = 'Wie die Marke',
  title = 'Sprache für diesen Beitrag',
  side,
  align,
}: {
  /** The post's own language; null follows the brand. */
  value: string | null | undefined
  /** Null as long as nobody knows what the default comes to. */
  brandLanguage?: string | null
  onChange: (language: ContentLanguage | null) => void
  disabled?: boolean
  /** German, as the next one. */
  defaultLabel?: string
  /** What the language is for. */
  title?: string
  side?: Side
  align?: Align
}): JSX.Element {
  const { t } = useLocale()
  const button = useRef<HTMLButtonElement>(null)
  const [open, setOpen] = useState(false)
  const own = normalizeContentLanguage(value)
  // Null stays null, for a default that is not known yet; any other value that is no known
  // language counts as German.
  const brand = brandLanguage === null ? null : (normalizeContentLanguage(brandLanguage) ?? 'de')
  const language = own ?? brand
  // With neither an own nor a known brand language, the button shows the default's label instead
  // of a name.
  const name = language ? contentLanguageNativeName(language) : t(defaultLabel)
  const label = t(title)
  const pick = (choice: string) => {
    setOpen(false)
    const picked = normalizeContentLanguage(choice)
    // Picking the brand's own language counts as following it. With the brand on de, a pick of de
    // reports null, while en reports en. Such a post then changes along with its brand.
    onChange(picked === brand ? null : picked)
  }
  return (
    <>
      <Tooltip label={label} disabled={open}>
        <button
          ref={button}
          type="button"
          className="post-language"
          data-own={own ? '' : undefined}
          aria-label={`${label}: ${name}`}
          aria-haspopup="listbox"
          aria-expanded={open}
          disabled={disabled}
          onClick={() => setOpen(!open)}
        >
          <Icon icon={Languages} />
          <span lang={language ?? undefined}>{name}</span>
          <Icon icon={ChevronDown} size={14} />
        </button>
      </Tooltip>
      <LanguageMenu
        open={open}
        anchor={button}
        value={own ?? AS_BRAND}
        top={{ value: AS_BRAND, label: t(defaultLabel), hint: brand ? contentLanguageNativeName(brand) : '' }}
        label={label}
        side={side}
        align={align}
        onPick={pick}
        onClose={() => setOpen(false)}
      />
    </>
  )
}
