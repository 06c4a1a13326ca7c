import type { WebContents } from 'electron'
import type { AppCommand } from '../../src/models/bridge/desktop-bridge.ts'
import { bounded } from '../bounded.ts'
import { isPublishing } from '../parts.ts'
import type { Program } from '../program.ts'

export interface AppCommands {
  /** Reaches the interface only while it is in front. */
  send(command: AppCommand): void
  goBack(): void
  goForward(): void
  reload(): void
  closeBrowser(): void
  undo(): void
  redo(): void
}

/** What menu, swipes and mouse buttons do. */
export function createAppCommands(program: Program): AppCommands {
  const browserPage = () => program.main?.stack.foregroundBrowserView()?.webContents

  function send(command: AppCommand): void {
    if (!browserPage()) program.main?.tell('app-command', command)
  }

  async function edit(action: 'undo' | 'redo'): Promise<void> {
    const page = browserPage()
    const appPage = program.main?.appView.webContents
    if (page) {
      if (!page.isDestroyed()) page[action]()
    } else if (appPage && (await isEditingText(appPage))) appPage[action]()
    else send(action)
  }

  async function reload(): Promise<void> {
    if (isPublishing(program.parts)) return
    const page = browserPage()
    if (page) page.reload()
    else if (await program.editor.confirmDiscard('reload')) program.main?.appView.webContents.reload()
  }

  return {
    send,
    goBack: () => stepHistory(browserPage(), 'goBack'),
    goForward: () => stepHistory(browserPage(), 'goForward'),
    reload: () => void reload(),
    closeBrowser: () => program.main?.stack.setBrowserVisible(false),
    undo: () => void edit('undo'),
    redo: () => void edit('redo'),
  }
}

export function stepHistory(page: WebContents | undefined, direction: 'goBack' | 'goForward'): void {
  const history = page?.navigationHistory
  if (direction === 'goBack' && history?.canGoBack()) history.goBack()
  if (direction === 'goForward' && history?.canGoForward()) history.goForward()
}

/** Text fields have an undo of their own. A page that does not answer has no text in work. */
async function isEditingText(page: WebContents): Promise<boolean> {
  const answer = page.executeJavaScript(`(${hasTextFocus})()`)
  return (await bounded(answer, 1000, 'Focus question').catch(() => false)) === true
}

/** Runs inside the page. */
function hasTextFocus(): boolean {
  const noText = ['button', 'checkbox', 'color', 'file', 'image', 'radio', 'range', 'reset', 'submit']
  const input = `input:not(${noText.map((type) => `[type=${type}]`)})`
  const editable = `${input}, textarea, select, [contenteditable]:not([contenteditable="false"])`
  const dialog = 'dialog[open], [role="dialog"], [role="alertdialog"]'
  return Boolean(document.activeElement?.closest(editable) ?? document.querySelector(dialog))
}
