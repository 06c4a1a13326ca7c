import './SafeZoneOverlay.css'
import { Scan } from 'lucide'
import type { JSX } from 'react'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { Icon } from '../../kit/Icon.tsx'
import { MenuButton } from '../../kit/menus.tsx'
import { SAFE_ZONE_PLATFORMS, type SafeZone, safeZoneRects } from '../../models/slide/safe-zones.ts'
import type { SafeZoneChoice } from './editor-state.ts'

const NAMES: Record<SafeZoneChoice, string> = {
  off: 'Aus',
  tiktok: 'TikTok',
  instagram: 'Instagram',
  shorts: 'Shorts',
}

const ZONES: Partial<Record<SafeZone['kind'], string>> = {
  rail: 'Bedienelemente',
  caption: 'Beschreibung',
  badge: 'Zähler',
}

/** Where a platform shows its own buttons and texts. */
export function SafeZoneOverlay({ platform }: { platform: SafeZoneChoice }): JSX.Element | null {
  const { t } = useLocale()
  if (platform === 'off') return null
  return (
    <div className="safe-zones" aria-hidden="true">
      {safeZoneRects(platform).map(({ id, kind, x, y, width, height }) => (
        <span
          key={id}
          className="safe-zone"
          data-kind={kind}
          style={{
            left: `${x * 100}%`,
            top: `${y * 100}%`,
            width: `${width * 100}%`,
            height: `${height * 100}%`,
          }}
        >
          {t(ZONES[kind] ?? '')}
        </span>
      ))}
    </div>
  )
}

export function SafeZoneMenu({
  value,
  onChange,
}: {
  value: SafeZoneChoice
  onChange: (value: SafeZoneChoice) => void
}): JSX.Element {
  const { t } = useLocale()
  return (
    <MenuButton
      label={t('Sicherheitszonen: {name}', { name: t(NAMES[value]) })}
      className="stage-tool"
      side="top"
      align="start"
      buttonProps={{ 'aria-pressed': value !== 'off' }}
      items={(['off', ...SAFE_ZONE_PLATFORMS] as const).map((platform) => ({
        label: t(NAMES[platform]),
        radio: true,
        checked: value === platform,
        onSelect: () => onChange(platform),
      }))}
    >
      <Icon icon={Scan} size={14} />
      {t(value === 'off' ? 'Zonen' : NAMES[value])}
    </MenuButton>
  )
}
