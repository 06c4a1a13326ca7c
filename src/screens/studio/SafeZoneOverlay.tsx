/*
 * Draws the areas that a platform covers with its own controls, and offers the choice of platform.
 * Neither component holds the choice: the menu reports a new one through onChange, and the overlay
 * draws whatever platform it is given. The rectangles come from safeZoneRects as fractions and
 * become percentages, 0.25 turning into 25%, so they fit the stage at any size.
 */
import './SafeZoneOverlay.css'
import { Scan } from 'lucide'
import type { JSX } from 'react'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { useMediaQuery } from '../../kit/floating/media-queries.ts'
import { Icon } from '../../kit/Icon.tsx'
import { MenuButton } from '../../kit/menus.tsx'
import { SAFE_ZONE_PLATFORMS, type SafeZone, safeZoneRects } from '../../models/slide/safe-zones.ts'
import { PHONE_EDITOR, type SafeZoneChoice } from './editor-state.ts'

/**
 * This order is both that of the menu and that of the taps on a phone.
 */
const CHOICES: readonly SafeZoneChoice[] = ['off', ...SAFE_ZONE_PLATFORMS]

/**
 * A full Record, so a platform added to SafeZoneChoice doesn't compile until it has a name here.
 */
const NAMES: Record<SafeZoneChoice, string> = {
  off: 'Aus',
  tiktok: 'TikTok',
  instagram: 'Instagram',
  shorts: 'Shorts',
}

/**
 * Partial, since a kind may go without a caption; its rectangle is drawn all the same.
 */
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

/** A menu; on phones, a button that goes on to the next platform with every tap. */
export function SafeZoneMenu({
  value,
  onChange,
}: {
  value: SafeZoneChoice
  onChange: (value: SafeZoneChoice) => void
}): JSX.Element {
  const { t } = useLocale()
  const isPhone = useMediaQuery(PHONE_EDITOR)
  const label = t('Sicherheitszonen: {name}', { name: t(NAMES[value]) })
  // The remainder leads from the last choice back to the first: with four choices, index 3 gives
  // (3 + 1) % 4 = 0, which is 'off'.
  if (isPhone)
    return (
      <button
        type="button"
        className="stage-tool"
        aria-label={label}
        aria-pressed={value !== 'off'}
        onClick={() => onChange(CHOICES[(CHOICES.indexOf(value) + 1) % CHOICES.length]!)}
      >
        <Icon icon={Scan} size={16} />
      </button>
    )
  return (
    <MenuButton
      label={label}
      className="stage-tool"
      side="top"
      align="start"
      buttonProps={{ 'aria-pressed': value !== 'off' }}
      items={[
        { type: 'heading', label: t('Sicherheitszonen') },
        ...CHOICES.map((platform) => ({
          label: t(NAMES[platform]),
          radio: true,
          checked: value === platform,
          onSelect: () => onChange(platform),
        })),
      ]}
    >
      <Icon icon={Scan} size={14} />
      {t(value === 'off' ? 'Zonen' : NAMES[value])}
    </MenuButton>
  )
}
