import '../kit/tokens.css'
import { StrictMode } from 'react'
import { createRoot } from 'react-dom/client'
import { desktopBridge } from '../clients/desktop-bridge.ts'
import { LocaleProvider } from '../clients/LocaleProvider.tsx'
import { keepFocusInPlace } from '../kit/floating/lost-focus.ts'
import { ContextMenuHost } from '../kit/menus.tsx'
import { ToastHost } from '../kit/toasts.tsx'
import { LEGACY_WORKSPACE_ID } from '../models/workspace/workspaces.ts'
import { AppErrorBoundary } from './AppErrorBoundary.tsx'
import { AppRoot } from './AppRoot.tsx'
import { installAutoBusy } from './auto-busy.ts'
import { prefetchWorkspaces } from './brand-registry.ts'
import { initMobileAccess } from './mobile/mobile-bridge.ts'
import { loadPage, startPage } from './navigation/pages.ts'
import { StartScreen } from './StartScreen.tsx'

/** Opens the interface as soon as its texts and its first page are there. */
export async function start(texts: Promise<unknown>): Promise<void> {
  document.documentElement.classList.add('ds3-dark', 'ds3-app')
  installAutoBusy()
  keepFocusInPlace()
  const firstPage = loadPage(startPage(LEGACY_WORKSPACE_ID))
  const isDesktop = desktopBridge() !== undefined
  if (isDesktop) prefetchWorkspaces()
  // Inside the desktop program this serves the phones; elsewhere it finds out whether this is one.
  const mobileAccess = initMobileAccess().catch(() => {})
  const root = createRoot(document.getElementById('root')!)

  await texts
  if (!isDesktop) {
    root.render(
      <LocaleProvider>
        <StartScreen />
      </LocaleProvider>,
    )
    await mobileAccess
  }
  await firstPage

  root.render(
    <StrictMode>
      <LocaleProvider>
        <AppErrorBoundary>
          <AppRoot />
          <ToastHost />
          <ContextMenuHost />
        </AppErrorBoundary>
      </LocaleProvider>
    </StrictMode>,
  )
}
