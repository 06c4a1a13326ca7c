/*
 * Switches between three groups of editing tools with a keyboard-operable tab list. The parent
 * owns the chosen tab and gets changes through onTab, so it can also switch tabs itself. The slide
 * and caption panels mount when chosen, while the audio panel is merely hidden.
 */
import './VideoInspector.css'
import { type JSX, type KeyboardEvent, type ReactNode, useId } from 'react'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import type { PlacedShot } from '../../models/video/video-project.ts'
import { AudioInspector } from './AudioInspector.tsx'
import { CaptionsInspector, useCaptionSources } from './CaptionsInspector.tsx'
import { SlideInspector } from './SlideInspector.tsx'

export type InspectorTab = 'slide' | 'captions' | 'audio'

/**
 * This order is both the order on screen and the one the arrow keys follow.
 */
const TABS: readonly { id: InspectorTab; label: string }[] = [
  { id: 'slide', label: 'Slide' },
  { id: 'captions', label: 'Untertitel' },
  { id: 'audio', label: 'Musik' },
]

/** What can be changed about the video, beside its preview. */
export function VideoInspector({
  tab,
  onTab,
  shot,
  captionId,
  music,
}: {
  tab: InspectorTab
  onTab: (tab: InspectorTab) => void
  shot: PlacedShot | undefined
  captionId: string | null
  /** The music library. */
  music: ReactNode
}): JSX.Element {
  const { t } = useLocale()
  const id = useId()
  // Called here and not in CaptionsInspector, which unmounts with its tab, so what the hook holds
  // outlasts a change of tab.
  const captionSources = useCaptionSources()
  const moved = (event: KeyboardEvent<HTMLElement>) => {
    // Keys other than the two arrows give undefined and leave the event alone.
    const step = { ArrowRight: 1, ArrowLeft: -1 }[event.key]
    if (!step) return
    const index = TABS.findIndex((known) => known.id === tab)
    // Adding the length keeps the index from going negative: left from the first tab is (0 - 1 +
    // 3) % 3 = 2, right from the last is (2 + 1 + 3) % 3 = 0.
    const next = TABS[(index + step + TABS.length) % TABS.length]!
    onTab(next.id)
    // The buttons of all tabs are in the page, so focus can move before the parent has rendered
    // the new tab; a tabIndex of -1 still accepts focus from code.
    document.getElementById(`${id}-${next.id}`)?.focus()
  }
  return (
    <aside className="video-inspector" aria-label={t('Bearbeitungswerkzeuge')}>
      <h2 className="visually-hidden">{t('Bearbeitungswerkzeuge')}</h2>
      <div role="tablist" className="video-tabs" onKeyDown={moved}>
        {TABS.map((known) => (
          <button
            key={known.id}
            id={`${id}-${known.id}`}
            type="button"
            role="tab"
            aria-selected={known.id === tab}
            aria-controls={`${id}-panel`}
            tabIndex={known.id === tab ? 0 : -1}
            onClick={() => onTab(known.id)}
          >
            {t(known.label)}
          </button>
        ))}
      </div>
      <div id={`${id}-panel`} role="tabpanel" aria-labelledby={`${id}-${tab}`} className="video-panels">
        {tab === 'slide' && (
          <div className="video-panel">
            <SlideInspector shot={shot} />
          </div>
        )}
        {tab === 'captions' && (
          <div className="video-panel">
            <CaptionsInspector selectedId={captionId} sources={captionSources} />
          </div>
        )}
        {/* Stays while another tab shows: what is being loaded or measured goes on. */}
        <div className="video-panel" hidden={tab !== 'audio'}>
          <AudioInspector>{music}</AudioInspector>
        </div>
      </div>
    </aside>
  )
}
