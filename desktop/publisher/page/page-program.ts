import { composerCommands } from './composer-commands.ts'
import { frameCommands } from './instagram-frame.ts'
import type { PageCommands } from './page-commands.ts'
import { readBackCommands } from './read-back-commands.ts'
import { soundCommands } from './sound-commands.ts'
import { submitCommands } from './submit-observer.ts'

const pageCommands: PageCommands = {
  ...composerCommands,
  ...submitCommands,
  ...readBackCommands,
  ...frameCommands,
  ...soundCommands,
}

/** Lives in the page, apart from the page's own scripts, and runs one command at a time. */
export function platformPage(command: keyof PageCommands, request: object | null): unknown {
  if (!Object.hasOwn(pageCommands, command)) {
    throw new Error('Nicht unterstützter nativer Plattform-Schritt.')
  }
  const run = pageCommands[command] as (given: object) => unknown
  return run(request ?? {})
}
