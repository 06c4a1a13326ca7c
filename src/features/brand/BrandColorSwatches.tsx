import './BrandColorSwatches.css'
import { Plus, X } from 'lucide'
import type { JSX } from 'react'
import { listValue } from '../../clients/brand-profile.ts'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { Icon } from '../../kit/Icon.tsx'

const MAX_COLORS = 4
const NEW_COLOR = '#6d4cff'

/** A brand's colours, up to four. */
export function BrandColorSwatches({
  value,
  onChange,
}: {
  value: unknown
  onChange: (colors: string[]) => void
}): JSX.Element {
  const { t } = useLocale()
  const colors = listValue(value)
  return (
    <div className="brand-colors">
      {colors.map((color, index) => (
        <span key={index} className="brand-color">
          <input
            type="color"
            value={color}
            aria-label={t('Farbe {n} ändern', { n: index + 1 })}
            onChange={(event) =>
              onChange(listValue(colors.map((old, at) => (at === index ? event.target.value : old))))
            }
          />
          <code>{color}</code>
          <button
            type="button"
            aria-label={t('Farbe {n} entfernen', { n: index + 1 })}
            onClick={() => onChange(colors.filter((_, at) => at !== index))}
          >
            <Icon icon={X} size={12} />
          </button>
        </span>
      ))}
      {colors.length < MAX_COLORS && (
        <button
          type="button"
          className="brand-color-add"
          onClick={() => onChange(listValue([...colors, NEW_COLOR]))}
        >
          <Icon icon={Plus} size={14} />
          {t('Farbe hinzufügen')}
        </button>
      )}
    </div>
  )
}
