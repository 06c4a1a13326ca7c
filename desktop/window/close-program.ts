import { app, type BaseWindow } from 'electron'
import { isPublishing } from '../parts.ts'
import type { MainWindow, Program } from '../program.ts'
import { createPublicationShutdownGuard, publishingNotice } from './close-guards.ts'

/** Whoever closes the window or quits the program passes the same guards. */
export function guardProgram(program: Program, window: BaseWindow): void {
  const { parts, editor } = program
  const isElsewhere = () => {
    const { brand: open, sends = [] } = editor.state()
    const sending = [parts.publisher?.brand(), ...sends].filter((brand) => brand !== undefined)
    return open !== undefined && sending.length > 0 && !sending.includes(open)
  }
  const guardPublication = createPublicationShutdownGuard({
    isActive: () => (parts.publisher?.isActive() ?? false) || editor.isSending(),
    notify: () => program.showDialog(publishingNotice(isElsewhere())),
  })
  window.on('close', (event) => {
    guardPublication(event)
    editor.guard(event, () => {
      if (!window.isDestroyed()) window.close()
    })
  })
  app.on('before-quit', (event) => {
    guardPublication(event)
    editor.guard(event, () => app.quit())
  })
}

/** Ends the program, unless its user returns to something unsaved or a post on its way keeps it open. */
export async function quitIfFree({ parts, editor }: Program): Promise<boolean> {
  if (!(await editor.confirmDiscard())) return false
  app.quit()
  return !parts.publisher?.isActive()
}

/** Ends with the window whatever belongs to it. */
export function endWithWindow(program: Program, { window, stack }: MainWindow): void {
  const { parts, editor, powerBlock, service } = program
  window.on('closed', () => {
    powerBlock.end()
    void parts.accounts?.cancelAccountPreflight()
    stack.closePages()
    if (isPublishing(parts) || editor.leavesSending()) service.leaveRunning()
    else service.stop()
  })
}
