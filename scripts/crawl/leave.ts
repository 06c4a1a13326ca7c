import type { Control } from '../../tests/support/crawler/page/controls.ts'
import type { Where } from '../../tests/support/crawler/page/program.ts'
import { ask } from '../../tests/support/crawler/page-program.ts'
import { press } from '../../tests/support/crawler/press.ts'
import type { Visit } from '../../tests/support/crawler/visit.ts'

export interface Trap {
  kind: string
  detail: string
}

const CLOSE =
  /^(close|schließen|cancel|abbrechen|not now|nicht jetzt|skip|überspringen|done|fertig|back|zurück|later|später|ok|got it|verstanden|discard|verwerfen)\b/i

/** Leaves the dialog or menu that lies on top, by Escape or else by its own button. */
export async function leaveLayer(visit: Visit): Promise<Trap | undefined> {
  const { page } = visit
  const before = await ask(page, 'where')
  await page.keyboard.press('Escape')
  await ask(page, 'untilStill', 150, 1000)
  const after = await ask(page, 'where')
  const isLess = after.layers.length < before.layers.length
  if (before.layers.length - after.layers.length > 1 || (isLess && after.hash !== before.hash)) {
    const [from, to] = [before, after].map(({ layers, hash }) => `${layers.join()} ${hash}`)
    return { kind: 'escape-goes-too-far', detail: `${from} → ${to}` }
  }
  // It may ask first whether typed text may go.
  if (isLess || after.layers.join() !== before.layers.join()) return undefined
  const close = (await ask(page, 'controls')).find((one: Control) => one.isOnTop && CLOSE.test(one.name))
  if (close) await press(visit, close)
  return { kind: 'escape-does-nothing', detail: before.layers.join() }
}

/** Goes back from where a press led. */
export async function goBack(
  { page }: Visit,
  { before, after }: { before: Where; after: Where },
): Promise<Trap | undefined> {
  await page.evaluate(() => history.back())
  await page.waitForFunction((hash) => location.hash !== hash, after.hash, { timeout: 2000 }).catch(() => {})
  const isInside = await page.evaluate(() => Boolean(window.crawler && location.hash)).catch(() => false)
  if (!isInside) return { kind: 'back-leaves', detail: `${before.hash} → ${after.hash} → out of the program` }
  await ask(page, 'untilStill', 150, 2000)
  let left = await ask(page, 'where')
  // The first step back closes what lies over the page.
  if (left.hash === after.hash && left.layers.length < after.layers.length) {
    await page.evaluate(() => history.back())
    await ask(page, 'untilStill', 150, 2000)
    left = await ask(page, 'where')
  }
  // Tabs within a page are no steps of their own, and needn't be in its address.
  const [from, to] = [before, left].map(({ page, heading }) => `${page.split('?')[0]} ${heading}`)
  if (from === to) return undefined
  const way = [before, after, left].map(({ hash, heading }) => `${hash} «${heading}»`)
  return { kind: 'back-leads-elsewhere', detail: way.join(' → ') }
}
