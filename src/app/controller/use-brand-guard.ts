import { useEffect } from 'react'
import { closeDialogs, isModalOpen } from '../../kit/modal-stack.ts'
import type { AppController } from './app-types.ts'
import { rememberView } from './navigation-commands.ts'

/** Answers whether the brand may be left; it is asked before every switch. */
export type BrandGuard = () => Promise<boolean>
export type RegisterBrandGuard = (guard: BrandGuard) => () => void

/** A brand is left only when nothing would be cut off, and with its edits in a safe place. */
export function useBrandGuard(app: AppController, register: RegisterBrandGuard | undefined): void {
  useEffect(
    () =>
      register?.(async () => {
        // The sheet or dialog that asked for the switch is on its way out.
        if (isModalOpen()) await new Promise(requestAnimationFrame)
        if (!(await closeDialogs()) || app.get().draft.exporting || app.creationJob.getState().submitting) {
          app.commands.warn(
            'Schließe den offenen Dialog oder die laufende Bearbeitung ab, bevor du die Marke wechselst.',
          )
          return false
        }
        if (!(await app.commands.flushOpenDraft())) return false
        rememberView(app)
        return true
      }),
    [app, register],
  )
}
