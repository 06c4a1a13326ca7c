import type { RefObject } from 'react'
import { desktopBridge } from '../../clients/desktop-bridge.ts'
import { QuickOpen } from '../../kit/QuickOpen.tsx'
import type { DraftCard } from '../../models/drafts/draft-card.ts'
import { RAIL_PAGES } from '../../models/navigation/app-pages.ts'
import { useAppState } from '../controller/app-store.ts'
import type { AppController } from '../controller/app-types.ts'
import { useBrandPart } from '../controller/use-brand-part.ts'
import { PAGE_ICONS } from './rail-icons.ts'

const PAGES = RAIL_PAGES.map(({ page, label }) => ({ page, label, icon: PAGE_ICONS[page] }))
const NO_DRAFTS: DraftCard[] = []

interface SearchPaletteProps {
  app: AppController
  onNavigate: (page: string) => void
  onCreate: () => void
  onSettings: () => void
  onClose: () => void
  /** What was typed while this was loading. */
  typed: RefObject<string>
}

/** The search over slideshows and pages; loaded when it is first opened. */
export default function SearchPalette({
  app,
  onNavigate,
  onCreate,
  onSettings,
  onClose,
  typed,
}: SearchPaletteProps) {
  const drafts = useAppState(app, ({ brandState }) => brandState?.drafts ?? NO_DRAFTS)
  useBrandPart(app, 'allDrafts')
  const { connectResearchBrowser, openDraft, run } = app.commands
  return (
    <QuickOpen
      drafts={drafts.filter(({ trashedAt }) => !trashedAt)}
      navigation={PAGES}
      onNavigate={onNavigate}
      onDraft={(draft) => void openDraft(draft)}
      onSettings={() => onSettings()}
      onCreate={onCreate}
      // The desktop program and a paired phone have a research browser of their own.
      onConnect={
        desktopBridge() || !connectResearchBrowser
          ? undefined
          : () => void run(() => connectResearchBrowser())
      }
      onClose={onClose}
      typed={typed}
    />
  )
}
