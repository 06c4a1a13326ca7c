import { runsOnPhone } from '../../clients/desktop-bridge.ts'
import { UNREACHABLE } from '../../clients/workspace-scope.ts'
import { closeToast, showToast } from '../../kit/toast-stack.ts'
import { AppError } from '../../models/core/app-error.ts'

const id = 'phone-connection'
let told = ''

/** What keeps a phone from its computer, in words; none for anything else that went wrong. */
function hindranceIn(error: unknown): string {
  if (!(error instanceof AppError)) return ''
  if (error.status === 401) return error.message
  return error.status === undefined && error.message === UNREACHABLE ? UNREACHABLE : ''
}

/** Tells it in one place, whoever found it out first. False where the error is another one. */
export function tellHindrance(error: unknown): boolean {
  const message = runsOnPhone() ? hindranceIn(error) : ''
  if (!message) return false
  told = message
  showToast({ id, tone: 'warn', message, duration: Number.POSITIVE_INFINITY })
  return true
}

/** Whoever has closed the notice knows it, until something else is so. */
export function tellNewHindrance(error: unknown): void {
  if (hindranceIn(error) !== told) tellHindrance(error)
}

export function hindranceIsOver(): void {
  told = ''
  closeToast(id)
}
