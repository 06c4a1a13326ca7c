import { setTimeout as pause } from 'node:timers/promises'
import { operate } from './operate.ts'
import type { Control } from './page/controls.ts'
import type { Where } from './page/program.ts'
import { ask } from './page-program.ts'
import { forget, type Visit } from './visit.ts'

export interface Pressed {
  before: Where
  after: Where
  /** Texts that weren't there before. */
  fresh: string[]
  /** What lay over the control, so that it couldn't be pressed. */
  cover: string
  /** Nothing at all happened that a person could notice. */
  isDead: boolean
  /** Requests that went on after several seconds. */
  slow: string[]
}

const NOTICED_WITHIN_MS = 2000
const ANSWERED_WITHIN_MS = 7000

/** Asked for all the time, whatever is pressed, or ahead of its use. */
const isBackground = (request: string): boolean =>
  /^GET \/api\/(state|activity|health)$|\/(warm-\w+|heartbeat|claim|refresh|slide-text)$/.test(request)

/** Presses a control of an open page and waits for what comes of it; undefined when it is gone. */
export async function press(visit: Visit, control: Control): Promise<Pressed | undefined> {
  const { page, asked, signs, pending } = visit
  if (!(await ask(page, 'choose', control))) return undefined
  const before = await ask(page, 'where')
  const old = new Set(await ask(page, 'texts'))
  // What answers the pointer alone is no answer to the press.
  const { x, y, isTouched } = await ask(page, 'aim')
  if (!isTouched) await page.mouse.move(x, y)
  await ask(page, 'untilStill', 120, 700)
  forget(visit)
  await ask(page, 'watch')
  const cover = await operate(page, control)

  const began = Date.now()
  const isNoticed = async () =>
    signs.length > 0 ||
    asked.some((request) => !isBackground(request)) ||
    (await page.evaluate(() => window.crawler?.changes().length !== 0 || window.crawler.isOpen()))
  let isDead = !(await isNoticed())
  while (isDead && !cover && Date.now() - began < NOTICED_WITHIN_MS) {
    await pause(60)
    isDead = !(await isNoticed())
  }
  if (!cover) await ask(page, 'untilStill', 200, 1500)
  const unanswered = () =>
    [...pending]
      .map((request) => `${request.method()} ${new URL(request.url()).pathname}`)
      .filter((request) => !isBackground(request))
  const isComing = async () => unanswered().length > 0 || (await ask(page, 'isLoading'))
  while (Date.now() - began < ANSWERED_WITHIN_MS && (await isComing())) await pause(60)
  const slow = unanswered()
  await ask(page, 'untilStill', 150, 800)
  const fresh = (await ask(page, 'texts')).filter((text) => !old.has(text))
  return { before, after: await ask(page, 'where'), fresh, cover, isDead, slow }
}
