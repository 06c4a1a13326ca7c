import type { Browser, BrowserContext } from 'playwright'
import type { DemoCopies } from '../../tests/support/crawler/demo-copies.ts'
import type { Control } from '../../tests/support/crawler/page/controls.ts'
import type { Where } from '../../tests/support/crawler/page/program.ts'
import { ask } from '../../tests/support/crawler/page-program.ts'
import { press } from '../../tests/support/crawler/press.ts'
import { forget, untilShown, type Visit, visitPage } from '../../tests/support/crawler/visit.ts'
import { addDesktop } from '../../tests/support/desktop-in-page.ts'
import { openComputer, PHONE_SCREEN, type PhoneDoor, pairPhone } from '../../tests/support/phone-door.ts'
import type { RunningService } from '../../tests/support/start-service.ts'
import type { Findings } from './findings.ts'
import type { createJudge } from './judge.ts'
import { goBack, leaveLayer } from './leave.ts'
import type { Screen, State, StateQueue } from './states.ts'

export interface Crawl {
  browser: Browser
  copies: DemoCopies
  queue: StateQueue
  findings: Findings
  judge: ReturnType<typeof createJudge>
  /** When to end, in milliseconds since 1970. */
  until: number
  presses: number
  /** Workers that may still find new states. */
  busy: number
}

/** What is stored without changing what the next press finds. */
const LIGHT =
  /^(GET .*|(PUT|PATCH|POST) \/api\/(drafts(\/[^/]+)?|video-projects.*|setup.*|ui.*|research\/window.*|client-errors|.*warm.*|on-device.*|discover\/concept-labels|results\/refresh|account-preflight.*))$/
const ONE_STATE_MS = 40_000
const MOST_CHANGES = 15

const WINDOWS = { wide: { width: 1440, height: 900 }, middle: { width: 900, height: 600 } }

export async function openScreen(browser: Browser, screen: Screen): Promise<BrowserContext> {
  return browser.newContext({
    ...(/wide|middle/.test(screen)
      ? { viewport: WINDOWS[screen.includes('wide') ? 'wide' : 'middle'] }
      : PHONE_SCREEN),
    permissions: ['clipboard-read', 'clipboard-write'],
    reducedMotion: 'reduce',
  })
}

function within<Value>(ms: number, work: Promise<Value>): Promise<Value> {
  const late = Promise.withResolvers<never>()
  const timer = setTimeout(() => late.reject(new Error(`Nothing within ${ms} ms`)), ms)
  work.catch(() => {})
  return Promise.race([work, late.promise]).finally(() => clearTimeout(timer))
}

