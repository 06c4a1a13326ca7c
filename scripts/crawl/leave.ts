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

/** Leaves the dialog or menu that lies on top as Escape does. */
export async function leaveLayer({ page }: Visit): Promise<Trap | undefined> {
  const before = await ask(page, 'where')
  let after = before
  // A dialog that is saving stays until it has saved.
  for (let tries = 0; tries < 3 && after.layers.join() === before.layers.join(); tries++) {
    await page.keyboard.press('Escape')
    await ask(page, 'untilStill', tries === 0 ? 150 : 700, 1500)
    after = await ask(page, 'where')
  }
  const gone = before.layers.length - after.layers.length
  if (gone > 1 || (gone > 0 && after.hash !== before.hash)) {
    const [from, to] = [before, after].map(({ layers, hash }) => `${layers.join()} ${hash}`)
    return { kind: 'escape-goes-too-far', detail: `${from} → ${to}` }
  }
  // Instead of leaving, it may ask whether typed text may go.
  const isStuck = after.layers.join() === before.layers.join()
  return isStuck ? { kind: 'escape-does-nothing', detail: before.layers.join() } : undefined
}

/** Leaves it by its own button, and returns whether it has one that works. */
export async function closeLayer(visit: Visit): Promise<boolean> {
  const { layers } = await ask(visit.page, 'where')
  const close = (await ask(visit.page, 'controls')).find(({ isOnTop, name }) => isOnTop && CLOSE.test(name))
  if (!close) return false
  const pressed = await press(visit, close)
  return pressed?.after.layers.join() !== layers.join()
}

/** Goes back from where a press led. */
export async function goBack(
  { page }: Visit,
  { before, after }: { before: Where; after: Where },
): Promise<Trap | undefined> {
  const stepBack = async () => {
    await page.evaluate(() => history.back())
    await page
      .waitForFunction((hash) => location.hash !== hash, after.hash, { timeout: 6000 })
      .catch(() => {})
  }
  const hasSheet = () => page.locator('.editor[data-sheet]').isVisible()
  const hadSheet = await hasSheet()
  // A dialog may have opened since.
  const { layers } = await ask(page, 'where')
  await stepBack()
  // On a phone, the editor's sheet is no dialog, and goes first.
  if (hadSheet && page.url().endsWith(after.hash) && !(await hasSheet())) await stepBack()
  const isInside = await page.evaluate(() => Boolean(window.crawler && location.hash)).catch(() => false)
  if (!isInside) return { kind: 'back-leaves', detail: `${before.hash} → ${after.hash} → out of the program` }
  await ask(page, 'untilStill', 150, 2000)
  let left = await ask(page, 'where')
  // The first steps back close what lies over the page, one after the other.
  for (let open = layers.length; left.hash === after.hash && left.layers.length < open; ) {
    open = left.layers.length
    await stepBack()
    await ask(page, 'untilStill', 150, 2000)
    left = await ask(page, 'where')
  }
  // Tabs within a page are no steps of their own, and needn't be in its address.
  const [from, to] = [before, left].map(({ page, heading }) => `${page.split('?')[0]} ${heading}`)
  if (from === to) return undefined
  const way = [before, after, left].map(({ hash, heading }) => `${hash} «${heading}»`)
  return { kind: 'back-leads-elsewhere', detail: way.join(' → ') }
}
