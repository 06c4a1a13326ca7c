import { AppError } from '../core/app-error.ts'

/** No post takes so long until it leaves: the computer slept meanwhile. */
const SLEPT_MS = 7_200_000
export const HAS_SLEPT = 'Dein Mac hat inzwischen geschlafen. Es wurde nichts gesendet.'

/** Hours after it was asked for, a post needs its owner's word. Both in milliseconds. */
export function refuseAfterSleep(askedAt: number, now = Date.now()): void {
  if (now - askedAt > SLEPT_MS) throw new AppError(HAS_SLEPT, { status: 400 })
}
