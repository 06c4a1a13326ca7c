import './CollectionPicker.css'
import { Plus } from 'lucide'
import { type JSX, type SubmitEvent, useState } from 'react'
import { useLocale } from '../../../clients/LocaleProvider.tsx'
import { CollectionMosaic } from '../../../features/collections/CollectionMosaic.tsx'
import { Button } from '../../../kit/Button.tsx'
import { Icon } from '../../../kit/Icon.tsx'
import { radioGroupKeys } from '../../../kit/radio-group-keys.ts'
import { TextField } from '../../../kit/TextField.tsx'
import { LinkButton } from '../../../kit/TextLink.tsx'
import type { ImageCollection } from '../../../models/collections/image-collection.ts'

interface CollectionPickerProps {
  label?: string
  collections: readonly ImageCollection[]
  /** The id of the chosen one. */
  value: string | undefined
  onPick: (id: string) => void
  onEdit?: (id: string) => void
  onCreate?: (name: string) => void
  compact?: boolean
}

/** Picks one of the brand's collections of photos. */
export function CollectionPicker({
  label,
  collections,
  value,
  onPick,
  onEdit,
  onCreate,
  compact = false,
}: CollectionPickerProps): JSX.Element {
  const { t } = useLocale()
  return (
    <div
      role="radiogroup"
      onKeyDown={radioGroupKeys}
      aria-label={label ?? t('Sammlung')}
      className={compact ? 'collection-picker collection-picker-compact' : 'collection-picker'}
    >
      {collections.map(({ id, name, items }) => (
        <div key={id}>
          <button
            type="button"
            role="radio"
            aria-checked={id === value}
            onClick={() => id !== value && onPick(id)}
          >
            <CollectionMosaic items={items} />
            <strong>{name}</strong>
            <small>{items.length === 1 ? t('1 Bild') : t('{n} Bilder', { n: items.length })}</small>
          </button>
          {id === value && onEdit && <LinkButton onClick={() => onEdit(id)}>{t('Bearbeiten')}</LinkButton>}
        </div>
      ))}
      {onCreate && <NewCollection onCreate={onCreate} />}
    </div>
  )
}

function NewCollection({ onCreate }: { onCreate: (name: string) => void }) {
  const { t } = useLocale()
  /** Null while the tile shows. */
  const [name, setName] = useState<string | null>(null)
  if (name === null) {
    return (
      <div>
        <button type="button" onClick={() => setName('')}>
          <span className="collection-picker-new">
            <Icon icon={Plus} />
          </span>
          <strong>{t('Neue Sammlung')}</strong>
        </button>
      </div>
    )
  }
  const submit = (event: SubmitEvent) => {
    event.preventDefault()
    if (!name.trim()) return
    onCreate(name.trim())
    setName(null)
  }
  return (
    <form onSubmit={submit}>
      <TextField
        autoFocus
        label={t('Name der Sammlung')}
        labelHidden
        placeholder={t('Name der Sammlung')}
        maxLength={80}
        value={name}
        onChange={setName}
      />
      <Button type="submit" disabled={!name.trim()}>
        {t('Erstellen')}
      </Button>
    </form>
  )
}
