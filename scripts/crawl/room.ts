import { setTimeout as pause } from 'node:timers/promises'
import type { Browser, BrowserContext, ViewportSize } from 'playwright'
import type { DemoCopies } from '../../tests/support/crawler/demo-copies.ts'
import { operate } from '../../tests/support/crawler/operate.ts'
import type { OwnContent } from '../../tests/support/crawler/own-content.ts'
import type { Control } from '../../tests/support/crawler/page/controls.ts'
import { ask } from '../../tests/support/crawler/page-program.ts'
import { isBackground } from '../../tests/support/crawler/press.ts'
import { forget, untilShown, type Visit, visitPage } from '../../tests/support/crawler/visit.ts'
import { addDesktop } from '../../tests/support/desktop-in-page.ts'
import { openComputer, PHONE_SCREEN, type PhoneDoor, pairPhone } from '../../tests/support/phone-door.ts'
import '../../src/locales/english-texts.ts'
import { translate } from '../../src/locales/translate.ts'
import { storageProblem } from '../../src/models/core/storage-problem.ts'
import { type Screen, type Task, type WindowSize, withoutContent } from './tasks.ts'

/** Stored nowhere, or all the time with a place of its own for what comes of it. */
const OWN_WORDS =
  /^\/api\/(drafts|video-studio\/(project\/[^/]+|beats)|client-errors|on-device\/[\w-]+|youtube-music\/recommend)$/
/** Tells that a dialog was closed. */
const RELEASE = '{"release":true}'
/** A phone asks the computer’s program for what it knows, and a page whether its accounts are still signed in. */
const READS = /"method":"(list|inspect|get)|"action":"look"/
/** Answered at once here, but after seconds by an AI. */
const ASKS_AI = /\/api\/(studio\/(text-assist|hooks)|brand\/analyze)$/
const FULL_DISK = storageProblem({ code: 'ENOSPC' })?.message ?? ''

/** After so many presses that stored something, the demo data are no longer what a first, second or last try needs. */
const MOST_CHANGES = [50, 20, 4]

const WINDOWS: Record<WindowSize, ViewportSize> = {
  wide: { width: 1440, height: 900 },
  middle: { width: 900, height: 600 },
  enlarged: { width: 640, height: 340 },
}

async function openScreen(browser: Browser, screen: Screen): Promise<BrowserContext> {
  return browser.newContext({
    ...(screen.endsWith('phone') ? PHONE_SCREEN : { viewport: WINDOWS[screen.split('-')[1] as WindowSize] }),
    permissions: ['clipboard-read', 'clipboard-write'],
    reducedMotion: 'reduce',
  })
}

interface RoomParts {
  browser: Browser
  copies: DemoCopies
  own: OwnContent
  refuses: boolean
  clicks: number
  again: number
}

/** A window on a copy of the demo data, in which one control after the other is pressed. */
export interface Room {
  /** The open page; undefined when the next task has to begin anew. */
  visit: Visit | undefined
  /** The task that it was opened for. */
  at: Task | undefined
  /** How many presses stored something since the copy was fresh. */
  changes: number
  /** What the last way didn't get past. */
  missing: string
  /** What was pressed since the open page was reached. */
  trail: readonly Control[]
  /** Goes where the task's control shows, on the shortest way. */
  reach(task: Task): Promise<boolean>
  close(): Promise<void>
}

/** The service says no to all that would store something, as on a full disk. */
async function refuseWrites(context: BrowserContext): Promise<void> {
  await context.route('**/api/**', (route) => {
    const request = route.request()
    const path = new URL(request.url()).pathname
    if (
      request.method() === 'GET' ||
      isBackground(`POST ${path}`) ||
      OWN_WORDS.test(path) ||
      request.postData() === RELEASE ||
      READS.test(request.postData() ?? '')
    ) {
      return route.continue()
    }
    const locale = request.headers()['x-radarez-locale'] === 'en' ? 'en' : 'de'
    return route.fulfill({ status: 507, json: { error: translate(locale, FULL_DISK) } })
  })
}

/** As on a computer that is busy. */
async function slowWrites(context: BrowserContext): Promise<void> {
  await context.route('**/api/**', async (route) => {
    if (route.request().method() !== 'GET') await pause(700)
    // Its page may be closed by then.
    await route.continue().catch(() => {})
  })
}

/** What the desktop program shows in windows of its own. */
function openWindows(): void {
  const open = async () => void window.open('about:blank')
  const { vazuvedDesktop } = window as unknown as { vazuvedDesktop: object }
  Object.assign(vazuvedDesktop, { openBrowser: open, openAccountProfile: open })
}

