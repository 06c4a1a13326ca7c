import './BrandSwitcher.css'
import { ChevronsUpDown, Plus, Settings, Share2 } from 'lucide'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import type { ActiveWorkspace } from '../../clients/workspace-scope.ts'
import { BrandAvatar } from '../../kit/brand-marks.tsx'
import { Icon } from '../../kit/Icon.tsx'
import { MenuButton } from '../../kit/menus.tsx'
import { brandDisplayName } from '../brand-registry.ts'

/** What the brand host offers to those who show the brands; it owns the list. */
export interface BrandNavigation {
  workspaces: readonly ActiveWorkspace[]
  activeId: string
  onSelect: (id: string) => unknown
  onCreate: () => void
  /** Opens the setup of the active brand, which knows its name only so far. */
  onManage: () => void
}

interface BrandSwitcherProps extends BrandNavigation {
  sub: string
  onSettings: () => void
}

/** The brand card at the foot of the rail, with the other brands behind it. */
export function BrandSwitcher({
  workspaces,
  activeId,
  onSelect,
  onCreate,
  onManage,
  sub,
  onSettings,
}: BrandSwitcherProps) {
  const { t } = useLocale()
  const active = workspaces.find(({ id }) => id === activeId)
  const name = brandDisplayName(active, t)
  return (
    <nav aria-label={t('Marken')}>
      <MenuButton
        className="brand-card"
        label={t('Marke auswählen')}
        buttonProps={{ 'aria-label': name, title: name }}
        side="top"
        align="start"
        width={232}
        items={() => [
          { type: 'heading', label: t('Marken') },
          ...workspaces.map((workspace) => ({
            id: workspace.id,
            label: brandDisplayName(workspace, t),
            mark: <BrandAvatar name={brandDisplayName(workspace, t)} logo={workspace.logo} />,
            radio: true,
            checked: workspace.id === activeId,
            onSelect: () => onSelect(workspace.id),
          })),
          '-',
          { id: 'new', label: t('Neue Marke'), icon: Plus, onSelect: onCreate },
          { id: 'channels', label: t('Kanäle verwalten'), icon: Share2, onSelect: onManage },
          { id: 'settings', label: t('Marken-Einstellungen'), icon: Settings, onSelect: onSettings },
        ]}
      >
        <BrandCardContent name={name} logo={active?.logo} sub={sub} />
        <Icon icon={ChevronsUpDown} size={14} />
      </MenuButton>
    </nav>
  )
}

export function BrandCardContent({
  name,
  logo,
  sub,
}: {
  name: string
  logo: string | null | undefined
  sub: string
}) {
  return (
    <>
      <BrandAvatar name={name} logo={logo} />
      <span className="brand-card-text">
        <span className="brand-card-name">{name}</span>
        {sub && <span className="brand-card-sub">{sub}</span>}
      </span>
    </>
  )
}
