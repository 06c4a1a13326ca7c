// Lets the process that started the program sit at its desk: --import ./desktop/standin/remote.ts
import { app } from './app.ts'
import type { WebContents } from './contents.ts'
import { desk } from './desk.ts'
import { pictureOf } from './picture.ts'
import { program } from './program.ts'
import { session } from './session.ts'
import { type BaseWindow, type WebContentsView, windows } from './views.ts'

/** What a function sent over here is handed. */
export const atDesk = {
  app,
  desk,
  /** The one that is not the splash; it may still be hidden. */
  mainWindow: (): BaseWindow | undefined =>
    [...windows].find((window) => window.contentView.children.length > 0),
  windows: (): BaseWindow[] => [...windows],
  /** The first page of the main window whose address fits. */
  pageAt: (fits: (address: string) => boolean): WebContents | undefined =>
    atDesk
      .mainWindow()
      ?.contentView.children.map((view) => (view as WebContentsView).webContents)
      .find((page) => page && fits(page.getURL())),
  /** How many cookies a login store holds. */
  countCookies: async (partition: string): Promise<number> =>
    (await session.fromPartition(partition).cookies.get({})).length,
  picture: async (window: BaseWindow): Promise<string> => (await pictureOf(window)).toString('base64'),
}

// Such as those that lead the platforms' addresses to pages of the test.
program.switches.push(...(JSON.parse(process.env.RADAREZ_STANDIN_SWITCHES ?? '[]') as string[]))
program.pageScript = process.env.RADAREZ_STANDIN_SCRIPT ?? ''

interface Task {
  id: number
  /** Text of a function. */
  code: string
  values: unknown[]
}

process.on('message', async ({ id, code, values }: Task) => {
  try {
    const work = new Function(`return (${code})`)() as (...args: unknown[]) => unknown
    process.send?.({ id, value: await work(atDesk, ...values) })
  } catch (error) {
    process.send?.({ id, error: error instanceof Error ? error.stack : String(error) })
  }
})
process.channel?.unref()
// Whoever sat there has died.
process.on('disconnect', () => app.exit(1))
