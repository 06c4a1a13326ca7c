import type { WebContents, WebContentsView } from 'electron'
import type { AppCommand } from '../../src/models/bridge/desktop-bridge.ts'
import { bounded } from '../bounded.ts'
import { isPublishing } from '../parts.ts'
import type { Program } from '../program.ts'
import { livePage } from './page-tools.ts'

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
  const browserView = () => program.main?.stack.foregroundBrowserView()

  function send(command: AppCommand): void {
    if (!browserView()) program.main?.tell('app-command', command)
  }

  async function edit(action: 'undo' | 'redo'): Promise<void> {
    const view = browserView()
    const appPage = livePage(program.main?.appView)
    if (view) livePage(view)?.[action]()
    else if (appPage && (await isEditingText(appPage))) appPage[action]()
    else send(action)
  }

  async function reload(): Promise<void> {
    if (isPublishing(program.parts)) return
    const view = browserView()
    if (view) livePage(view)?.reload()
    else if (await program.editor.confirmDiscard('reload')) livePage(program.main?.appView)?.reload()
  }

  return {
    send,
    goBack: () => stepHistory(browserView(), 'goBack'),
    goForward: () => stepHistory(browserView(), 'goForward'),
    reload: () => void reload(),
    closeBrowser: () => program.main?.stack.setBrowserVisible(false),
    undo: () => void edit('undo'),
    redo: () => void edit('redo'),
  }
}

export function stepHistory(view: WebContentsView | undefined, direction: 'goBack' | 'goForward'): void {
  const history = livePage(view)?.navigationHistory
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
  // Texts of a slide share their undo with the slideshow.
  if (document.activeElement?.closest('[data-rich-text]')) return false
  return Boolean(document.activeElement?.closest(editable) ?? document.querySelector(dialog))
}
