import { createElement } from 'react'
import { renderToStaticMarkup } from 'react-dom/server'
import { expect, test, vi } from 'vitest'
import {
  AutomationWorld,
  type Moment,
  OWN_WORDS,
  type PlanAnswers,
} from '../../../tests/support/automation-world.ts'
import { setCurrentLocale } from '../../locales/translate.ts'
import { AutomationCard } from '../../screens/plan/automations/AutomationCard.tsx'
import { NeedsYou } from '../../screens/plan/NeedsYou.tsx'

// Pages are drawn here without a browser, once.
vi.mock(import('react'), async (original) => ({
  ...(await original()),
  useSyncExternalStore: (_subscribe, read) => read(),
}))

/** What its owner may press while a draft is on its way, and at which moments it goes out all the same. */
const rows: { button: string; sends: Record<Exclude<Moment, 'failed' | 'prepared'>, boolean> }[] = [
  { button: 'nothing', sends: { made: true, 'being prepared': true, planned: true } },
  // What is in the calendar already stays there.
  { button: 'pause', sends: { made: false, 'being prepared': false, planned: true } },
  { button: 'automatic posting off', sends: { made: false, 'being prepared': false, planned: true } },
  { button: 'delete', sends: { made: false, 'being prepared': false, planned: true } },
  // A planned one can't go there before it is taken off the calendar.
  { button: 'trash', sends: { made: false, 'being prepared': false, planned: true } },
  // Nobody has seen the planned one as it is now.
  { button: 'edit', sends: { made: true, 'being prepared': true, planned: false } },
]
const cases = rows.flatMap(({ button, sends }) =>
  Object.entries(sends).map(([moment, isSent]) => ({ button, moment: moment as Moment, isSent })),
)

const others = [
  { button: 'nothing', moment: 'failed' as const, isSent: false },
  { button: 'try again', moment: 'failed' as const, isSent: true },
  ...['lift', 'lift, trash'].map((button) => ({ button, moment: 'planned' as const, isSent: false })),
  { button: 'trash a post', moment: 'prepared' as const, isSent: false },
  { button: 'plan what is ready, lift', moment: 'prepared' as const, isSent: false },
  // By its owner, and not once more by itself.
  ...['trash a post', 'trash a post, empty the trash'].map((after) => ({
    button: `send what is ready, delete a post everywhere, ${after}`,
    moment: 'prepared' as const,
    isSent: true,
  })),
]

test.each([...cases, ...others])(
  '$button, once a draft of an automation is $moment: it goes out by itself: $isSent',
  async ({ button, moment, isSent }) => {
    const world = new AutomationWorld(1)
    try {
      expect((await world.sentAfter(button, moment)).toSorted()).toEqual(
        isSent ? ['instagram', 'tiktok'] : [],
      )
    } finally {
      await world.close()
    }
  },
)

test.each([
  { buttons: 'type', moment: 'made' },
  { buttons: 'type', moment: 'being prepared' },
  { buttons: 'type, close the panel', moment: 'being prepared' },
] as const)(
  'what its owner writes once a draft of an automation is $moment is what its post says: $buttons',
  async ({ buttons, moment }) => {
    const world = new AutomationWorld(1)
    try {
      expect(await world.sentAfter(buttons, moment)).toHaveLength(2)
      expect(world.words).toBe(OWN_WORDS)
    } finally {
      await world.close()
    }
  },
)

const MAKING = 'Entwurf wird erstellt …'
const NEXT_WEEK = 'Mo., 9. März 9:00'
const REVIEW = 'Verwerfen | Prüfen & planen'
const READY = `Tipps · Für Mo., 2. März, 9:00 | ${REVIEW}`
const FAILED =
  'Letzter Lauf fehlgeschlagen: Melde dich mit ChatGPT an, um diese KI-Aktion zu nutzen.  Erneut versuchen Mit ChatGPT anmelden'

interface State {
  state: string
  /** How it gets there. */
  events: string
  /** What the automation's card and “Needs you” show. */
  shows: string
  /** The same after each button, once everything is made, and how many drafts the library has. */
  after: Readonly<Record<string, readonly [string, drafts: number]>>
}

