import { Suspense, useState } from 'react'
import { desktopBridge } from '../clients/desktop-bridge.ts'
import { App } from './controller/App.tsx'
import { HelpOverDialog } from './dialogs/HelpOverDialog.tsx'
import { lazyScreen } from './navigation/lazy-screen.ts'
import { WorkspaceHost } from './WorkspaceHost.tsx'

const { Screen: AssistantPanel } = lazyScreen(() => import('../assistant/AssistantPanel.tsx'))

/** All brands where a desktop program stands behind the page, else the first brand alone. */
export function AppRoot() {
  return (
    <>
      {desktopBridge() ? <WorkspaceHost /> : <FirstBrand />}
      <HelpOverDialog />
    </>
  )
}

function FirstBrand() {
  const [shown, setShown] = useState(false)
  return (
    <>
      <App onShown={() => setShown(true)} />
      {shown && (
        <Suspense>
          <AssistantPanel />
        </Suspense>
      )}
    </>
  )
}
