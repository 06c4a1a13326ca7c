import { EventEmitter } from 'node:events'
import type { MessageBoxOptions, Rectangle } from 'electron'
import { desk } from './desk.ts'
import { program } from './program.ts'
import { type BaseWindow, windows } from './views.ts'

export const dialog = {
  showErrorBox(message: string, detail: string): void {
    desk.showDialog({ type: 'error', message, detail, buttons: ['OK'] }, 0)
  },
  async showMessageBox(
    ...args: [options: MessageBoxOptions] | [window: BaseWindow, options: MessageBoxOptions]
  ): Promise<{ response: number; checkboxChecked: boolean }> {
    program.requireReady()
    const [window, options] = args.length === 1 ? [undefined, args[0]] : args
    // A Mac holds up the whole program for a box without a window, and nobody can answer one in the Dock.
    if (window ? window.isMinimized() : windows.size > 0) {
      throw new Error(`This box would stop the program on a Mac: ${options.message}`)
    }
    const { type, message, detail, buttons = ['OK'], cancelId, defaultId } = options
    const answer = desk.showDialog({ type, message, detail, buttons }, cancelId ?? defaultId ?? 0)
    return { checkboxChecked: false, ...answer }
  },
}

export const shell = {
  async openExternal(address: string): Promise<void> {
    desk.openedAddresses.push(address)
  },
}

export const powerMonitor = new EventEmitter()
desk.wakeUp = () => void powerMonitor.emit('resume')

let nextBlock = 1

export const powerSaveBlocker = {
  start(type: 'prevent-app-suspension' | 'prevent-display-sleep'): number {
    desk.powerSaveBlocks.set(nextBlock, type)
    return nextBlock++
  },
  stop(id: number): boolean {
    return desk.powerSaveBlocks.delete(id)
  },
  isStarted(id: number): boolean {
    return desk.powerSaveBlocks.has(id)
  },
}

const area: Rectangle = { x: 0, y: 0, width: 1920, height: 1080 }
const display = { id: 1, bounds: area, workArea: area, scaleFactor: 1 }

export const screen = {
  getAllDisplays: () => [display],
  getPrimaryDisplay: () => display,
}
