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
import { loadPage, loadPagesWhenIdle, startPage } from './navigation/pages.ts'

document.documentElement.classList.add('ds3-dark', 'ds3-app')
installAutoBusy()
const firstPage = loadPage(startPage(LEGACY_WORKSPACE_ID))
if (desktopBridge()) prefetchWorkspaces()

// Both load beside this script. Without its English texts, the interface shows its German ones.
if (getInitialLocale() === 'en') await loadEnglish().catch(() => {})
await firstPage

createRoot(document.getElementById('root')!).render(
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

loadPagesWhenIdle()
