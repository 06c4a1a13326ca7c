import type { JSX } from 'react'
import { useLocale } from '../../../clients/LocaleProvider.tsx'
import { Button } from '../../../kit/Button.tsx'
import { TextField } from '../../../kit/TextField.tsx'
import { getFormattingLocale } from '../../../locales/translate.ts'
import type { SavedSearches } from '../use-saved-searches.ts'

/** Keeps the current search under a name. */
export function SaveSearchForm({ searches, query }: { searches: SavedSearches; query: string }): JSX.Element {
  const { t } = useLocale()
  const { presets, writable, name, selected, error } = searches
  const comparable = (text: string) => text.trim().toLocaleLowerCase(getFormattingLocale())
  const isKnown = presets.some((preset) => comparable(preset.name) === comparable(name))
  return (
    <form
      className="save-search"
      onSubmit={(event) => {
        event.preventDefault()
        searches.save()
      }}
    >
      <h3>{t('Suche speichern')}</h3>
      <TextField
        label={t('Name der gespeicherten Suche')}
        labelHidden
        maxLength={60}
        placeholder={t('Name, z. B. Gebetsideen · 1 Mio.+')}
        value={name}
        onChange={searches.setName}
      />
      <div className="save-search-actions">
        <Button type="submit" disabled={!writable || !name.trim() || !query.trim()}>
          {t(isKnown ? 'Suche aktualisieren' : 'Suche speichern')}
        </Button>
        {selected && (
          <Button look="danger" disabled={!writable} onClick={searches.remove}>
            {t('Entfernen')}
          </Button>
        )}
      </div>
      {error && (
        <p role="alert" className="discover-problem">
          {t(error)}
        </p>
      )}
    </form>
  )
}
