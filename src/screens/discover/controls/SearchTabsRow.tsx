import './SearchTabsRow.css'
import { X } from 'lucide'
import type { JSX } from 'react'
import { useLocale } from '../../../clients/LocaleProvider.tsx'
import { IconButton } from '../../../kit/IconButton.tsx'
import { Spinner } from '../../../kit/Spinner.tsx'
import { formatShortDateTime } from '../../../models/core/display-values.ts'
import type { SearchTab } from '../search-tabs.ts'
import { turnTabs } from './turn-tabs.ts'

const elementId = (tabId: string) => `search-tab-${tabId}`

/** The brand's latest searches on the platform. */
export function SearchTabsRow({
  tabs,
  activeId,
  runningId,
  onSelect,
  onClose,
}: {
  tabs: readonly SearchTab[]
  /** Empty for none. */
  activeId: string
  runningId: string
  onSelect: (id: string) => void
  onClose: (id: string) => void
}): JSX.Element | null {
  const { t } = useLocale()
  if (tabs.length === 0) return null
  const focusable = activeId || tabs[0]?.id
  /** The same words asked again found other posts: their times tell them apart. */
  const timeOf = ({ id, query, at }: SearchTab) =>
    at > 0 && tabs.some((other) => other.id !== id && other.query.toLowerCase() === query.toLowerCase())
      ? formatShortDateTime(at)
      : ''
  return (
    <div className="search-tabs">
      {/* It owns the tabs alone, without the buttons between them. */}
      <div
        role="tablist"
        aria-label={t('Deine Suchen')}
        aria-owns={tabs.map((tab) => elementId(tab.id)).join(' ')}
      />
      {/* biome-ignore lint/a11y/noStaticElementInteractions: it only hears the arrow keys of its tabs */}
      <div className="search-tabs-list" onKeyDown={turnTabs}>
        {tabs.map((tab) => {
          const { id, query } = tab
          const time = timeOf(tab)
          return (
            <span key={id} className="search-tab" data-active={id === activeId || undefined}>
              <button
                id={elementId(id)}
                type="button"
                role="tab"
                aria-selected={id === activeId}
                tabIndex={id === focusable ? 0 : -1}
                title={query}
                onClick={() => onSelect(id)}
              >
                {id === runningId && <Spinner size={14} />}
                <span>{query}</span>
                {time && <small>{time}</small>}
              </button>
              <IconButton
                icon={X}
                size="compact"
                iconSize={12}
                label={t('Suche „{query}“ schließen', { query })}
                onClick={() => onClose(id)}
              />
            </span>
          )
        })}
      </div>
    </div>
  )
}
