/**
 * Whether the page runs inside the desktop program or on a paired phone, which both install the
 * bridge. A phone does so some time after the page has loaded, so ask at every draw.
 */
export function isNativeMacApp(): boolean {
  return Boolean((globalThis as { vazuvedDesktop?: unknown }).vazuvedDesktop)
}
