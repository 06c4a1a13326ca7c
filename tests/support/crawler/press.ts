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
  /** A failure stands on the page. */
  isTold: boolean
  /** Its requests that went on after several seconds, where nothing on the page says so. */
  slow: string[]
}

const NOTICED_WITHIN_MS = 2000
const ASKED_WITHIN_MS = 250
const ANSWERED_WITHIN_MS = 7000
/** What is asked again and again is never quite finished, but none of it takes this long. */
const LATE_MS = 6000
const STILL_MS = 180
/** Each look at a page computes for six milliseconds. */
const LOOK_MS = 100

/** Asked for all the time, whatever is pressed, or ahead of its use. */
export const isBackground = (request: string): boolean =>
  /^GET \/api\/(state|activity|health|mobile-commands\/[\w-]+)$|\/(warm-\w+|heartbeat|claim|refresh|slide-text|concept-labels)$/.test(
    request,
  )

/** Pages also read by themselves, a phone through its computer: only what is asked at once answers a press. */
export const isReading = (request: string): boolean =>
  /^GET |preflight|"method":"(list|inspect|get)/i.test(request)

/** Presses a control of an open page and waits for what comes of it; undefined when it is gone. */
export async function press(visit: Visit, control: Control, clicks = 1): Promise<Pressed | undefined> {
  const { page, asked, signs, pending } = visit
  if (!(await ask(page, 'choose', control))) return undefined
  const before = await ask(page, 'where')
  // What answers the pointer alone is no answer to the press.
  const { x, y, isTouched } = await ask(page, 'aim')
  if (!isTouched) {
    await page.mouse.move(x, y)
    await ask(page, 'untilStill', 80, 500)
  }
  forget(visit)
  // What an earlier press asked for may go on for long.
  const earlier = new Set(pending.keys())
  await ask(page, 'watch')
  const cover = await operate(page, control, clicks)

  const began = Date.now()
  const unanswered = (forMs = 0) =>
    [...pending]
      .filter(([request, since]) => !earlier.has(request) && Date.now() - since >= forMs)
      .map(([request]) => `${request.method()} ${new URL(request.url()).pathname}`)
      .filter((request) => !isBackground(request))
  let isDead = true
  // What is typed or chosen already may rightly change nothing.
  const noticedWithinMs = control.kind === 'press' && !control.isChosen ? NOTICED_WITHIN_MS : 300
  for (;;) {
    const seen = await ask(page, 'signs')
    const tookMs = Date.now() - began
    const isAtOnce = tookMs < ASKED_WITHIN_MS
    const isAsked = asked.some((request) => !isBackground(request) && (isAtOnce || !isReading(request)))
    isDead &&= !seen.isNoticed && signs.length === 0 && !isAsked
    if (isDead && !cover && tookMs < noticedWithinMs) {
      await pause(LOOK_MS)
      continue
    }
    // Told of later, it would pass for the answer to the next press.
    const isOpening = seen.opensWindow && !signs.includes('popup')
    const isComing = unanswered().length > 0 || seen.isLoading || isOpening
    // Something that moves all the time is waited for less long than an answer.
    const isMoving = seen.stillForMs < STILL_MS && tookMs < 1700
    if (!(isComing || isMoving) || tookMs > ANSWERED_WITHIN_MS) break
    await pause(LOOK_MS)
  }
  const slow = (await ask(page, 'isWorking')) ? [] : unanswered(LATE_MS)
  const fresh = await ask(page, 'freshTexts')
  const isTold = await ask(page, 'isTold')
  return { before, after: await ask(page, 'where'), fresh, cover, isDead, isTold, slow }
}
