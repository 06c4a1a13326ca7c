import { runsOnPhone } from '../../clients/desktop-bridge.ts'
import { closeToast, showToast, toastDuration } from '../../kit/toast-stack.ts'
import { AppError } from '../../models/core/app-error.ts'
import { UNREACHABLE } from '../../models/core/unreachable.ts'
import { UNPAIRED } from '../../models/mobile/unpaired.ts'

const id = 'phone-connection'
/**
 * At home as in the café, a computer has an address of its own in each network. Browsers keep what waits to be saved with
 * the address, so nothing of it reaches a page with another one.
 */
const MAY_HAVE_MOVED =
  'Radarez auf deinem Mac ist gerade nicht erreichbar. Ist er an und im selben WLAN, dann scanne dort unter Einstellungen → Handy-Zugang einen neuen QR-Code. Kopiere vorher, was hier noch nicht gespeichert ist.'
let told = ''
let look = () => {}

/** The notice stays for as long as it is true: once it was read, this finds out whether it still is. */
export function lookAgainWith(ask: () => void): void {
  look = ask
}

/** What keeps a phone from its computer, in words; none for anything else that went wrong. */
function hindranceIn(error: unknown): string {
  if (error instanceof AppError && error.status === 401) return UNPAIRED
  return error instanceof Error && error.message === UNREACHABLE ? UNREACHABLE : ''
}

/** Tells it in one place, whoever found it out first. False where the error is another one. */
export function tellHindrance(error: unknown): boolean {
  const hindrance = runsOnPhone() ? hindranceIn(error) : ''
  if (!hindrance) return false
  told = hindrance
  const message = hindrance === UNREACHABLE ? MAY_HAVE_MOVED : hindrance
  // An icon on an iPhone's home screen isn't paired by a scan, which opens the browser: the pairing page takes an address.
  const isIcon = 'standalone' in navigator && navigator.standalone === true
  const action =
    isIcon && hindrance === UNPAIRED
      ? { label: 'Verbinden', onClick: () => location.assign('/mobile') }
      : undefined
  showToast({ id, tone: 'warn', message, action, duration: Number.POSITIVE_INFINITY })
  setTimeout(look, toastDuration(hindrance))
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
