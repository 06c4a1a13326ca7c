import './BrandSwitcher.css'
import { ChevronsUpDown, Hand, Plus, Settings, Share2 } from 'lucide'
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
  /** Other brands with a post that needs its owner. */
  needy?: readonly string[]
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
  needy = [],
  onSelect,
  onCreate,
  onManage,
  sub,
  onSettings,
}: BrandSwitcherProps) {
  const { t } = useLocale()
  const active = workspaces.find(({ id }) => id === activeId)
  const name = brandDisplayName(active, t)
  const waiting = workspaces.filter(({ id }) => needy.includes(id)).map((brand) => brandDisplayName(brand, t))
  const note = waiting.length > 0 ? `${t('Braucht dich')}: ${waiting.join(', ')}` : undefined
  return (
    <nav aria-label={t('Marken')}>
      <MenuButton
        className="brand-card"
        label={t('Marke auswählen')}
        title={note ? `${name} · ${note}` : name}
        buttonProps={{ 'aria-label': name, 'aria-description': note }}
        side="top"
        align="start"
        width={232}
        items={() => [
          { type: 'heading', label: t('Marken') },
          ...workspaces.map((workspace) => ({
            id: workspace.id,
            label: brandDisplayName(workspace, t),
            hint: needy.includes(workspace.id) ? t('Braucht dich') : undefined,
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
        {note && <Icon icon={Hand} size={14} className="brand-needs-you" />}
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
