import './BrandSheet.css'
import {
  ChartNoAxesColumn,
  Check,
  type IconNode,
  Languages,
  LayoutTemplate,
  LifeBuoy,
  Plus,
  Settings,
  Share2,
} from 'lucide'
import type { ReactNode } from 'react'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { BrandAvatar } from '../../kit/brand-marks.tsx'
import { Icon } from '../../kit/Icon.tsx'
import { Modal } from '../../kit/Modal.tsx'
import { brandDisplayName } from '../brand-registry.ts'
import type { BrandNavigation } from './BrandSwitcher.tsx'
import { LanguageToggle } from './LanguageToggle.tsx'

interface BrandSheetProps {
  /** The active brand, where the brands can't be switched. */
  brand: { name: string; logo: string | null | undefined }
  brands: BrandNavigation | undefined
  onClose: () => void
  onNavigate: (page: string) => void
  onSettings: (section?: string) => void
}

/** On phones: the brands, and the pages that the tab bar has no room for. */
export default function BrandSheet({ brand, brands, onClose, onNavigate, onSettings }: BrandSheetProps) {
  const { t } = useLocale()
  const closeThen = (action: () => unknown) => () => {
    onClose()
    action()
  }
  return (
    <Modal title={t('Marken')} className="brand-sheet w420" onClose={onClose}>
      <nav className="brand-sheet-rows" aria-label={t('Marken')}>
        {brands ? (
          <>
            {brands.workspaces.map((workspace) => {
              const name = brandDisplayName(workspace, t)
              return (
                <SheetRow
                  key={workspace.id}
                  mark={<BrandAvatar name={name} logo={workspace.logo} />}
                  label={name}
                  current={workspace.id === brands.activeId}
                  needsYou={brands.needy?.includes(workspace.id)}
                  onClick={closeThen(() => brands.onSelect(workspace.id))}
                />
              )
            })}
            <SheetRow icon={Plus} label={t('Neue Marke')} onClick={closeThen(brands.onCreate)} />
            <SheetRow icon={Share2} label={t('Kanäle verwalten')} onClick={closeThen(brands.onManage)} />
          </>
        ) : (
          <SheetRow mark={<BrandAvatar {...brand} />} label={brand.name} current onClick={onClose} />
        )}
      </nav>
      <div className="brand-sheet-rows brand-sheet-links">
        <SheetRow icon={LayoutTemplate} label={t('Vorlagen')} onClick={() => onNavigate('resources')} />
        <SheetRow icon={ChartNoAxesColumn} label={t('Ergebnisse')} onClick={() => onNavigate('results')} />
        <SheetRow icon={Settings} label={t('Einstellungen')} onClick={() => onSettings()} />
        <SheetRow icon={LifeBuoy} label={t('Hilfe & Info')} onClick={() => onSettings('help')} />
        <div className="brand-sheet-row is-choice">
          <span className="brand-sheet-mark">
            <Icon icon={Languages} size={18} />
          </span>
          <span className="brand-sheet-label">{t('Sprache')}</span>
          <LanguageToggle />
        </div>
      </div>
    </Modal>
  )
}

interface SheetRowProps {
  icon?: IconNode
  mark?: ReactNode
  label: string
  current?: boolean
  needsYou?: boolean
  onClick: () => void
}

function SheetRow({ icon, mark, label, current = false, needsYou = false, onClick }: SheetRowProps) {
  const { t } = useLocale()
  return (
    <button type="button" className="brand-sheet-row" aria-current={current || undefined} onClick={onClick}>
      <span className="brand-sheet-mark">{mark ?? (icon && <Icon icon={icon} size={18} />)}</span>
      <span className="brand-sheet-label">{label}</span>
      {needsYou && <span className="brand-needs-you">{t('Braucht dich')}</span>}
      {current && <Icon icon={Check} />}
    </button>
  )
}
