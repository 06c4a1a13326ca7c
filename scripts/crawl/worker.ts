import { setTimeout as pause } from 'node:timers/promises'
import type { Browser } from 'playwright'
import type { DemoCopies } from '../../tests/support/crawler/demo-copies.ts'
import { operate } from '../../tests/support/crawler/operate.ts'
import type { OwnContent } from '../../tests/support/crawler/own-content.ts'
import type { Control } from '../../tests/support/crawler/page/controls.ts'
import type { Where } from '../../tests/support/crawler/page/program.ts'
import { ask } from '../../tests/support/crawler/page-program.ts'
import { press } from '../../tests/support/crawler/press.ts'
import { pressAgain } from '../../tests/support/crawler/press-again.ts'
import { forget } from '../../tests/support/crawler/visit.ts'
import type { Findings } from './findings.ts'
import { type createJudge, doubtIn, isSaid } from './judge.ts'
import { closeLayer, goBack, leaveLayer } from './leave.ts'
import { openRoom, type Room } from './room.ts'
import { nameTask, type Screen, type Task, type Tasks } from './tasks.ts'

export interface Crawl {
  browser: Browser
  copies: DemoCopies
  own: OwnContent
  tasks: ReadonlyMap<Screen, Tasks>
  findings: Findings
  /** Two for somebody who clicks twice wherever they press. */
  clicks: number
  /** After how many milliseconds somebody presses again who saw nothing happen; 0 for nobody. */
  again: number
  /** Whether the service refuses to store anything. */
  refuses: boolean
  judge: ReturnType<typeof createJudge>
  /** When to end, in milliseconds since 1970. */
  until: number
  /** Workers that may still find new controls. */
  busy: number
}

/** What is stored without changing what the next press finds. */
const LIGHT =
  /^(GET .*|(PUT|PATCH|POST) \/api\/(drafts(\/[^/]+)?|video-projects.*|setup.*|ui.*|research\/window.*|client-errors|.*warm.*|on-device.*|discover\/concept-labels|results\/refresh|account-preflight.*))$/
const ONE_PRESS_MS = 40_000
const LONGEST_TRAIL = 16

function within<Value>(ms: number, work: Promise<Value>): Promise<Value> {
  const late = Promise.withResolvers<never>()
  const timer = setTimeout(() => late.reject(new Error(`Nothing within ${ms} ms`)), ms)
  work.catch(() => {})
  return Promise.race([work, late.promise]).finally(() => clearTimeout(timer))
}

/** The sections of one page may take each other's place. */
function isNewStep(before: Where, after: Where): boolean {
  const [from, to] = [before, after].map(({ page }) => page.split('?')[0])
  return from === to ? after.page !== before.page && after.step > before.step : after.step >= before.step
}

