import { accessSync, constants } from 'node:fs'
import { delimiter, join } from 'node:path'

const names = {
  shell: ['chromium-headless-shell', 'chromium', 'google-chrome', 'chromium-browser'],
  full: ['chromium', 'google-chrome', 'chromium-browser'],
}

/** For tests, whose pages live for seconds: compiling their code a second time, to run faster, gains nothing there. */
export const BRIEF_PAGES = ['--js-flags=--no-opt --no-maglev', '--in-process-gpu']

/** The browser's full path, as Playwright wants it: from the setting, else from PATH. */
export function findBrowser(kind: keyof typeof names = 'shell'): string {
  const chosen = process.env.RADAREZ_TEST_BROWSER
  if (chosen) return chosen
  for (const name of names[kind]) {
    for (const folder of (process.env.PATH ?? '').split(delimiter)) {
      const path = join(folder, name)
      try {
        accessSync(path, constants.X_OK)
        return path
      } catch {
        // Not in this folder.
      }
    }
  }
  throw new Error(`No browser found. Install the Debian package ${names[kind][0]}.`)
}
