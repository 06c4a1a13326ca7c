import './AppShell.css'
import { type ReactNode, Suspense, useEffect, useRef, useState } from 'react'
import { runsInDesktop } from '../../clients/desktop-bridge.ts'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { useGuideOpen } from '../../features/channels/guide-place.ts'
import { isFocusFree } from '../../kit/floating/lost-focus.ts'
import { useLayer } from '../../kit/floating/use-layer.ts'
import { RunningIndicator } from '../activity/RunningIndicator.tsx'
import { useAppState } from '../controller/app-store.ts'
import type { AppController } from '../controller/app-types.ts'
import { lazyScreen } from '../navigation/lazy-screen.ts'
import { PAGE_TITLES } from '../navigation/page-titles.ts'
import { BrandCardContent, type BrandNavigation, BrandSwitcher } from './BrandSwitcher.tsx'
import { EarlyTyping } from './EarlyTyping.tsx'
import { PhoneTabBar, PhoneTopBar } from './PhoneBars.tsx'
import { Rail } from './Rail.tsx'
import { TopBar } from './TopBar.tsx'
import { useRailLayout } from './use-rail-layout.ts'
import { useResearchBrowser } from './use-research-browser.ts'
import { useShellCommands } from './use-shell-commands.ts'

const { Screen: BrandSheet } = lazyScreen(() => import('./BrandSheet.tsx'))
const { Screen: BrowserToolbar } = lazyScreen(() => import('./BrowserToolbar.tsx'))
const { Screen: SearchPalette } = lazyScreen(() => import('./SearchPalette.tsx'))

/**
 * The brand and page in front, and whether the studio shows its brief, slides, or one that is being made. Outlives the
 * frame, which each brand has of its own.
 */
let lastView = ''

interface AppShellProps {
  app: AppController
  brand: { name: string; logo: string | null | undefined; sub: string }
  /** Missing where the page shows one brand only. */
  brands: BrandNavigation | undefined
  /** The editor brings its own header and needs the room. */
  editor: boolean
  children: ReactNode
}

/** The frame around every page: rail, bars, shortcuts and the commands of the desktop menu. */
export function AppShell({ app, brand, brands, editor, children }: AppShellProps) {
  const { t } = useLocale()
  const main = useRef<HTMLElement>(null)
  const page = useAppState(app, (state) => (state.publicationId ? 'published-library' : state.page))
  const sheetOpen = useAppState(app, (state) => state.brandSheetOpen)
  const layout = useRailLayout(page, useGuideOpen() || editor)
  const browser = useResearchBrowser(page)
  const [searching, setSearching] = useState(false)
  const typed = useRef('')
  const openSearch = () => {
    typed.current = ''
    setSearching(true)
  }
  const closeSearch = () => setSearching(false)

  const { commands } = app
  const setSheet = (brandSheetOpen: boolean) => app.update({ brandSheetOpen })
  const leave = () => {
    setSheet(false)
    layout.endPeek()
  }
  const navigate = (target: string) => {
    leave()
    commands.changePage(target)
  }
  const create = () => {
    leave()
    void commands.createPost()
  }
  const openSettings = (section?: string) => {
    leave()
    commands.openSettings(section)
  }
  useLayer(layout.peeking, layout.endPeek)
  useShellCommands(app, {
    editor,
    toggleRail: layout.toggle,
    openSearch,
    dismiss: leave,
  })
  useEffect(() => {
    if (!runsInDesktop()) return
    document.body.classList.add('native-mac-app')
    return () => document.body.classList.remove('native-mac-app')
  }, [])

  const step = useAppState(app, ({ draft }) => (draft.slides.length > 0 ? 'slides' : draft.step))
  const result = useAppState(app, ({ publicationId }) => publicationId)
  const view = `${app.workspace.id} ${page} ${page === 'studio' ? `${step} ${editor}` : (result ?? '')}`
  useEffect(() => {
    const isChange = lastView !== '' && lastView !== view
    lastView = view
    // What had the focus went with the last page or brand: by keyboard, one goes on in the new one.
    if (isChange && isFocusFree()) main.current?.focus({ preventScroll: true })
  }, [view])

  const current = page === 'published-library' ? 'library' : page
  return (
    <div className={editor ? 'app-shell app-shell-editor' : 'app-shell'}>
      <button type="button" className="skip-link" onClick={() => main.current?.focus()}>
        {t('Zum Inhalt springen')}
      </button>
      {browser?.state.browserVisible && (
        <Suspense>
          <BrowserToolbar browser={browser} />
        </Suspense>
      )}
      <Rail
        layout={layout}
        current={editor ? '' : current}
        editor={editor}
        onNavigate={navigate}
        onCreate={create}
        onSettings={() => openSettings()}
        onResearchBrowser={browser?.open}
        brand={
          brands ? (
            <BrandSwitcher {...brands} sub={brand.sub} onSettings={() => openSettings('brand')} />
          ) : (
            <button
              type="button"
              className="brand-card"
              title={brand.name}
              onClick={() => openSettings('brand')}
            >
              <span className="visually-hidden">{t('Marke öffnen')}: </span>
              <BrandCardContent {...brand} />
            </button>
          )
        }
      />
      {layout.peeking && (
        // biome-ignore lint/a11y/noStaticElementInteractions: Escape does the same
        <div className="rail-scrim" onMouseDown={layout.endPeek} />
      )}
      <div className="app-column">
        {!editor && <TopBar onSearch={openSearch} />}
        {!editor && (
          <PhoneTopBar
            brand={brand}
            needsYou={brands?.workspaces.some(({ id }) => brands.needy?.includes(id)) ?? false}
            sheetOpen={sheetOpen}
            onSheet={() => setSheet(!sheetOpen)}
            onHome={() => navigate('workspace')}
            onSearch={openSearch}
          />
        )}
        <main
          ref={main}
          id="main-content"
          aria-label={t(PAGE_TITLES[page])}
          className="app-main"
          data-page={page}
          tabIndex={-1}
        >
          {browser?.error && (
            <p className="app-browser-error" role="alert">
              {t(browser.error)}
            </p>
          )}
          <div key={current} className="app-page">
            {children}
          </div>
        </main>
      </div>
      {!editor && <RunningIndicator page={page} />}
      {!editor && <PhoneTabBar current={current} onNavigate={navigate} onCreate={create} />}
      {searching && (
        <Suspense fallback={<EarlyTyping typed={typed} onClose={closeSearch} />}>
          <SearchPalette
            typed={typed}
            app={app}
            onNavigate={navigate}
            onCreate={create}
            onSettings={openSettings}
            onClose={closeSearch}
          />
        </Suspense>
      )}
      {sheetOpen && (
        <Suspense>
          <BrandSheet
            brand={brand}
            brands={brands}
            onClose={() => setSheet(false)}
            onNavigate={navigate}
            onSettings={openSettings}
          />
        </Suspense>
      )}
    </div>
  )
}
