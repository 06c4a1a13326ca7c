/*
 * Shows one board of samples at a time, with a bar above it for switching part, look and language.
 * The address options give the starting tab and look, and after that local state decides. The
 * language lives in the locale provider, so DevPage must be rendered inside one.
 */
import './DevPage.css'
import { useState } from 'react'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { Pills } from '../../kit/Pills.tsx'
import { Segmented } from '../../kit/Segmented.tsx'
import { ControlsBoard } from './ControlsBoard.tsx'
import { InspectorSample } from './InspectorSample.tsx'
import { LayerSamples } from './LayerSamples.tsx'
import { MoreControls } from './MoreControls.tsx'
import { SlideGallery } from './SlideGallery.tsx'
import { VideoSample } from './VideoSample.tsx'

/**
 * The key is both the tab's id and its value in the address, and the order here is the order of
 * the pills. Content is capitalised because JSX treats lowercase tags as HTML elements.
 */
const tabs = {
  overview: { label: 'Overview', Content: ControlsBoard },
  controls: { label: 'Controls', Content: MoreControls },
  layers: { label: 'Dialogs, menus, messages', Content: LayerSamples },
  inspector: { label: 'Inspector', Content: InspectorSample },
  slides: { label: 'Slides', Content: SlideGallery },
  video: { label: 'Video studio', Content: VideoSample },
}
type TabId = keyof typeof tabs

const looks = [
  { value: 'dark', label: 'Dark' },
  { value: 'light', label: 'Light' },
]
const languages = [
  { value: 'en' as const, label: 'EN' },
  { value: 'de' as const, label: 'DE' },
]

/** `tab`, `look` and `bare` of the address choose what a screenshot shows. */
export function DevPage({ options }: { options: URLSearchParams }) {
  const { chosen, setLocale } = useLocale()
  const [tab, setTab] = useState((options.get('tab') ?? 'overview') as TabId)
  const [look, setLook] = useState(options.get('look') ?? 'dark')
  const { Content } = tabs[tab]

  const change = (next: string) => {
    // Dark is simply the absence of this class. The second argument sets the class by condition
    // instead of flipping it, so choosing Light twice keeps it light.
    document.documentElement.classList.toggle('ds3-light', next === 'light')
    setLook(next)
  }
  return (
    <main>
      {!options.has('bare') && (
        <nav className="dev-bar">
          <Pills
            quiet
            label="Part"
            options={Object.entries(tabs).map(([id, { label }]) => ({ value: id as TabId, label }))}
            value={tab}
            onChange={setTab}
          />
          <Segmented compact label="Look" options={looks} value={look} onChange={change} />
          <Segmented compact label="Language" options={languages} value={chosen} onChange={setLocale} />
        </nav>
      )}
      <Content />
    </main>
  )
}
