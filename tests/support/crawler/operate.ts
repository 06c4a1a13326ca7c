import { setTimeout as pause } from 'node:timers/promises'
import type { Page } from 'playwright'
import type { Control } from './page/controls.ts'
import { ask } from './page-program.ts'

const TYPED: Record<string, string> = {
  number: '3',
  date: '2026-12-28',
  time: '10:30',
  email: 'me@example.com',
  url: 'https://example.com',
  'datetime-local': '2026-12-28T10:30',
  color: '#336699',
}

/** Typed wherever words are wanted. */
export const TYPED_WORDS = 'Five calm evening habits'

/** Uses the chosen control as a person would, and returns what lies in the way. */
export async function operate(page: Page, { kind, role }: Control, clicks = 1): Promise<string> {
  const target = page.locator('[data-chosen-control]').first()
  const timeout = 3000
  switch (kind) {
    case 'choose': {
      const other = await target.evaluate((element) => {
        const options = [...(element as HTMLSelectElement).options]
        return options.find(({ disabled, selected }) => !disabled && !selected)?.value
      })
      if (other !== undefined) await target.selectOption(other, { timeout })
      return ''
    }
    case 'slide':
      await target.focus({ timeout })
      await page.keyboard.press('ArrowRight')
      return ''
    case 'type':
      // The system's own colour chooser would lie over everything.
      if (role !== 'input-color') await target.click({ timeout })
      await target.fill(TYPED[role.replace('input-', '')] ?? TYPED_WORDS, { timeout })
      await page.keyboard.press('Enter')
      return ''
    case 'press': {
      let aim = await ask(page, 'aim')
      // Something may still move, or lie under a bar from which a person would scroll it away.
      for (let tries = 0; aim.cover && tries < 4; tries++) {
        await pause(300)
        // On its way there, the hand crosses the heading, below which folded findings unfold.
        if (tries > 0) await page.mouse.move(aim.section.x, aim.section.y)
        aim = await ask(page, 'aim', true)
      }
      if (aim.cover) return aim.cover
      if (aim.isTouched) await page.touchscreen.tap(aim.x, aim.y)
      else await page.mouse.click(aim.x, aim.y, { clickCount: clicks, delay: 30 })
      return ''
    }
  }
}
