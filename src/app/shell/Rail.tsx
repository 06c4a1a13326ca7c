import './Rail.css'
import { Globe, type IconNode, LifeBuoy, PanelLeftClose, PanelLeftOpen, Plus, Settings } from 'lucide'
import type { ReactNode } from 'react'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { modifierKey } from '../../clients/platform.ts'
import { Icon } from '../../kit/Icon.tsx'
import { IconButton } from '../../kit/IconButton.tsx'
import { Tooltip } from '../../kit/Tooltip.tsx'
import { RAIL_PAGES } from '../../models/navigation/app-pages.ts'
import { RunTickets } from '../activity/RunTickets.tsx'
import { PAGE_ICONS } from './rail-icons.ts'
import type { RailLayout } from './use-rail-layout.ts'

interface RailProps {
  layout: RailLayout
  /** The page whose entry is marked. */
  current: string
  /** The editor marks "New slideshow" instead. */
  editor: boolean
  onNavigate: (page: string) => void
  onCreate: () => void
  onSettings: () => void
  /** Only inside the desktop program. */
  onResearchBrowser: (() => void) | undefined
  brand: ReactNode
}

export function Rail({
  layout,
  current,
  editor,
  onNavigate,
  onCreate,
  onSettings,
  onResearchBrowser,
  brand,
}: RailProps) {
  const { t } = useLocale()
  const { collapsed, peeking } = layout
  return (
    <div
      className={['rail', collapsed && 'rail-collapsed', peeking && 'rail-peeking'].filter(Boolean).join(' ')}
    >
      <nav className="rail-content" aria-label={t('Hauptnavigation')}>
        <div className="rail-head">
          <a className="rail-mark" href="#workspace" aria-label={`Radarez – ${t('Start')}`}>
            <img src="/brand/ribbon/app-icon-128.png" alt="" width={26} height={26} draggable={false} />
            <span className="rail-mark-text">
              <span className="rail-mark-name">Radarez</span>
              <span className="rail-mark-sub">{t('KI-Slideshow-Studio')}</span>
            </span>
          </a>
          <IconButton
            icon={collapsed ? PanelLeftOpen : PanelLeftClose}
            label={t(collapsed ? 'Seitenleiste ausklappen' : 'Seitenleiste einklappen')}
            keys={[modifierKey, '\\']}
            tipSide="right"
            aria-expanded={!collapsed}
            className="rail-toggle"
            onClick={layout.toggle}
          />
        </div>

        <RailButton
          className="rail-create"
          icon={Plus}
          label={t('Neue Slideshow')}
          active={editor}
          collapsed={collapsed}
          onClick={onCreate}
        />

        <div className="rail-pages">
          {RAIL_PAGES.map(({ page, label, group }, index) => (
            <div key={page}>
              {group && group !== RAIL_PAGES[index - 1]?.group && (
                <p className="rail-group">{t('Veröffentlichen')}</p>
              )}
              <RailButton
                icon={PAGE_ICONS[page]}
                label={t(label)}
                keys={[modifierKey, String(index + 1)]}
                current={page === current}
                collapsed={collapsed}
                onClick={() => onNavigate(page)}
              />
            </div>
          ))}
        </div>

        <RunTickets collapsed={collapsed} editor={editor} />
        <div className="rail-gap" />

        <div className="rail-pages">
          {onResearchBrowser && (
            <RailButton
              icon={Globe}
              label={t('Recherche-Browser')}
              name={t('Recherche-Browser öffnen')}
              collapsed={collapsed}
              onClick={onResearchBrowser}
            />
          )}
          <RailButton
            icon={LifeBuoy}
            label={t('Hilfe')}
            tip={t('Hilfe & Anleitungen')}
            current={current === 'help'}
            collapsed={collapsed}
            onClick={() => onNavigate('help')}
          />
          <RailButton
            icon={Settings}
            label={t('Einstellungen')}
            keys={[modifierKey, ',']}
            current={current === 'settings'}
            collapsed={collapsed}
            onClick={onSettings}
          />
        </div>
        <div className="rail-brand">{brand}</div>
      </nav>
    </div>
  )
}

interface RailButtonProps {
  icon: IconNode | undefined
  label: string
  /** The accessible name, where it says more than the label. */
  name?: string
  /** The tooltip of the collapsed rail, where it says more than the label. */
  tip?: string
  keys?: string[]
  current?: boolean
  active?: boolean
  collapsed: boolean
  className?: string
  onClick: () => void
}

function RailButton({
  icon,
  label,
  name = label,
  tip = label,
  keys,
  current = false,
  active = false,
  collapsed,
  className = '',
  onClick,
}: RailButtonProps) {
  return (
    <Tooltip label={tip} keys={keys} side="right" disabled={!collapsed}>
      <button
        type="button"
        className={`rail-button ${className}`.trim()}
        aria-current={current ? 'page' : undefined}
        data-active={active || undefined}
        aria-label={collapsed || name !== label ? name : undefined}
        onClick={onClick}
      >
        {icon && <Icon icon={icon} size={18} />}
        <span className="rail-label">{label}</span>
      </button>
    </Tooltip>
  )
}
