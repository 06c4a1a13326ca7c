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
  /^(close|schließen|cancel|abbrechen|not now|nicht jetzt|skip|überspringen|done|fertig|back|zurück|later|später|ok|got it|verstanden)\b/i

const isFromLayer = ({ scope }: Control): boolean => !scope.startsWith('shell') && !scope.startsWith('main')

/** Leaves a dialog or menu that a press opened, by Escape and by its own button. */
export async function leaveLayer(
  visit: Visit,
  control: Control,
  { before, after, left: tried }: { before: Where; after: Where; left: Set<string> },
): Promise<Trap | undefined> {
  const { page } = visit
  const opened = after.layers.filter((layer) => !before.layers.includes(layer))
  await page.keyboard.press('Escape')
  await ask(page, 'untilStill', 300, 1200)
  const left = await ask(page, 'where')
  const stuck = left.layers.filter((layer) => opened.includes(layer))
  if (stuck.length > 0) return { kind: 'escape-does-nothing', detail: stuck.join() }
  // A menu may have gone with the press already.
  const kept = before.layers.filter((layer) => after.layers.includes(layer))
  if (left.layers.length < kept.length || left.hash !== before.hash) {
    const [from, to] = [before, left].map(({ layers, hash }) => `${layers.join()} ${hash}`)
    return { kind: 'escape-goes-too-far', detail: `${from} → ${to}` }
  }

  const modal = opened.find((layer) => layer.startsWith('modal'))
  if (!modal || tried.has(modal) || !(await press(visit, control))) return undefined
  tried.add(modal)
  const controls = await ask(page, 'controls')
  const close = controls.find((one) => CLOSE.test(one.name) && isFromLayer(one))
  if (close) await press(visit, close)
  // Beside it, where the page shows through.
  else await page.mouse.click(5, 5)
  await ask(page, 'untilStill', 300, 1200)
  const { layers } = await ask(page, 'where')
  return layers.includes(modal)
    ? { kind: 'close-does-nothing', detail: `${modal} by ${close?.name ?? 'a click beside it'}` }
    : undefined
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
  await ask(page, 'untilStill', 300, 3000)
  let left = await ask(page, 'where')
  // The first step back closes what lies over the page.
  if (left.hash === after.hash && left.layers.length < after.layers.length) {
    await page.evaluate(() => history.back())
    await ask(page, 'untilStill', 300, 3000)
    left = await ask(page, 'where')
  }
  // Tabs within a page are no steps of their own, and needn't be in its address.
  const [from, to] = [before, left].map(({ page, heading }) => `${page.split('?')[0]} ${heading}`)
  if (from === to) return undefined
  const way = [before, after, left].map(({ hash, heading }) => `${hash} «${heading}»`)
  return { kind: 'back-leads-elsewhere', detail: way.join(' → ') }
}
