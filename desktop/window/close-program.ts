import { setTimeout as wait } from 'node:timers/promises'
import { app, type BaseWindow } from 'electron'
import { isPublishing } from '../parts.ts'
import type { MainWindow, Program } from '../program.ts'
import { createPublicationShutdownGuard, publishingNotice } from './close-guards.ts'

const SAVE_LIMIT_MS = 250

/** Whoever closes the window or quits the program passes the same guards. */
export function guardProgram(program: Program, window: BaseWindow): void {
  const { parts, editor } = program
  const guardPublication = createPublicationShutdownGuard({
    isActive: () => parts.publisher?.isActive() ?? false,
    notify: () => program.showDialog(publishingNotice()),
  })
  window.on('close', (event) => {
    guardPublication(event)
    editor.guard(event, () => closeAgain(window))
  })
  app.on('before-quit', (event) => {
    guardPublication(event)
    editor.guard(event, () => app.quit())
  })
}

/** The first request to close that nothing else refuses waits for the window's place to be saved. */
export function saveBeforeClosing(program: Program, window: BaseWindow, save: () => Promise<void>): void {
  let isSaved = false
  window.on('close', (event) => {
    if (isSaved || isPublishing(program.parts) || !program.editor.isClean()) return
    event.preventDefault()
    isSaved = true
    Promise.race([save(), wait(SAVE_LIMIT_MS)]).finally(() => closeAgain(window))
  })
}

/** The user may have been quicker. */
function closeAgain(window: BaseWindow): void {
  if (!window.isDestroyed()) window.close()
}

/** Ends with the window whatever belongs to it. */
export function endWithWindow(program: Program, { window, stack }: MainWindow): void {
  const { parts, powerBlock, service } = program
  window.on('closed', () => {
    powerBlock.end()
    void parts.accounts?.cancelAccountPreflight()
    stack.closePages()
    if (isPublishing(parts)) service.leaveRunning()
    else service.stop()
  })
}