export async function openRoom({ browser, copies, own, refuses, clicks, again }: RoomParts): Promise<Room> {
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
      if (refuses) await refuseWrites(context)
      if (clicks > 1) await context.route(ASKS_AI, (route) => pause(400).then(() => route.continue()))
      if (again > 0) await slowWrites(context)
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
      await page.addInitScript(openWindows)
    }
    room.visit = await visitPage(page, address, task.start)
    room.at = task
  }

  /** Finds a control, or the one of another post in its place. */
  async function find(control: Control): Promise<Control | undefined> {
    const { page } = room.visit!
    if (await ask(page, 'choose', control)) return control
    const plain = withoutContent(control.key, own)
    return (await ask(page, 'controls')).find(({ key }) => withoutContent(key, own) === plain)
  }

  async function waitFor(control: Control): Promise<Control | undefined> {
    for (const until = Date.now() + 2500; Date.now() < until; await pause(80)) {
      // A page may just be opening.
      const found = await find(control).catch(() => undefined)
      if (found) return found
    }
    return undefined
  }

  async function use(control: Control): Promise<boolean> {
    const { page } = room.visit!
    const found = await find(control)
    return found !== undefined && (await ask(page, 'choose', found)) && !(await operate(page, found))
  }

  /** Presses its way to the control. `way` ends with it, and the first of them shows already. */
  async function follow(way: readonly Control[]): Promise<boolean> {
    const { page } = room.visit!
    for (const [index, control] of way.entries()) {
      room.missing = control.key
      const found = await waitFor(control)
      if (!found) return false
      await ask(page, 'untilStill', 80, 500)
      if (index === way.length - 1) return true
      if (!(await use(found))) return false
    }
    return true
  }

  /** Goes back to the page itself: the first tap beside a sheet only closes it. */
  async function leaveLayers(): Promise<void> {
    const { page } = room.visit!
    for (let tries = 0; tries < 4 && (await ask(page, 'where')).layers.length > 0; tries++) {
      await page.keyboard.press('Escape')
      await ask(page, 'untilStill', 100, 600)
    }
  }

  /** Does again what was done on the page before the control showed, as far as that is still offered. */
  async function followTrail({ path, shortcut, trail = [], control }: Task): Promise<boolean> {
    const { page } = room.visit!
    const toPage = shortcut ? path.slice(0, path.length - shortcut.rest) : []
    if (toPage.length > 0) {
      if (!(await follow(toPage)) || !(await use(toPage.at(-1)!))) return false
      await untilShown(page)
    }
    for (const step of trail) {
      await ask(page, 'untilStill', 80, 500)
      if (!step.isOnTop) await leaveLayers()
      if (await use(step)) continue
      // It lay below a dialog that was left then.
      await page.keyboard.press('Escape')
      await ask(page, 'untilStill', 80, 500)
      await use(step)
    }
    if (!control!.isOnTop) await leaveLayers()
    room.trail = trail
    return follow([control!])
  }

  /** Goes on from the last control of the way that shows already, unless another way to it has only so many presses. */
  async function goOn({ path, control }: Task, atMost: number): Promise<boolean> {
    const way = [...path, control!]
    const shown = new Set(
      (await ask(room.visit!.page, 'controls')).map(({ key }) => withoutContent(key, own)),
    )
    const first = way.findLastIndex(({ key }) => shown.has(withoutContent(key, own)))
    if (first <= 0 || way.length - first > atMost) return false
    room.trail = [...room.trail, ...way.slice(first, -1)]
    return follow(way.slice(first))
  }

  /** Goes to the beginning of the way in the page that is open already, which takes a tenth of the time. */
  async function goTo(hash: string, { screen, start }: Task): Promise<boolean> {
    const { visit, at } = room
    if (!visit || !at || at.screen !== screen || at.start.brand !== start.brand) return false
    if (start.newcomer || at.start.newcomer) return false
    const { page } = visit
    await leaveLayers()
    await page.evaluate((wanted) => {
      location.hash = wanted
    }, hash)
    await untilShown(page)
    const there = await ask(page, 'where')
    forget(visit)
    return there.layers.length === 0 && there.hash.startsWith(hash)
  }

  const room: Room = {
    visit: undefined,
    at: undefined,
    changes: 0,
    missing: '',
    trail: [],
    async reach(task) {
      const { at } = room
      room.missing = `#${task.start.route}`
      if (room.changes > MOST_CHANGES[task.tries]!) await freshen()
      const way = task.control ? [...task.path, task.control] : []
      const sincePage = task.path.slice(task.path.length - (task.shortcut?.rest ?? task.path.length))
      if (task.tries === 0 && room.visit && at) {
        const isNear =
          at.screen === task.screen &&
          at.start.brand === task.start.brand &&
          !task.start.newcomer === !at.start.newcomer
        const { hash, rest } = task.shortcut ?? { hash: `#${task.start.route}`, rest: task.path.length }
        let isThere = isNear && task.control !== undefined && (await goOn(task, rest + 1).catch(() => false))
        if (!isThere) {
          isThere = (await goTo(hash, task).catch(() => false)) && (await follow(way.slice(-1 - rest)))
          room.trail = sincePage
        }
        if (isThere) room.at = task
        // It is tried again in a fresh window, unless it turns up before.
        if (isThere || isNear) return isThere
      }
      await openPage(task)
      room.trail = sincePage
      const isThere = await (task.tries > 1 && task.trail ? followTrail(task) : follow(way))
      // Not even a new window shows it: something that was stored since is in the way, also of what comes next.
      if (!isThere && room.changes > 0) room.changes = Number.POSITIVE_INFINITY
      return isThere
    },
    async close() {
      await context?.close()
      await computer?.close()
      await service.stop()
    },
  }
  return room
}
