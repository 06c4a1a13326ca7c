import type { Browser, BrowserContext } from 'playwright'
import type { DemoCopies } from '../../tests/support/crawler/demo-copies.ts'
import { ask } from '../../tests/support/crawler/page-program.ts'
import { pressToReach } from '../../tests/support/crawler/press.ts'
import { forget, untilShown, type Visit, visitPage } from '../../tests/support/crawler/visit.ts'
import { addDesktop } from '../../tests/support/desktop-in-page.ts'
import { openComputer, PHONE_SCREEN, type PhoneDoor, pairPhone } from '../../tests/support/phone-door.ts'
import type { Screen, Task } from './tasks.ts'

/** After so many presses that stored something, the demo data are no longer what a first, second or last try needs. */
const MOST_CHANGES = [50, 4, 0]

const WINDOWS = { wide: { width: 1440, height: 900 }, middle: { width: 900, height: 600 } }

async function openScreen(browser: Browser, screen: Screen): Promise<BrowserContext> {
  return browser.newContext({
    ...(screen.endsWith('phone')
      ? PHONE_SCREEN
      : { viewport: WINDOWS[screen.includes('wide') ? 'wide' : 'middle'] }),
    permissions: ['clipboard-read', 'clipboard-write'],
    reducedMotion: 'reduce',
  })
}

/** A window on a copy of the demo data, in which one control after the other is pressed. */
export interface Room {
  /** The open page; undefined when the next task has to begin anew. */
  visit: Visit | undefined
  /** The task that it was opened for. */
  at: Task | undefined
  /** How many presses stored something since the copy was fresh. */
  changes: number
  /** Goes where the task's control shows, on the shortest way. */
  reach(task: Task): Promise<boolean>
  close(): Promise<void>
}

export async function openRoom(browser: Browser, copies: DemoCopies): Promise<Room> {
  let service = await copies.start()
  const { port } = new URL(service.url)
  let context: BrowserContext | undefined
  let screen: Screen | undefined
  /** The computer's own window, which does what phones ask for. */
  let computer: BrowserContext | undefined
  let door: PhoneDoor | undefined

  async function openDoor(): Promise<PhoneDoor> {
    if (!computer) {
      computer = await openScreen(browser, 'en-wide-desktop')
      await openComputer(computer, service)
    }
    return pairPhone(context!, service)
  }

  async function freshen(): Promise<void> {
    room.visit = undefined
    await service.stop()
    service = await copies.start(port)
    room.changes = 0
    door = undefined
  }

  async function openPage(task: Task): Promise<void> {
    for (const page of context?.pages() ?? []) await page.close()
    if (screen !== task.screen) {
      await context?.close()
      // One for many pages: it keeps the compiled code of the interface.
      context = await openScreen(browser, task.screen)
      screen = task.screen
    }
    let address = service.url
    if (task.screen.endsWith('phone')) {
      door ??= await openDoor()
      await context!.addCookies(door.cookies)
      address = door.url
    }
    const page = await context!.newPage()
    const devtools = await context!.newCDPSession(page)
    await devtools.send('Storage.clearDataForOrigin', {
      origin: address,
      storageTypes: 'local_storage,indexeddb',
    })
    if (task.screen.endsWith('desktop')) {
      await addDesktop(page, service, { tiktok: 'published', instagram: 'published' })
    }
    room.visit = await visitPage(page, address, task.start)
    room.at = task
  }

  /** Presses its way to the control, from the last one of the path that shows already. */
  async function follow({ path, control }: Task, fromStart: boolean): Promise<boolean> {
    const visit = room.visit!
    if (!control) return true
    if (await ask(visit.page, 'choose', control)) return true
    let first = 0
    if (!fromStart) {
      first = path.length - 1
      while (first >= 0 && !(await ask(visit.page, 'choose', path[first]!))) first--
      if (first < 0) return false
    }
    for (let index = first; index < path.length; index++) {
      if (!(await pressToReach(visit, path[index]!, path[index + 1] ?? control))) return false
    }
    return path.length > first
  }

  /** Goes to the beginning of the way in the page that is open already, which takes a tenth of the time. */
  async function goToStart({ screen, start }: Task): Promise<boolean> {
    const { visit, at } = room
    if (!visit || !at || at.screen !== screen || at.start.brand !== start.brand) return false
    if (start.newcomer || at.start.newcomer) return false
    const { page } = visit
    for (let tries = 0; tries < 4 && (await ask(page, 'where')).layers.length > 0; tries++) {
      await page.keyboard.press('Escape')
      await ask(page, 'untilStill', 100, 600)
    }
    await page.evaluate((hash) => {
      location.hash = hash
    }, start.route)
    await untilShown(page)
    const { hash, layers } = await ask(page, 'where')
    forget(visit)
    return layers.length === 0 && hash.replace(/^#/, '').startsWith(start.route)
  }

  const room: Room = {
    visit: undefined,
    at: undefined,
    changes: 0,
    async reach(task) {
      const { at } = room
      if (room.changes > MOST_CHANGES[task.tries]!) await freshen()
      if (task.tries === 0 && room.visit && at) {
        const isNear =
          at.screen === task.screen &&
          at.start.route === task.start.route &&
          at.start.brand === task.start.brand &&
          !task.start.newcomer === !at.start.newcomer
        const isThere =
          (task.control && isNear && (await follow(task, false).catch(() => false))) ||
          ((await goToStart(task).catch(() => false)) && (await follow(task, true).catch(() => false)))
        if (isThere) {
          room.at = task
          return true
        }
      }
      await openPage(task)
      return follow(task, true)
    },
    async close() {
      await context?.close()
      await computer?.close()
      await service.stop()
    },
  }
  return room
}
