import './PhoneBars.css'
import { ChevronDown, Hand, type IconNode, Plus, Search } from 'lucide'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { AssistantSlot } from '../../features/frame/AssistantSlot.tsx'
import { BrandAvatar } from '../../kit/brand-marks.tsx'
import { Icon } from '../../kit/Icon.tsx'
import { IconButton } from '../../kit/IconButton.tsx'
import { ActivityCenter } from '../activity/ActivityCenter.tsx'
import { PAGE_ICONS } from './rail-icons.ts'

interface PhoneTopBarProps {
  brand: { name: string; logo: string | null | undefined }
  /** Another brand has a post that needs its owner. */
  needsYou: boolean
  sheetOpen: boolean
  onSheet: () => void
  onHome: () => void
  onSearch: () => void
}

export function PhoneTopBar({ brand, needsYou, sheetOpen, onSheet, onHome, onSearch }: PhoneTopBarProps) {
  const { t } = useLocale()
  return (
    <header className="phone-top-bar">
      <button type="button" className="phone-mark" aria-label={t('Start')} onClick={onHome}>
        <img src="/brand/ribbon/app-icon-128.png" alt="" width={28} height={28} draggable={false} />
      </button>
      <button
        type="button"
        className="phone-brand"
        aria-label={`${t('Marke wechseln')}: ${brand.name}`}
        aria-description={needsYou ? t('Braucht dich') : undefined}
        aria-haspopup="dialog"
        aria-expanded={sheetOpen}
        onClick={onSheet}
      >
        <BrandAvatar {...brand} />
        <span>{brand.name}</span>
        {needsYou && <Icon icon={Hand} size={14} className="brand-needs-you" />}
        <Icon icon={ChevronDown} size={14} />
      </button>
      <div className="top-bar-gap" />
      <AssistantSlot className="is-phone" />
      <IconButton icon={Search} iconSize={20} label={t('Suchen')} onClick={onSearch} />
      <ActivityCenter placement="mobile" />
    </header>
  )
}

interface PhoneTabBarProps {
  current: string
  onNavigate: (page: string) => void
  onCreate: () => void
}

const PLANNING = ['plan', 'results']

export function PhoneTabBar({ current, onNavigate, onCreate }: PhoneTabBarProps) {
  const { t } = useLocale()
  const tab = (page: 'workspace' | 'discover' | 'library' | 'plan', label: string, isCurrent: boolean) => (
    <TabButton
      icon={PAGE_ICONS[page]}
      label={t(label)}
      current={isCurrent}
      onClick={() => onNavigate(page)}
    />
  )
  return (
    <nav className="phone-tab-bar" aria-label={t('Navigation')}>
      {tab('workspace', 'Start', current === 'workspace')}
      {tab('discover', 'Entdecken', current === 'discover')}
      <button type="button" className="phone-create" aria-label={t('Neue Slideshow')} onClick={onCreate}>
        <Icon icon={Plus} size={22} />
      </button>
      {tab('library', 'Beiträge', current === 'library')}
      {tab('plan', 'Planen', PLANNING.includes(current))}
    </nav>
  )
}

interface TabButtonProps {
  icon: IconNode | undefined
  label: string
  current: boolean
  onClick: () => void
}

function TabButton({ icon, label, current, onClick }: TabButtonProps) {
  return (
    <button type="button" className="phone-tab" aria-current={current ? 'page' : undefined} onClick={onClick}>
      {icon && <Icon icon={icon} size={20} />}
      {label}
    </button>
  )
}
