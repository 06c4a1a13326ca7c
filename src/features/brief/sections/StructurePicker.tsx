import type { JSX } from 'react'
import { useLocale } from '../../../clients/LocaleProvider.tsx'
import { Pills } from '../../../kit/Pills.tsx'
import { radioGroupKeys } from '../../../kit/radio-group-keys.ts'
import { CREATOR_FORMATS, creatorFormatParent } from '../../../models/creator/creator-formats.ts'
import { formatGuide } from '../../../models/creator/format-guides.ts'

/** In the order of the picker. */
const FEATURED_FORMATS = [
  'Passend zum Thema',
  'Tipp-Liste',
  'Schritt für Schritt',
  'POV-Story',
  'Vorher/Nachher',
  'Mythos & Wahrheit',
  'Wissen einfach erklärt',
  'Überraschender Vergleich',
  'Zitat-Stack',
  'App-Promo',
].flatMap((value) => CREATOR_FORMATS.find((format) => format.value === value) ?? [])

/** How the slides follow each other. */
export function StructurePicker({
  value,
  onChange,
}: {
  value: string
  onChange: (format: string) => void
}): JSX.Element {
  const { t } = useLocale()
  const chosen = creatorFormatParent(value)
  const bestFor = formatGuide(chosen)?.bestFor
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the keys of the choices inside
    <div className="brief-structure" onKeyDown={radioGroupKeys}>
      <Pills
        label={t('Aufbau')}
        options={FEATURED_FORMATS.map((format) => ({ value: format.value, label: t(format.label) }))}
        value={chosen}
        onChange={onChange}
      />
      {bestFor && <p className="brief-hint">{t('Gut für: {what}', { what: t(bestFor) })}</p>}
    </div>
  )
}
