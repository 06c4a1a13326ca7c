import type { Page } from 'playwright'
import '../../src/locales/english-texts.ts'
import { STOPS_ONCE_STORED } from '../../src/clients/local-jobs.ts'
import { translate } from '../../src/locales/translate.ts'
import type { OwnContent } from '../../tests/support/crawler/own-content.ts'
import type { Control } from '../../tests/support/crawler/page/controls.ts'
import { ask } from '../../tests/support/crawler/page-program.ts'
import { isBackground, isReading, type Pressed } from '../../tests/support/crawler/press.ts'
import { isSaidIn, textFaults } from '../../tests/support/crawler/text-faults.ts'
import { forget, type Visit } from '../../tests/support/crawler/visit.ts'
import { isBarred } from '../../tests/support/phone-door.ts'
import type { Findings } from './findings.ts'
import { type Task, withoutContent } from './tasks.ts'

/** Words that promise success. */
const CLAIMS =
  /gespeichert|saved|erledigt|done|kopiert|copied|erstellt|created|gesendet|sent|verbunden|connected|entfernt|removed/i

/** What makes something new or costs money. The rest may be saved as often as it changes. */
const ONCE =
  /^(POST|DELETE) (?!.*(\/drafts$|\/project\/|client-errors|warm|heartbeat|workspaces$|export\/[\w-]+\/file|results\/sync|settings$|storyboards\/[\w-]+$|rhythm$|slide-text|refresh|labels|[pP]reflight|publish-copy|mobile-access|"method":"(list|inspect|get)))/

/** Words that admit a failure. */
const ADMITS = /nicht|kein|fehl|\bnot\b|\bno\b|\bnothing\b|fail|n['’]t\b|unable/i

/** A stop that can't be stored is asked for again and again. */
const STOPS_LATER = new Set((['de', 'en'] as const).map((locale) => translate(locale, STOPS_ONCE_STORED)))

interface Judge {
  /** What is wrong with the screen as it stands; `fresh` is what nobody has seen yet. Returns whether it says anything new. */
  screen(task: Task, visit: Visit, texts: readonly string[], fresh: readonly Control[]): Promise<boolean>
  /** Reads it in the other language, where the same controls do the same. */
  translated(task: Task, visit: Visit, isNewScreen: boolean): Promise<void>
  /** Whether everything on a new screen can be reached. */
  reach(task: Task, visit: Visit): Promise<void>
  /** What is surely wrong with what a press did. */
  press(task: Task, visit: Visit, pressed: Pressed): Promise<void>
}

/** The words of each refusal stand on the page, maybe since an earlier press. */
export const isSaid = (refused: readonly string[], texts: readonly string[]): boolean =>
  refused.every((reply) => texts.some((text) => text.length > 9 && reply.includes(text)))

/** Without what was asked for there. */
const addressOf = (request: string): string => `${request.split(' ', 2).join(' ')} `

interface Doubt {
  kind: string
  detail: string
}

/** What an earlier press may have caused as well, so that it counts only in a fresh window. */
export function doubtIn(
  { kind, isChosen }: Control,
  { cover, isDead, isTold, fresh, slow }: Pressed,
  { refused }: Visit,
  texts: readonly string[],
): Doubt | undefined {
  // A notice can be closed.
  if (cover) return /^\w+\.toast/.test(cover) ? undefined : { kind: 'covered', detail: cover }
  // What fails again for the same reason says so already.
  if (isDead && kind === 'press' && !isChosen && !isTold) return { kind: 'dead', detail: 'nothing changed' }
  if (slow.length > 0) return { kind: 'slow', detail: slow.join() }
  if (refused.length === 0 || fresh.length > 0 || isTold || refused.some(isBarred)) return undefined
  if (isSaid(refused, texts)) return undefined
  return { kind: 'refused-without-a-word', detail: refused.join(' ; ') }
}

export function createJudge(findings: Findings, own: OwnContent): Judge {
  const read = new Set<string>()
  /** Notes the faults of texts that nobody has read yet, and returns whether there were any such texts. */
  async function readTexts(task: Task, page: Page, texts: readonly string[], locale: 'de' | 'en') {
    const nameIn = (text: string) => `${task.screen} ${locale} ${withoutContent(text, own)}`
    const unread = texts.filter((text) => !read.has(nameIn(text)))
    for (const text of unread) read.add(nameIn(text))
    for (const { kind, text } of textFaults(unread, locale, own)) await findings.add(kind, task, text, page)
    return unread.length > 0
  }
  return {
    async screen(task, { page, errors }, texts, fresh) {
      const note = (kind: string, detail: string) => findings.add(kind, task, detail, page)
      const { setting, tooWidePx } = await ask(page, 'where')
      // A press may have switched the language.
      const locale = setting.startsWith('de') ? 'de' : 'en'
      const isNew = await readTexts(task, page, texts, locale)
      for (const { name, key, shape } of fresh) if (!name) await note('nameless', `${key} ${shape}`)
      if (tooWidePx > 1) await note('wider-than-the-screen', `${tooWidePx} px`)
      if (errors.length > 0) await note('error', errors.join(' ; '))
      return isNew
    },
    async translated(task, visit, isNewScreen) {
      const { page, errors } = visit
      const { setting } = await ask(page, 'where')
      const [spoken, other] = setting.startsWith('de') ? (['de', 'en'] as const) : (['en', 'de'] as const)
      const said = await ask(page, 'texts')
      forget(visit)
      await ask(page, 'speak', other)
      await ask(page, 'untilStill', 60, 300)
      // What was said when it happened, such as in a notice, stays as it was said.
      const isKept = (text: string) => said.includes(text) && isSaidIn(spoken, text)
      const texts = (await ask(page, 'texts')).filter((text) => !isKept(text))
      await readTexts(task, page, texts, other)
      const after = await ask(page, 'where')
      const note = (kind: string, detail: string) => findings.add(kind, task, `${other}: ${detail}`, page)
      if (!after.setting.startsWith(other)) await note('language-stays', after.setting)
      if (after.tooWidePx > 1) await note('wider-than-the-screen', `${after.tooWidePx} px`)
      if (isNewScreen) {
        const hidden = await ask(page, 'unreachable')
        if (hidden.length > 0) await note('out-of-reach', hidden.join(' ; ').slice(0, 400))
      }
      if (errors.length > 0) await note('error', errors.join(' ; '))
      await ask(page, 'speak', spoken)
    },
    async reach(task, { page }) {
      const hidden = await ask(page, 'unreachable')
      if (hidden.length > 0) await findings.add('out-of-reach', task, hidden.join(' ; ').slice(0, 400), page)
    },
    async press(task, { page, asked, refused: all, signs }, { fresh, isTold, after }) {
      // The post's texts are written ahead of its dialog, which tells when there are none.
      const refused = all.filter((reply) => after.layers.length > 0 || !reply.includes('/publish-copy '))
      const note = (kind: string, detail: string) => findings.add(kind, task, detail, page)
      const question = signs.find((sign) => /^(alert|confirm|prompt)/.test(sign))
      if (question) await note('question-of-the-browser', question)
      const meant = asked.filter((request) => ONCE.test(request) && !isBackground(request))
      const twice = meant.find((request, index) => meant.indexOf(request) < index)
      // After a refusal it is another try.
      if (twice && !refused.some((reply) => reply.startsWith(`${twice} `))) await note('asked-twice', twice)
      if (refused.length === 0) return
      // What a phone may not do isn't offered there, or says so before anybody tries.
      const barred = refused.filter(isBarred)
      if (barred.length > 0) return note('refused-at-the-door', barred.join(' ; '))
      const isFull = refused.some((reply) => reply.includes(' 507'))
      if (isFull && !isTold && !fresh.some((text) => ADMITS.test(text))) {
        const stands = (await ask(page, 'texts')).some(
          (text) => ADMITS.test(text) && (refused.join().includes(text) || STOPS_LATER.has(text)),
        )
        if (!stands)
          return note('failure-without-a-word', `${refused.join(' ; ')} — but: ${fresh.join(' | ')}`)
      }
      // The refusal itself may speak of what was sent, and what was saved before may say so beside it.
      if (fresh.some((text) => text.length > 9 && refused.some((reply) => reply.includes(text)))) return
      if (isSaid(refused, await ask(page, 'texts'))) return
      // Reading changes nothing that a page could claim to have done.
      const isOnlyRead = !asked.some(
        (request) => !isReading(request) && refused.some((reply) => reply.startsWith(addressOf(request))),
      )
      const claim = !isOnlyRead && fresh.find((text) => CLAIMS.test(text) && !ADMITS.test(text))
      if (claim) await note('refused-but-claims-success', `${refused.join(' ; ')} — but: ${claim}`)
    },
  }
}
