import './RadarTabs.css'
import { Bookmark } from 'lucide'
import { type JSX, useLayoutEffect, useRef } from 'react'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { Icon } from '../../kit/Icon.tsx'
import { RADAR_TAB_LABELS, RADAR_TABS, type RadarTab } from '../../models/discover/radar.ts'
import { turnTabs } from './controls/turn-tabs.ts'

/** What stands out among the found posts, and what the user has saved. */
export function RadarTabs({
  tab,
  counts,
  onTab,
  savedCount = 0,
  saved = false,
  onSaved,
  tabs = RADAR_TABS,
}: {
  tab: string
  counts?: Partial<Record<RadarTab, number>> | undefined
  onTab: (tab: RadarTab) => void
  savedCount?: number
  /** The saved posts are shown. */
  saved?: boolean
  onSaved: () => void
  tabs?: readonly RadarTab[]
}): JSX.Element {
  const { t } = useLocale()
  const row = useRef<HTMLDivElement>(null)

  // biome-ignore lint/correctness/useExhaustiveDependencies: each of them moves the tabs
  useLayoutEffect(() => {
    const list = row.current
    const selected = list?.querySelector('[aria-selected="true"]')
    if (!list || !selected || list.scrollWidth <= list.clientWidth) return
    const { left, width } = selected.getBoundingClientRect()
    const start = left - list.getBoundingClientRect().left + list.scrollLeft
    list.scrollLeft = Math.max(0, start - (list.clientWidth - width) / 2)
  }, [tab, saved, counts])

  const isSelected = (name: RadarTab) => !saved && name === tab
  const focusable = saved || !tabs.some(isSelected) ? 'saved' : tab
  return (
    <div ref={row} className="radar-tabs" role="tablist" aria-label={t('Viral-Radar')} onKeyDown={turnTabs}>
      {tabs.map((name) => (
        <button
          key={name}
          type="button"
          role="tab"
          aria-selected={isSelected(name)}
          tabIndex={name === focusable ? 0 : -1}
          onClick={() => onTab(name)}
        >
          {t(RADAR_TAB_LABELS[name])}
          {counts && <span className="pills-count">{counts[name] ?? 0}</span>}
        </button>
      ))}
      <button
        type="button"
        role="tab"
        className="radar-tabs-saved"
        aria-selected={saved}
        tabIndex={focusable === 'saved' ? 0 : -1}
        onClick={onSaved}
      >
        <Icon icon={Bookmark} size={14} />
        {t('Gespeichert')}
        {savedCount > 0 && <span className="pills-count">{savedCount}</span>}
      </button>
    </div>
  )
}
