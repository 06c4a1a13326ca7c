import type { WebContents } from 'electron'
import { withinTime } from '../../bounded.ts'

type Answer = Record<string, unknown>

/** The page's debugger: what it does counts as done by a person. */
export interface TrustedInput {
  send(method: string, params?: object): Promise<Answer>
  insertText(text: string): Promise<void>
  press(key: KeyPress): Promise<void>
  move(x: number, y: number): Promise<void>
  click(x: number, y: number): Promise<void>
  /** The page believes that it has the keyboard, which stays where the user is. */
  emulateFocus(enabled: boolean): Promise<void>
  release(): Promise<void>
}

interface KeyPress {
  key: string
  code: number
  /** What a real key types along. */
  text?: string
  /** An editing command: on a Mac the key alone would edit nothing. */
  command?: string
}

const LIMIT_MS = 15_000

/** Attaches with the first command, and lets go only of what it has attached itself. */
export function createTrustedInput(page: WebContents): TrustedInput {
  let isOwner = false

  async function send(method: string, params: object = {}): Promise<Answer> {
    if (!page.debugger.isAttached()) {
      page.debugger.attach('1.3')
      isOwner = true
    }
    const answer = page.debugger.sendCommand(method, params)
    return withinTime(answer, LIMIT_MS, 'Browser-Schritt: Zeitüberschreitung')
  }

  const mouse = (type: string, x: number, y: number, button = {}) =>
    send('Input.dispatchMouseEvent', { type, x, y, ...button })

  return {
    send,
    async insertText(text) {
      await send('Input.insertText', { text })
    },
    async press({ key, code, text, command }) {
      const named = { key, code: key, windowsVirtualKeyCode: code, nativeVirtualKeyCode: code }
      const typed = text ? { text, unmodifiedText: text } : {}
      const edited = command ? { commands: [command] } : {}
      await send('Input.dispatchKeyEvent', { type: 'keyDown', ...named, ...typed, ...edited })
      await send('Input.dispatchKeyEvent', { type: 'keyUp', ...named })
    },
    async move(x, y) {
      await mouse('mouseMoved', x, y)
    },
    async click(x, y) {
      await mouse('mouseMoved', x, y)
      await mouse('mousePressed', x, y, { button: 'left', clickCount: 1 })
      await mouse('mouseReleased', x, y, { button: 'left', clickCount: 1 })
    },
    async emulateFocus(enabled) {
      page.send('typed-by-program', enabled)
      await send('Emulation.setFocusEmulationEnabled', { enabled })
    },
    async release() {
      if (!isOwner) return
      isOwner = false
      try {
        if (page.isDestroyed() || !page.debugger.isAttached()) return
        await send('DOM.disable').catch(() => {})
        page.debugger.detach()
      } catch {
        // The page has gone meanwhile.
      }
    },
  }
}