/** Takes one state after the other and presses what is new there. */
export async function work(crawl: Crawl): Promise<void> {
  const { browser, copies, queue, findings, judge } = crawl
  let service: RunningService = await copies.start()
  const { port } = new URL(service.url)
  let context: BrowserContext | undefined
  let screen: Screen | undefined
  let last: (State & { visit: Visit }) | undefined
  /** How many presses stored something since the copy was fresh. */
  let changes = 0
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

  /** On a copy that was changed a little most states can still be reached, and starting a fresh one takes long. */
  async function open(state: State): Promise<Visit | undefined> {
    const there = changes > MOST_CHANGES ? undefined : await goFromHere(state)
    if (there) return there
    const visit = changes > MOST_CHANGES ? undefined : await openOnThisCopy(state)
    if (visit || changes === 0) return visit
    await service.stop()
    service = await copies.start(port)
    changes = 0
    door = undefined
    return openOnThisCopy(state)
  }

  /** Goes there in the page that is open already, which takes a tenth of the time. */
  async function goFromHere(state: State): Promise<Visit | undefined> {
    const from = last
    last = undefined
    const { route, brand, newcomer } = state.start
    const isSameApp = from?.screen === state.screen && from.start.brand === brand
    if (!from || !isSameApp || newcomer || from.start.newcomer) return undefined
    const { visit } = from
    const { page } = visit
    const isThere = await within(
      8000,
      (async () => {
        for (let tries = 0; tries < 4 && (await ask(page, 'where')).layers.length > 0; tries++) {
          await page.keyboard.press('Escape')
          await ask(page, 'untilStill', 150, 600)
        }
        await page.evaluate((hash) => {
          location.hash = hash
        }, route)
        await untilShown(page)
        const { hash, layers } = await ask(page, 'where')
        return layers.length === 0 && hash.replace(/^#/, '').startsWith(route)
      })(),
    ).catch(() => false)
    if (!isThere) return undefined
    forget(visit)
    for (const control of state.path) if (!(await press(visit, control))) return undefined
    last = { ...state, visit }
    return visit
  }

  async function openOnThisCopy(state: State): Promise<Visit | undefined> {
    for (const page of context?.pages() ?? []) await page.close()
    if (screen !== state.screen) {
      await context?.close()
      // One for many pages: it keeps the compiled code of the interface.
      context = await openScreen(browser, state.screen)
      screen = state.screen
    }
    let address = service.url
    if (state.screen.endsWith('phone')) {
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
    if (state.screen.endsWith('desktop')) {
      await addDesktop(page, service, { tiktok: 'published', instagram: 'published' })
    }
    const visit = await visitPage(page, address, state.start)
    for (const control of state.path) if (!(await press(visit, control))) return undefined
    last = { ...state, visit }
    return visit
  }

  /** Dialogs whose own way out has been tried. */
  const left = new Set<string>()

  /** Presses one control, and returns whether the same place still shows; undefined when an earlier press hides the control. */
  async function pressOne(
    state: State,
    visit: Visit,
    control: Control,
    isUsed: boolean,
  ): Promise<boolean | undefined> {
    const pressed = await press(visit, control)
    if (!pressed || (pressed.cover && isUsed)) return undefined
    crawl.presses++
    const next: State = { ...state, path: [...state.path, control], controls: undefined }
    const { before, after, fresh } = pressed
    await judge.press(next, visit, pressed)
    await judge.screen(next, visit, fresh)
    const isNew = queue.add(next, after.page, await ask(visit.page, 'controls'))
    // Menus and hints may lie over what is below them.
    const isScreen =
      after.layers.every((layer) => layer.startsWith('modal')) &&
      (after.layers.length > 0 || after.page !== before.page)
    if (isNew && isScreen && state.screen.includes('wide')) await judge.sizes(next, visit)
    let isSoiled = visit.asked.some((request) => !LIGHT.test(request))
    const opens = after.layers.some((layer) => !before.layers.includes(layer)) && after.hash === before.hash
    const leads = after.page !== before.page && after.step >= before.step
    const trap = opens
      ? await leaveLayer(visit, control, { ...pressed, left })
      : leads
        ? await goBack(visit, pressed)
        : undefined
    if (trap) await findings.add(trap.kind, next, trap.detail, visit.page)
    isSoiled ||= visit.asked.some((request) => !LIGHT.test(request))
    if (isSoiled) changes++
    return !trap && placeOf(await ask(visit.page, 'where')) === placeOf(before)
  }

  async function pressAll(state: State): Promise<void> {
    let visit = await open(state)
    if (!visit) return
    if (!state.controls) {
      await judge.screen(state, visit, await ask(visit.page, 'texts'))
      if (visit.refused.length > 0)
        await findings.add('refused-on-load', state, visit.refused.join(' ; '), visit.page)
      queue.add(state, (await ask(visit.page, 'where')).page, await ask(visit.page, 'controls'))
      if (state.screen.includes('wide')) await judge.sizes(state, visit)
      return
    }
    const [now, later] = [state.controls.slice(0, 10), state.controls.slice(10)]
    if (later.length > 0) queue.addAgain({ ...state, controls: later })
    for (const control of now) {
      if (Date.now() > crawl.until) return
      visit ??= await open(state)
      if (!visit) return
      const pressHere = (isUsed: boolean) =>
        within(ONE_STATE_MS, pressOne(state, visit!, control, isUsed)).catch(() => false)
      let isHere = await pressHere(true)
      if (isHere === undefined) {
        last = undefined
        visit = await open(state)
        if (!visit) return
        isHere = await pressHere(false)
      }
      if (!isHere) visit = undefined
    }
  }

  while (Date.now() < crawl.until) {
    const state = queue.next()
    if (!state) {
      if (crawl.busy === 0) break
      await new Promise((done) => setTimeout(done, 200))
      continue
    }
    crawl.busy++
    // A state that can't be reached any more is left out: its controls were seen elsewhere.
    await pressAll(state).catch((error) => process.env.LOUD && console.log(error))
    crawl.busy--
  }
  await context?.close()
  await computer?.close()
  await service.stop()
}

/** What stays the same while a person goes on in the same page, dialog or menu. */
const placeOf = ({ page, heading, layers }: Where): string => JSON.stringify([page, heading, layers])
