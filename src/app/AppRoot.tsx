import { desktopBridge } from '../clients/desktop-bridge.ts'
import { App } from './controller/App.tsx'
import { WorkspaceHost } from './WorkspaceHost.tsx'

/** All brands where a desktop program stands behind the page, else the first brand alone. */
export function AppRoot() {
  return desktopBridge() ? <WorkspaceHost /> : <App />
}
