import type { OwnContent } from '../../tests/support/crawler/own-content.ts'
import { ask } from '../../tests/support/crawler/page-program.ts'
import type { Pressed } from '../../tests/support/crawler/press.ts'
import { textFaults } from '../../tests/support/crawler/text-faults.ts'
import type { Visit } from '../../tests/support/crawler/visit.ts'
import { isBarred } from '../../tests/support/phone-door.ts'
import type { Findings } from './findings.ts'
import type { State } from './states.ts'

/** Words that promise success. */
const CLAIMS =
  /gespeichert|saved|erledigt|done|kopiert|copied|erstellt|created|gesendet|sent|verbunden|connected|entfernt|removed/i

const SMALLER = [
  [900, 600],
  [390, 844],
] as const

interface Judge {
  /** What is wrong with the screen as it stands. */
  screen(state: State, visit: Visit, texts: readonly string[]): Promise<void>
  /** Whether everything can be reached in smaller windows, too. */
  sizes(state: State, visit: Visit): Promise<void>
  /** What is wrong with what a press did. */
  press(state: State, visit: Visit, pressed: Pressed): Promise<void>
}

export function createJudge(findings: Findings, own: OwnContent): Judge {
  return {
    async screen(state, { page, errors }, texts) {
      const note = (kind: string, detail: string) => findings.add(kind, state, detail, page)
      // A press may have switched the language.
      const locale = (await page.evaluate(() => document.documentElement.lang)) === 'de' ? 'de' : 'en'
      const other = locale === 'en' ? 'de' : 'en'
      for (const { kind, text } of textFaults(texts, locale, own)) await note(kind, text)
      if (texts.length > 0 && (await ask(page, 'speak', other))) {
        const faults = textFaults(await ask(page, 'texts'), other, own)
        for (const { kind, text } of faults) await note(kind, `${other}: ${text}`)
        await ask(page, 'speak', locale)
      }
      for (const { name, key, shape } of await ask(page, 'controls')) {
        if (!name) await note('nameless', `${key} ${shape}`)
      }
      const { tooWidePx } = await ask(page, 'where')
      if (tooWidePx > 1) await note('wider-than-the-screen', `${tooWidePx} px`)
      if (errors.length > 0) await note('error', errors.join(' ; '))
    },
    async sizes(state, { page }) {
      const whole = page.viewportSize()!
      for (const [width, height] of SMALLER) {
        await page.setViewportSize({ width, height })
        await ask(page, 'untilStill', 100, 800)
        const { tooWidePx } = await ask(page, 'where')
        const note = (kind: string, detail: string) =>
          findings.add(kind, state, `${width} x ${height}: ${detail}`, page)
        if (tooWidePx > 1) await note('wider-than-the-screen', `${tooWidePx} px`)
        const hidden = await ask(page, 'unreachable')
        if (hidden.length > 0) await note('out-of-reach', hidden.join(' ; ').slice(0, 400))
      }
      await page.setViewportSize(whole)
      await ask(page, 'untilStill', 100, 800)
    },
    async press(state, visit, { cover, isDead, slow, fresh }) {
      const { page, refused, signs } = visit
      const note = (kind: string, detail: string) => findings.add(kind, state, detail, page)
      const control = state.path.at(-1)
      if (cover) return note('covered', cover)
      if (isDead && control?.kind === 'press' && !control.isChosen) await note('dead', 'nothing changed')
      if (slow.length > 0) await note('slow', slow.join())
      const question = signs.find((sign) => /^(alert|confirm|prompt)/.test(sign))
      if (question) await note('question-of-the-browser', question)
      if (refused.length === 0) return
      // What a phone may not do isn't offered there, or says so before anybody tries.
      const barred = refused.filter(isBarred)
      if (barred.length > 0) return note('refused-at-the-door', barred.join(' ; '))
      const told = `${refused.join(' ; ')} — new on the page: ${fresh.slice(0, 8).join(' | ').slice(0, 300)}`
      if (fresh.length === 0) await note('refused-without-a-word', told)
      else if (fresh.some((text) => CLAIMS.test(text))) await note('refused-but-claims-success', told)
    },
  }
}
