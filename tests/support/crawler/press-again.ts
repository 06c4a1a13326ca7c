import { setTimeout as pause } from 'node:timers/promises'
import { ask } from './page-program.ts'
import { isBackground } from './press.ts'
import { forget, type Visit } from './visit.ts'

/** After this, another press at the same place is taken for one that was meant. */
const NEXT_PRESS_MS = 1600

/**
 * Presses where the last press was, as people do who saw nothing happen. Returns what that stored, if it met another
 * control.
 */
export async function pressAgain(visit: Visit): Promise<string> {
  const { page, asked } = visit
  const { x, y, control, isTouched } = await ask(page, 'cameUp')
  if (!control) return ''
  forget(visit)
  await (isTouched ? page.touchscreen.tap(x, y) : page.mouse.click(x, y))
  await pause(NEXT_PRESS_MS)
  const stored = asked.filter((request) => !request.startsWith('GET ') && !isBackground(request))
  return stored.length > 0 ? `${control} ${stored.join(' ; ')}` : ''
}
