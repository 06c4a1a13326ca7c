import { spawn } from 'node:child_process'

/** Pages that ask at the same moment open the browser once. */
const pauseMs = 5000

interface WakeBrowserOptions {
  port: () => number
  /** Whether the desktop program reads the pages itself. */
  hasDesktopWorker: () => boolean
  /** Opens an address in the browser that has the extension; false when there is no such program. */
  open?: (address: string) => boolean
  clock?: () => number
}

/** Opens the Discover page where the research extension lives, which then takes up the work. True when it was asked. */
export type WakeBrowser = () => boolean

export function createWakeBrowser({
  port,
  hasDesktopWorker,
  open = openInChrome,
  clock = () => performance.now(),
}: WakeBrowserOptions): WakeBrowser {
  let lastWake = Number.NEGATIVE_INFINITY
  return () => {
    if (hasDesktopWorker() || process.env.VAZUVED_RESEARCH_DISABLE_BROWSER_WAKE === '1') return false
    if (clock() - lastWake < pauseMs) return true
    const opened = open(`http://127.0.0.1:${port()}/#discover`)
    if (opened) lastWake = clock()
    return opened
  }
}

function openInChrome(address: string): boolean {
  if (process.platform !== 'darwin') return false
  try {
    const program = spawn('/usr/bin/open', ['-a', 'Google Chrome', address], {
      detached: true,
      stdio: 'ignore',
    })
    program.on('error', () => {})
    program.unref()
    return program.pid !== undefined
  } catch {
    return false
  }
}