/** Presses what shows, then what can be reached from there, and goes elsewhere when nothing new is left. */
export async function work(crawl: Crawl, screens: readonly Screen[]): Promise<void> {
  const { findings, judge } = crawl
  const room: Room = await openRoom(crawl)
  /** Layers that stay, whatever one does. */
  const stuck = new Set<string>()
  let underway: Task | undefined
  /** It opened what lies over the page. */
  let opener: Task | undefined

  /** Looks at a page for the first time. */
  async function look(task: Task, tasks: Tasks): Promise<void> {
    const visit = room.visit!
    const { page, refused } = visit
    const texts = await ask(page, 'texts')
    if (!isSaid(refused, texts)) await findings.add('refused-on-load', task, refused.join(' ; '), page)
    const place = { page: (await ask(page, 'where')).page, brand: task.start.brand }
    await judge.screen(task, visit, texts, tasks.notice(task, place, await ask(page, 'controls')))
    await judge.reach(task, visit)
    await judge.translated(task, visit, true)
  }

  /** Takes in what shows after a press. */
  async function noticeAfter(task: Task, tasks: Tasks, before: Where, after: Where): Promise<Control[]> {
    const opened = after.page !== before.page && after.layers.length === 0 ? after.hash : undefined
    const controls = before.setting === after.setting ? await ask(room.visit!.page, 'controls') : []
    room.trail = opened === undefined ? [...room.trail, task.control!].slice(-LONGEST_TRAIL) : []
    const place = { page: after.page, brand: task.start.brand }
    return tasks.notice(task, place, controls, { hash: opened, trail: room.trail })
  }

  /** What the second press leads to is not followed. */
  async function pressTwice(task: Task, tasks: Tasks): Promise<void> {
    const visit = room.visit!
    const { page } = visit
    const control = task.control!
    if (!(await ask(page, 'choose', control))) {
      if (!tasks.again(task)) tasks.lose(task, control.key)
      return
    }
    const before = await ask(page, 'where')
    forget(visit)
    await operate(page, control)
    await pause(crawl.again)
    const after = await ask(page, 'where')
    await noticeAfter(task, tasks, before, after)
    if (visit.asked.some((request) => !LIGHT.test(request))) room.changes++
    const stored = control.kind === 'press' ? await pressAgain(visit) : ''
    if (stored) {
      room.changes++
      await findings.add('second-press', task, stored, page)
    }
    if (before.setting !== after.setting) room.visit = undefined
    tasks.done(task)
  }

  async function pressOne(task: Task, tasks: Tasks): Promise<void> {
    const visit = room.visit!
    const control = task.control!
    // Right after the way to it, it would pass for a double click, and what a new window still shows for its answer.
    if (task.isDoubtful && (await ask(visit.page, 'choose', control))) {
      await ask(visit.page, 'aim')
      await ask(visit.page, 'untilStill', 1000, 4000)
    }
    const pressed = await press(visit, control, crawl.clicks)
    if (!pressed) {
      if (!tasks.again(task)) tasks.lose(task, control.key)
      return
    }
    // An earlier press may be to blame.
    const isSure = task.isDoubtful
    const doubt = doubtIn(control, pressed, visit, await ask(visit.page, 'texts'))
    if (doubt && !isSure) {
      tasks.again(task, true)
      return
    }
    if (doubt) await findings.add(doubt.kind, task, doubt.detail, visit.page)
    const { before, after } = pressed
    await judge.press(task, visit, pressed)
    const isSameSetting = before.setting === after.setting
    const { trail } = room
    const fresh = await noticeAfter(task, tasks, before, after)
    // After a change of language, the other one may still be on its way.
    const isNews = await judge.screen(task, visit, isSameSetting ? pressed.fresh : [], fresh)
    // Menus and hints may lie over what is below them.
    const isScreen =
      after.layers.every((layer) => layer.startsWith('modal')) &&
      (after.layers.length > before.layers.length || after.page !== before.page)
    if (fresh.length > 0 && isScreen) await judge.reach(task, visit)
    if (visit.asked.some((request) => !LIGHT.test(request))) room.changes++
    if (isNews || fresh.length > 0) await judge.translated(task, visit, fresh.length > 0 && isScreen)
    if (!isSameSetting) room.visit = undefined
    else if (isNewStep(before, after)) {
      const trap = await goBack(visit, pressed)
      if (trap) {
        room.visit = undefined
        if (isSure) await findings.add(trap.kind, task, trap.detail, visit.page)
        else {
          tasks.again(task, true)
          return
        }
      } else room.trail = trail
    }
    if (after.layers.length > before.layers.length) {
      opener = task
      if (task.leaves) {
        const trap = await leaveLayer(visit)
        if (trap) await findings.add(trap.kind, task, trap.detail, visit.page)
      }
    }
    tasks.done(task)
  }

  /** The next control that shows already, behind the dialogs that have nothing new any more. */
  async function findHere(tasks: Tasks): Promise<Task | undefined> {
    const { visit, at } = room
    if (!visit || !at) return undefined
    for (let tries = 0; tries < 6; tries++) {
      const { page, layers } = await ask(visit.page, 'where')
      const all = await ask(visit.page, 'controls')
      const top = layers.at(-1)
      const isOver = top !== undefined && !stuck.has(top)
      const controls = isOver ? all.filter(({ isOnTop }) => isOnTop) : all
      const task = tasks.takeHere({ page, brand: at.start.brand }, controls)
      if (task || !isOver) return task
      // Escape would only take the question back.
      if (top.startsWith('question') && (await closeLayer(visit))) continue
      const trap = await leaveLayer(visit)
      if (trap) {
        // What an earlier press had begun may have led elsewhere just then.
        if (opener && !opener.leaves) tasks.again({ ...opener, leaves: true }, true)
        if (!(await closeLayer(visit))) stuck.add(top)
      }
    }
    return undefined
  }

  async function takeTurn(screen: Screen, tasks: Tasks): Promise<boolean> {
    const began = Date.now()
    let task = room.at?.screen === screen ? await findHere(tasks).catch(() => undefined) : undefined
    let way = 'here'
    if (!task) {
      task = tasks.take(room.at?.start.route)
      if (!task) return false
      way = 'reached'
      underway = task
      if (!(await room.reach(task).catch(() => false))) {
        const { missing, visit } = room
        room.visit = undefined
        if (process.env.LOUD) console.log('LOST', Date.now() - began, task.tries, nameTask(task))
        if (!tasks.again(task)) {
          tasks.lose(task, missing)
          findings.forget(task)
          // The page as it stands proves that there is nothing to press.
          await findings.picture(task, visit?.page)
        }
        return true
      }
    }
    underway = task
    findings.forget(task)
    const mid = Date.now()
    const pressIt = crawl.again > 0 ? pressTwice : pressOne
    await (task.control ? pressIt(task, tasks) : look(task, tasks))
    if (process.env.LOUD) console.log('TURN', way, mid - began, Date.now() - mid, task.tries, nameTask(task))
    return true
  }

  while (Date.now() < crawl.until) {
    const screen = screens.find((one) => crawl.tasks.get(one)!.waiting() > 0)
    if (!screen) {
      if (crawl.busy === 0) break
      await new Promise((done) => setTimeout(done, 200))
      continue
    }
    crawl.busy++
    const tasks = crawl.tasks.get(screen)!
    underway = undefined
    await within(ONE_PRESS_MS, takeTurn(screen, tasks)).catch((error) => {
      if (process.env.LOUD) console.log(error)
      room.visit = undefined
      if (underway && !tasks.again(underway)) tasks.lose(underway, 'any answer in time')
    })
    crawl.busy--
  }
  await room.close()
}
