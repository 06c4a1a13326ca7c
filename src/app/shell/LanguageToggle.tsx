import { useLocale } from '../../clients/LocaleProvider.tsx'
import { Segmented } from '../../kit/Segmented.tsx'

/** Switches the interface between English and German, at once and without a reload. */
export function LanguageToggle() {
  const { locale, chosen, setLocale } = useLocale()
  return (
    <Segmented
      compact
      // Understood by whoever is looking for the other language.
      label={locale === 'en' ? 'Switch to German' : 'Auf Englisch umstellen'}
      options={[
        { value: 'en', label: 'EN' },
        { value: 'de', label: 'DE' },
      ]}
      value={chosen}
      onChange={setLocale}
    />
  )
}