const states: State[] = [
  {
    state: 'still being made',
    events: 'look, begin',
    shows: `Aktiv | Mo 9:00 · Kaffee kochen | ${MAKING}`,
    after: {
      nothing: [`Aktiv | ${NEXT_WEEK} · Früh aufstehen | ${READY}`, 1],
      pause: [`Pausiert | — | ${READY}`, 1],
      'another time, look': [
        `Aktiv | Mo., 9. März 12:00 · Früh aufstehen | Tipps · Für Mo., 2. März, 12:00 | ${REVIEW}`,
        1,
      ],
      // It is an ordinary draft then.
      stop: [`Aktiv | ${NEXT_WEEK} · Früh aufstehen`, 1],
      delete: ['', 1],
    },
  },
  {
    state: 'failed, as nobody was signed in to an AI',
    events: 'look, fail without an AI',
    shows: `Aktiv | ${NEXT_WEEK} · Früh aufstehen | ${FAILED}`,
    after: {
      'try again': [`Aktiv | ${NEXT_WEEK} · Früh aufstehen | ${READY}`, 1],
      'pause, try again': [`Pausiert | — | ${READY}`, 1],
      'pause, resume': [`Aktiv | ${NEXT_WEEK} · Früh aufstehen | ${READY}`, 1],
      'another time, look': [`Aktiv | Mo 12:00 · Früh aufstehen | ${FAILED}`, 0],
      delete: ['', 0],
    },
  },
  {
    state: 'skipped, as its automation paused',
    events: 'look, pause, begin',
    shows: 'Pausiert | —',
    after: {
      resume: [`Aktiv | ${NEXT_WEEK} · Früh aufstehen | ${READY}`, 1],
      'test run': [`Pausiert | — | Tipps | ${REVIEW}`, 1],
      'test run, resume': [`Aktiv | ${NEXT_WEEK} · Besser schlafen | Tipps | ${REVIEW} | ${READY}`, 2],
    },
  },
  {
    state: 'skipped, as the program was closed',
    events: 'a day passes, look',
    shows: `Aktiv | ${NEXT_WEEK} · Kaffee kochen`,
    after: { 'test run': [`Aktiv | ${NEXT_WEEK} · Früh aufstehen | Tipps | ${REVIEW}`, 1] },
  },
  {
    state: 'cancelled, as its time was given up',
    events: 'look, another time, look',
    shows: 'Aktiv | Mo 12:00 · Kaffee kochen',
    after: {
      'the first time, look': ['Aktiv | Mo 9:00 · Kaffee kochen', 0],
      'the first time, look, ten minutes pass, look': [`Aktiv | ${NEXT_WEEK} · Früh aufstehen | ${READY}`, 1],
    },
  },
]

const textsOf = (page: string): string[] =>
  [...page.matchAll(/<(p|button|label)\b[^>]*>(.*?)<\/\1>/g)]
    .map(([, , inside = '']) =>
      inside
        .replace(/<[^>]+>/g, '')
        .replace('&amp;', '&')
        .trim(),
    )
    .filter(Boolean)

function shown({ automations, approvals }: PlanAnswers): string {
  vi.stubGlobal('window', { matchMedia: () => ({ matches: false }) })
  const none = () => {}
  const doesNothing = { onEdit: none, onRun: none, onToggle: none, onDelete: none, onRetry: none }
  const cards = automations.map((automation) =>
    createElement(AutomationCard, {
      ...{ automation, isBusy: false, problem: undefined, hasPlannedPosts: false, needsOwner: false },
      ...{ ...doesNothing, onOpenDraft: none, onAutopilot: none },
    }),
  )
  const items = approvals.map((approval) => ({ kind: 'approval', approval }))
  const needsYou = createElement(NeedsYou, { items, plan: { busy: '' } } as never)
  return [...cards, ...(items.length > 0 ? [needsYou] : [])]
    .flatMap((page) => textsOf(renderToStaticMarkup(page)))
    .filter((text) => text !== 'Bearbeiten' && !text.startsWith('Zu deinen Postingzeiten'))
    .map((text) => text.replace('Nächster Entwurf: ', ''))
    .join(' | ')
}

const presses = states.flatMap(({ after, ...row }) =>
  Object.entries(after).map(([button, [showsThen, drafts]]) => ({ ...row, button, showsThen, drafts })),
)

test.each(presses)(
  'a draft of an automation that is $state: $button',
  async ({ events, shows, button, showsThen, drafts }) => {
    setCurrentLocale('de')
    const world = new AutomationWorld(1)
    try {
      const [before, after] = await world.planAfter(events, button)
      expect(shown(before)).toBe(shows)
      expect(shown(after)).toBe(showsThen)
      expect(after.drafts).toBe(drafts)
    } finally {
      await world.close()
    }
  },
)
