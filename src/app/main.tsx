import '../kit/tokens.css'
import { StrictMode } from 'react'
import { createRoot } from 'react-dom/client'
import { desktopBridge } from '../clients/desktop-bridge.ts'
import { LocaleProvider } from '../clients/LocaleProvider.tsx'
import { loadEnglish } from '../clients/load-english.ts'
import { ContextMenuHost } from '../kit/menus.tsx'
import { ToastHost } from '../kit/toasts.tsx'
import { getInitialLocale } from '../locales/translate.ts'
import { LEGACY_WORKSPACE_ID } from '../models/workspace/workspaces.ts'
import { AppErrorBoundary } from './AppErrorBoundary.tsx'
import { AppRoot } from './AppRoot.tsx'
import { installAutoBusy } from './auto-busy.ts'
import { prefetchWorkspaces } from './brand-registry.ts'
import { initMobileAccess } from './mobile/mobile-bridge.ts'
import { loadPage, startPage } from './navigation/pages.ts'
import { StartScreen } from './StartScreen.tsx'

document.documentElement.classList.add('ds3-dark', 'ds3-app')
installAutoBusy()
const firstPage = loadPage(startPage(LEGACY_WORKSPACE_ID))
const isDesktop = desktopBridge() !== undefined
if (isDesktop) prefetchWorkspaces()
// Inside the desktop program this serves the phones; elsewhere it finds out whether this is one.
const mobileAccess = initMobileAccess().catch(() => {})
const root = createRoot(document.getElementById('root')!)

// Both load beside this script. Without its English texts, the interface shows its German ones.
if (getInitialLocale() === 'en') await loadEnglish().catch(() => {})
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
