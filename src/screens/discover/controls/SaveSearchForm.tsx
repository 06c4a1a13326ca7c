import type { JSX } from 'react'
import { useLocale } from '../../../clients/LocaleProvider.tsx'
import { Button } from '../../../kit/Button.tsx'
import { TextField } from '../../../kit/TextField.tsx'
import { getFormattingLocale } from '../../../locales/translate.ts'
import type { SavedSearches } from '../use-saved-searches.ts'

/** Keeps the current search under a name. */
export function SaveSearchForm({ searches, query }: { searches: SavedSearches; query: string }): JSX.Element {
  const { t } = useLocale()
  const { presets, writable, name, error } = searches
  const comparable = (text: string) => text.trim().toLocaleLowerCase(getFormattingLocale())
  const named = presets.find((preset) => comparable(preset.name) === comparable(name))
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
          {t(named ? 'Suche aktualisieren' : 'Suche speichern')}
        </Button>
        {named && (
          <Button look="danger" disabled={!writable} onClick={() => searches.remove(named.id)}>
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
