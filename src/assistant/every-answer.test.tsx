/*
 * Runs the same kind of check without a service: surfaces and a stubbed fetch write down in `done`
 * whatever is sent, changed or ordered. Each case opens a chat whose reply is one fixed action,
 * waits for its question, does something meanwhile, and answers yes if the question is still
 * there. Nothing may be done before the answer, and the row says after which ways something is
 * done. The ways change the shared brand, slides, cards and automations, which are therefore built
 * anew before each test.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { registerAgentSurface } from '../clients/agent-surfaces.ts'
import { setActiveWorkspace } from '../clients/workspace-scope.ts'
import type { AssistantAction, AssistantTurn } from '../models/assistant/assistant-actions.ts'
import type { AppSurface } from '../models/assistant/assistant-surfaces.ts'
import type { JsonRecord } from '../models/core/json.ts'
import { runAgentActions } from './action-executor.ts'
import type { ChatMessage, MessageOf } from './chat-messages.ts'
import { type ChatSession, createChatSession } from './chat-session.ts'

// Between a question of the assistant and its answer may lie hours, in which everything can change.

/** What was sent, changed or ordered. */
let done: string[]
let automations: JsonRecord[]
let brand: JsonRecord
let slides: { slide: number; title: string }[]
/**
 * Keys stay with their slides, whereas positions shift: once the second slide is gone, [1, 3]
 * still tells which ones are left.
 */
let slideKeys: number[]
let cards: { slide: number; title: string }[]
let chat: ChatSession
const leave: (() => void)[] = []

/**
 * Registers an editor for the given slideshow. Its keys are read at each call, so a deletion
 * during the wait is seen.
 */
const openEditor = (slideshow: string) =>
  registerAgentSurface('editor', {
    slideshow: () => slideshow,
    slideKeys: () => slideKeys,
    writeAside: (write) => write(),
    snapshot: () => ({}),
    apply: (command) => done.push(command),
  })

beforeEach(() => {
  done = []
  automations = [
    {
      ...{ id: 'a1', name: 'Tipps', status: 'paused', delivery: 'autopilot', images: 'ai' },
      ...{ channels: ['tiktok'], topics: { mode: 'list', list: [], theme: 'Suppen' } },
      ...{
        cta: { enabled: false, text: '' },
        schedule: { times: [], weekdays: [] },
        slots: { times: ['09:00'] },
      },
    },
  ]
  brand = { name: 'Loma', cta: 'Folge uns' }
  slides = ['Eins', 'Zwei', 'Drei'].map((title, index) => ({ slide: index + 1, title }))
  slideKeys = [1, 2, 3]
  cards = [{ slide: 1, title: 'Eins' }]
  // Only requests with a body count as done; reading leaves no trace. An update is answered with
  // the first automation, anything else with the whole list.
  vi.stubGlobal('fetch', async (address: string, { body }: RequestInit) => {
    if (body) done.push(address)
    if (address.endsWith('/update')) return Response.json(automations[0])
    return Response.json({ automations, jobs: [], rhythms: [] })
  })
  // The copy keeps what was read as it was. Without it, a change made in place would alter the
  // earlier reading too, and no difference could be found.
  const app = { snapshot: () => structuredClone({ draft: { slides }, brand }), navigate() {} }
  const closeStoryboard = registerAgentSurface('storyboard', {
    snapshot: () => structuredClone({ slides: cards }),
    // `push` gives the new length, which is at least 1, so the expression goes on to the number of
    // changes.
    apply: (changes) => ({ changed: done.push('storyboard') && changes.length }),
  })
  leave.push(registerAgentSurface('app', app as unknown as AppSurface), openEditor('a'), closeStoryboard)
})
afterEach(() => {
  for (const end of leave.splice(0)) end()
  setActiveWorkspace(null)
  sessionStorage.clear()
  vi.unstubAllGlobals()
})

/**
 * The reply is the same for each message. The slideshow and the keys are those from before the
 * wait, so that actions can be held against what is open at the answer.
 */
