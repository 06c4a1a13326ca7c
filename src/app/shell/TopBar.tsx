import './TopBar.css'
import { ArrowLeft, ArrowRight, Search } from 'lucide'
import { useSyncExternalStore } from 'react'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { historyPosition, stepHistory, subscribeHistoryPosition } from '../../clients/page-history.ts'
import { modifierKey, modifierName } from '../../clients/platform.ts'
import { AssistantSlot } from '../../features/frame/AssistantSlot.tsx'
import { Icon } from '../../kit/Icon.tsx'
import { IconButton } from '../../kit/IconButton.tsx'
import { KeyCap } from '../../kit/KeyCap.tsx'
import { ActivityCenter } from '../activity/ActivityCenter.tsx'
import { LanguageToggle } from './LanguageToggle.tsx'

export function TopBar({ onSearch }: { onSearch: () => void }) {
  const { t } = useLocale()
  const { canBack, canForward } = useSyncExternalStore(subscribeHistoryPosition, historyPosition)
  return (
    <header className="top-bar">
      <div className="top-bar-history" role="group" aria-label={t('Verlauf')}>
        <IconButton
          icon={ArrowLeft}
          label={t('Zurück')}
          keys={[modifierKey, '[']}
          tipSide="bottom"
          disabled={!canBack}
          onClick={() => stepHistory('back')}
        />
        <IconButton
          icon={ArrowRight}
          label={t('Vorwärts')}
          keys={[modifierKey, ']']}
          tipSide="bottom"
          disabled={!canForward}
          onClick={() => stepHistory('forward')}
        />
      </div>
      <button
        type="button"
        className="top-bar-search"
        aria-keyshortcuts={`${modifierName}+K`}
        onClick={onSearch}
      >
        <Icon icon={Search} size={14} />
        <span>{t('Suchen')}</span>
        <KeyCap>{modifierKey}</KeyCap>
        <KeyCap>K</KeyCap>
      </button>
      <div className="top-bar-gap" />
      <AssistantSlot />
      <LanguageToggle />
      <ActivityCenter placement="desktop" />
    </header>
  )
}
