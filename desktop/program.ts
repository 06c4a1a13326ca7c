import type { BaseWindow, MessageBoxOptions, WebContentsView } from 'electron'
import type { JsonRecord } from '../src/models/core/json.ts'
import type { LaunchSettings } from './launch-settings.ts'
import type { Parts } from './parts.ts'
import type { PowerBlock } from './power-block.ts'
import type { LocalService } from './service/local-service.ts'
import type { EditorGuard } from './window/close-guards.ts'
import type { ViewStack } from './window/view-stack.ts'

/** News that the interface's page subscribes to, under the names of its bridge. */
export type News = 'status' | 'app-command' | 'publication-finished' | 'account-preflight'

export interface MainWindow {
  window: BaseWindow
  appView: WebContentsView
  stack: ViewStack
  /** What went wrong in the interface's page. */
  pageEvents: JsonRecord[]
  tell(news: News, value?: unknown): void
  /** Shows the interface; until then the window is hidden. */
  show(): void
}

/** The one set of things that the whole program shares. */
export interface Program {
  settings: LaunchSettings
  version: string
  /** The keychain's door for the service. */
  keychainHelper: string
  parts: Parts
  service: LocalService
  editor: EditorGuard
  powerBlock: PowerBlock
  openExternal(address: string): Promise<void>
  /** Answers with the number of the chosen button. */
  showDialog(options: MessageBoxOptions): Promise<number>
  /** None while the program still starts. */
  main?: MainWindow
}