function openChat(action: AssistantAction): ChatSession {
  const turn: AssistantTurn = { reply: '', status: '', ask: null, actions: [action] }
  const context = {
    workspaces: ['main', 'other'].map((id) => ({ id, name: id })),
    selectWorkspace: async () => false,
    locale: 'de' as const,
    timezone: 'UTC',
  }
  return createChatSession({
    ask: async () => turn,
    runActions: (actions, ui) =>
      runAgentActions(actions, { ui, context, slideshow: 'a', slideKeys: [1, 2, 3] }),
    t: (text) => text,
  })
}

const question = () =>
  chat
    .getState()
    .messages.find(
      (message: ChatMessage): message is MessageOf<'consent'> =>
        message.role === 'consent' && message.answer === null,
    )
const answer = (isYes: boolean) => chat.answer(question()!, isYes)

/** What its person does while a question waits. The last ones end with a yes. */
const ways = {
  yes() {},
  no: () => answer(false),
  stop: () => chat.stop(),
  'another brand'() {
    // Both the workspace and the chat are told, as no app is running here that could pass it on.
    setActiveWorkspace({ id: 'other', name: 'other' })
    chat.changeBrand()
  },
  'another slideshow': () => leave.push(openEditor('b')),
  'a change elsewhere'() {
    // Changed in place, so the fetch stub serves the new state from then on.
    Object.assign(automations[0]!, {
      channels: ['tiktok', 'instagram'],
      topics: { list: [], theme: 'Eintopf' },
    })
    // One title for all three: the call to action of the brand, the second slide and the first
    // card, each of which some row wants to change.
    brand.cta = slides[1]!.title = cards[0]!.title = 'Von mir'
  },
  'a deletion elsewhere'() {
    // Takes away the automation, the second slide with its key, and the card. The brand stays, so
    // its update is still done.
    automations = []
    slides.splice(1, 1)
    slideKeys = [1, 3]
    cards = []
  },
}
type Way = keyof typeof ways

const id = 'a1'
/**
 * A way that is not in `doneAfter` must do nothing. No row lists a no, a stop or another brand.
 */
const rows: { type: AssistantAction['type']; args: JsonRecord; doneAfter: Way[] }[] = [
  {
    type: 'brand.update',
    args: { cta: 'Neu' },
    doneAfter: ['yes', 'another slideshow', 'a deletion elsewhere'],
  },
  {
    type: 'automation.create',
    args: { images: 'ai', theme: 'Neu' },
    doneAfter: ['yes', 'another slideshow', 'a change elsewhere', 'a deletion elsewhere'],
  },
  { type: 'automation.update', args: { id, theme: 'Neu' }, doneAfter: ['yes', 'another slideshow'] },
  { type: 'automation.pause', args: { id }, doneAfter: ['yes', 'another slideshow', 'a change elsewhere'] },
  { type: 'automation.resume', args: { id }, doneAfter: ['yes', 'another slideshow'] },
  { type: 'automation.run', args: { id }, doneAfter: ['yes', 'another slideshow', 'a change elsewhere'] },
  {
    type: 'editor.replaceImage',
    args: { slide: 2, prompt: 'See' },
    doneAfter: ['yes', 'a change elsewhere'],
  },
  { type: 'editor.removeSlide', args: { slide: 2 }, doneAfter: ['yes'] },
  {
    type: 'storyboard.propose',
    args: { changes: [{ slide: 1, title: 'Neu' }] },
    doneAfter: ['yes', 'another slideshow'],
  },
]
/**
 * Nine rows with seven ways make 63 cases.
 */
const cases = rows.flatMap((row) =>
  Object.keys(ways).map((way) => ({ ...row, way: way as Way, isDone: row.doneAfter.includes(way as Way) })),
)

test.each(cases)(
  '$type, which waits for a yes, after $way: done is $isDone',
  async ({ type, args, way, isDone }) => {
    chat = openChat({ type, args, label: type })
    chat.say('Bitte')
    await vi.waitUntil(question, { interval: 5 })
    // The question alone must not send or change anything.
    expect(done).toEqual([])

    ways[way]()
    if (question()) answer(true)
    // What has changed since may be asked anew.
    await vi.waitUntil(() => question() || !chat.getState().busy, { interval: 5 })
    // Ends a question that was asked anew without a yes, so that the chat comes to rest.
    chat.stop()
    await vi.waitUntil(() => !chat.getState().busy, { interval: 5 })

    // What was done is given as the message, so a failing case names it.
    expect(done.length > 0, done.join()).toBe(isDone)
  },
)
