/*
 * Lets people choose whether a brand's new posts follow the app's language or use one of their
 * own. The incoming value is normalized once, and the checked radio, the hint below and the mark
 * in the menu derive from that result. The first radio reports the automatic setting at once,
 * while the second opens the language menu and reports after a pick there. Apart from the open
 * menu nothing is stored here: a choice shows up when the caller passes it back as the value.
 */
import './ContentLanguageSetting.css'
import { ChevronDown, Languages } from 'lucide'
import { type JSX, useId, useRef, useState } from 'react'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { Icon } from '../../kit/Icon.tsx'
import {
  CONTENT_LANGUAGE_AUTO,
  contentLanguageNativeName,
  normalizeContentLanguageSetting,
  type ContentLanguageSetting as Setting,
  shownLanguageName,
  uiContentLanguage,
} from '../../models/language/content-language.ts'
import { LanguageMenu } from './LanguageMenu.tsx'

/** The language of a brand's posts: the app's, or one of its own. */
export function ContentLanguageSetting({
  value,
  onChange,
}: {
  /**
   * Unknown on purpose: whatever was stored may come in, and the normalizing below settles it
   * before anything reads it.
   */
  value: unknown
  onChange: (setting: Setting) => void
}): JSX.Element {
  const { t, locale } = useLocale()
  const id = useId()
  const button = useRef<HTMLButtonElement>(null)
  // Opening the menu changes no setting, so closing it without a pick leaves the first radio
  // checked.
  const [open, setOpen] = useState(false)
  const setting = normalizeContentLanguageSetting(value)
  const followsApp = setting === CONTENT_LANGUAGE_AUTO
  const label = t('Sprache der Beiträge')
  return (
    <div className="field">
      <span className="field-label" id={id}>
        {label}
      </span>
      <div className="content-language" role="radiogroup" aria-labelledby={id}>
        <button
          type="button"
          role="radio"
          aria-checked={followsApp}
          onClick={() => onChange(CONTENT_LANGUAGE_AUTO)}
        >
          {t('Wie die App')} · {shownLanguageName(uiContentLanguage(locale), locale)}
        </button>
        <button
          ref={button}
          type="button"
          role="radio"
          aria-checked={!followsApp}
          aria-haspopup="listbox"
          onClick={() => setOpen(!open)}
        >
          <Icon icon={Languages} />
          {followsApp ? (
            t('Andere Sprache')
          ) : (
            <span lang={setting}>{contentLanguageNativeName(setting)}</span>
          )}
          <Icon icon={ChevronDown} size={14} />
        </button>
      </div>
      <p className="field-hint">
        {followsApp
          ? t(
              'Neue Entwürfe, Vorlagen und KI-Texte folgen der App-Sprache. Bestehende Entwürfe behalten ihre Sprache.',
            )
          : t(
              'Neue Entwürfe, Vorlagen und KI-Texte sind auf {language}, egal in welcher Sprache die App läuft.',
              {
                language: shownLanguageName(setting, locale),
              },
            )}
      </p>
      <LanguageMenu
        open={open}
        anchor={button}
        value={setting}
        label={label}
        onPick={(code) => {
          setOpen(false)
          // The menu hands over a plain string, which has to become a setting again before it goes
          // to the caller.
          onChange(normalizeContentLanguageSetting(code))
        }}
        onClose={() => setOpen(false)}
      />
    </div>
  )
}
