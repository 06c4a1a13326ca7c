import { useLocale } from '../../clients/LocaleProvider.tsx'
import { SearchField } from '../../kit/SearchField.tsx'
import { Select } from '../../kit/Select.tsx'
import type { DraftWish } from './list-drafts.ts'

/** Search, filter and order for a list of drafts. */
export function DraftTools({ wish, onChange }: { wish: DraftWish; onChange: (wish: DraftWish) => void }) {
  const { t } = useLocale()
  return (
    <div className="hub-filters">
      <SearchField
        className="hub-search"
        label={t('Beiträge durchsuchen')}
        placeholder={t('Beiträge suchen')}
        value={wish.search}
        onChange={(search) => onChange({ ...wish, search })}
      />
      <Select
        label={t('Entwurfsstatus filtern')}
        labelHidden
        value={wish.filter}
        options={[
          { value: 'all', label: t('Alle Entwürfe') },
          { value: 'unfinished', label: t('Unvollständig') },
          { value: 'text', label: t('Textentwürfe') },
        ]}
        onChange={(filter) => onChange({ ...wish, filter })}
      />
      <Select
        label={t('Entwürfe sortieren')}
        labelHidden
        value={wish.sort}
        options={[
          { value: 'recent', label: t('Zuletzt bearbeitet') },
          { value: 'title', label: t('Titel (A–Z)') },
        ]}
        onChange={(sort) => onChange({ ...wish, sort })}
      />
    </div>
  )
}
