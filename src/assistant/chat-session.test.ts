import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { setActiveWorkspace } from '../clients/workspace-scope.ts'
import type { AssistantTurn } from '../models/assistant/assistant-actions.ts'
import { AppError } from '../models/core/app-error.ts'
import { UNREACHABLE } from '../models/core/unreachable.ts'
import type { ActionUi } from './action-ui.ts'
import { type ChatMessage, type MessageOf, turnMessages } from './chat-messages.ts'
import { createChatSession } from './chat-session.ts'

const t = (german: string) => german
const pausing: AssistantTurn = {
  reply: 'Ich lege sie an.',
  status: '',
  ask: null,
  actions: [
    { type: 'automation.create', label: 'Anlegen', args: {} },
    { type: 'results.sync', label: 'Zahlen', args: {} },
  ],
}

let ask: (messages: readonly ChatMessage[], signal: AbortSignal) => Promise<AssistantTurn>
/** What the first action was told when it asked. */
let answers: boolean[]
/** What it then waits for. */
let work: Promise<void> | undefined

/** Two actions: the first asks the user, the second just runs. */
async function runActions(_: unknown, ui: ActionUi) {
  ui.step(0, { state: 'running' })
  const details = { kind: 'autopilot', name: 'Tipps', channels: [], times: [], brand: '' } as const
  answers.push(await ui.consent({ ...details, channels: [], times: [] }))
  await work
  ui.step(0, { state: 'done', detail: 'angelegt' })
  ui.step(1, { state: 'done' })
  return [
    { type: 'automation.create', ok: true, text: 'angelegt', id: 'a1' } as const,
    { type: 'results.sync', ok: true, text: '' } as const,
  ]
}

const openChat = () => createChatSession({ ask: (...turn) => ask(...turn), runActions, t })
const asks = ({ role }: ChatMessage) => role === 'consent'

beforeEach(() => {
  const kept = new Map<string, string>()
  vi.stubGlobal('sessionStorage', {
    getItem: (key: string) => kept.get(key) ?? null,
    setItem: (key: string, value: string) => kept.set(key, value),
  })
  answers = []
  work = undefined
  ask = async () => pausing
})
afterEach(() => {
  setActiveWorkspace(null)
  vi.unstubAllGlobals()
})

test.each([
  ['Ja!', true],
  ['nee, doch nicht', false],
  ['Stopp!', false],
])('whoever types "%s" below a question has answered it', async (text, answer) => {
  const chat = openChat()
  chat.say('Automation bitte')
  await vi.waitUntil(() => chat.getState().messages.some(asks))
  expect(chat.say(text)).toBe(true)
  await vi.waitUntil(() => chat.getState().busy === null)
  expect(answers).toEqual([answer])
})

test.each(['nee, das andere', 'ja, aber später', 'Ok?'])(
  'whoever says "%s" instead of an answer is heard once what it stopped has ended',
  async (text) => {
    const chat = openChat()
    chat.say('Automation bitte')
    await vi.waitUntil(() => chat.getState().messages.some(asks))
    ask = async () => ({ ...pausing, reply: 'Gut.', actions: [] })
    chat.type(text)
    expect(chat.say(text)).toBe(false)
    await vi.waitUntil(() => chat.getState().messages.at(-1)?.role === 'assistant')
    expect(answers).toEqual([false])
    expect(chat.getState()).toMatchObject({ busy: null, typed: '' })
    expect(turnMessages(chat.getState().messages, t).slice(-3)).toEqual([
      { role: 'assistant', text: 'Automatisch posten? Nicht beantwortet' },
      { role: 'user', text },
      { role: 'assistant', text: 'Gut.' },
    ])
  },
)

test.each([
  { left: 'halt, die 4 nicht', heard: ['halt, die 4 nicht'] },
  { left: '', heard: [] },
])(
  'whoever objects while actions run stops them, and what is left in the field is heard next: "$left"',
  async ({ left, heard }) => {
    const { promise, resolve: finish } = Promise.withResolvers<void>()
    let isStopped = () => false
    const chat = createChatSession({
      ask: async (messages) => ({ ...pausing, actions: messages.length > 1 ? [] : pausing.actions }),
      async runActions(_, ui) {
        isStopped = ui.isStopped
        await promise
        return []
      },
      t,
    })
    chat.say('Neue Bilder für 3 und 4')
    await vi.waitUntil(() => chat.getState().busy === 'working')
    expect(chat.say('und noch eins')).toBe(false)
    expect(isStopped()).toBe(false)
    chat.type('halt, die 4 nicht')
    expect(chat.say('halt, die 4 nicht')).toBe(false)
    expect(isStopped()).toBe(true)
    chat.type(left)
    finish()
    await vi.waitUntil(() => chat.getState().busy === null)
    expect(chat.getState().messages.flatMap((each) => (each.role === 'user' ? each.text : []))).toEqual([
      'Neue Bilder für 3 und 4',
      ...heard,
    ])
  },
)

test('what was being typed before a question came agrees to nothing', async () => {
  const chat = openChat()
  chat.say('Automation bitte')
  chat.type('ok')
  expect(chat.say('ok')).toBe(false)
  await vi.waitUntil(() => chat.getState().messages.some(asks))
  expect(chat.say('ok')).toBe(true)
  expect(chat.getState().messages.slice(-2)).toMatchObject([
    { text: 'ok' },
    { role: 'consent', answer: null },
  ])
  chat.type('')
  chat.say('ok')
  await vi.waitUntil(() => chat.getState().busy === null)
  expect(answers).toEqual([true])
})

test('what the assistant announced and nobody could do is not taken for done', async () => {
  ask = async () => ({ ...pausing, undone: ['Neues Bild'] })
  const chat = openChat()
  chat.say('Automation und ein neues Bild, bitte')
  await vi.waitUntil(() => chat.getState().messages.some(asks))
  chat.say('Ja')
  await vi.waitUntil(() => chat.getState().busy === null)
  expect(turnMessages(chat.getState().messages, t)[2]?.text).toMatch(/Zahlen ✓.*Neues Bild ✗/)
})

test('a stop in the middle of a run says no for the user, and the run tells what it did', async () => {
  const chat = openChat()
  chat.say('Automation bitte')
  await vi.waitUntil(() => chat.getState().messages.some(asks))
  chat.stop()
  expect(chat.say('Noch etwas')).toBe(false)
  expect(chat.getState().status).toBe('Gestoppt. Schritte ohne KI laufen noch.')
  await vi.waitUntil(() => chat.getState().busy === null)
  expect(answers).toEqual([false])
  expect(turnMessages(chat.getState().messages, t).map(({ text }) => text)).toEqual([
    'Automation bitte',
    'Ich lege sie an.',
    'Ausgeführt: Anlegen ✓ angelegt (id a1); Zahlen ✓ ',
    'Automatisch posten? Nicht beantwortet',
  ])
})

test('the assistant knows what its form asked when its person answers in words', () => {
  const options = ['Rücken', 'Schlaf'].map((label) => ({ value: label, label, hint: '' }))
  const field = {
    id: 'a',
    label: 'Thema',
    type: 'choice',
    options,
    value: '',
    placeholder: '',
    required: true,
  } as const
  const form = {
    id: 'ask',
    title: 'Worum geht es?',
    submit: '',
    fields: [field, { ...field, label: 'Wann?', options: [] }],
  }
  expect(turnMessages([{ id: '1', role: 'ask', ask: form }], t)).toEqual([
    { role: 'assistant', text: 'Worum geht es? Thema (Rücken, Schlaf) · Wann?' },
  ])
})

test('a sent form shows what its person chose, and tells the assistant the values it asked for', async () => {
  ask = async () => ({ ...pausing, actions: [] })
  const chat = openChat()
  const field = { options: [], value: '', placeholder: '', required: false }
  const options = [{ value: 'draft-7', label: 'Rücken', hint: '' }]
  const fields = [
    { ...field, id: 'a', label: 'Automatisch posten?', type: 'confirm' as const },
    { ...field, id: 'b', label: 'Slideshow', type: 'choice' as const, options },
    { ...field, id: 'c', label: 'Testlauf', type: 'confirm' as const },
  ]
  const form = { id: 'ask', title: '', submit: '', fields }
  chat.submitForm({ id: '1', role: 'ask', ask: form }, { a: 'true', b: 'draft-7' })
  const said = chat.getState().messages.filter(({ role }) => role === 'user')
  expect(said).toMatchObject([{ text: 'Automatisch posten? Ja · Slideshow: Rücken · Testlauf: Nein' }])
  expect(turnMessages(said, t)[0]?.text).toBe('Automatisch posten? Ja · Slideshow: draft-7 · Testlauf: Nein')
})

test('a stop ends the wait for an answer at once, and what arrives later is dropped', async () => {
  let arrive = (_: AssistantTurn) => {}
  ask = () => new Promise((resolve) => (arrive = resolve))
  const chat = openChat()
  chat.say('Hallo')
  chat.stop()
  await vi.waitUntil(() => chat.getState().busy === null)
  arrive(pausing)
  await Promise.resolve()
  expect(chat.getState().messages.map(({ role }) => role)).toEqual(['user'])
  expect(answers).toEqual([])
})

test('after a reload, an open question counts as not answered and a step under way as not done', async () => {
  const chat = openChat()
  chat.say('Automation bitte')
  await vi.waitUntil(() => chat.getState().messages.some(asks))
  const { messages, busy } = openChat().getState()
  expect(busy).toBe(null)
  expect(messages.find(asks)).toMatchObject({ answer: false, stale: true })
  expect(messages.find(({ role }) => role === 'run')).toMatchObject({
    steps: [{ state: 'failed' }, { state: 'failed' }],
  })
  chat.stop()
})

test('what was agreed to and didn’t work is not said to be done', async () => {
  const chat = createChatSession({
    ask: async () => pausing,
    async runActions(_, ui) {
      const details = { kind: 'autopilot', name: 'Tipps', channels: [], times: [], brand: '' } as const
      await ui.consent({ ...details, channels: [], times: [] })
      ui.step(0, { state: 'failed', detail: 'Nicht verbunden.' })
      return [{ type: 'automation.create', ok: false, error: 'Nicht verbunden.' }]
    },
    t,
  })
  chat.say('Automation bitte')
  await vi.waitUntil(() => chat.getState().messages.some(asks))
  chat.answer(chat.getState().messages.find(asks) as MessageOf<'consent'>, true)
  await vi.waitUntil(() => chat.getState().busy === null)
  expect(chat.getState().messages.find(asks)).toMatchObject({ answer: true, failed: true })
})

test('another try needs no second yes, unless something was said since that may have brought the same', async () => {
  const again = { action: pausing.actions[0]!, brand: 'main', slideshow: null, slideKeys: [], isAgreed: true }
  const tried: unknown[] = []
  const chat = createChatSession({
    ask,
    t,
    async runActions(_, ui, meant) {
      tried.push(meant?.isAgreed)
      ui.step(0, { state: 'failed', again })
      return []
    },
  })
  const isOver = () => vi.waitUntil(() => chat.getState().busy === null)
  const firstRun = () =>
    chat.getState().messages.find((message): message is MessageOf<'run'> => message.role === 'run')!
  chat.say('Automation bitte')
  await isOver()
  chat.repeatStep(firstRun(), 0)
  await isOver()
  chat.say('Nochmal bitte')
  await isOver()
  chat.repeatStep(firstRun(), 0)
  await isOver()
  expect(tried).toEqual([undefined, true, undefined, false])
})

test('a refusal shows in the chat, and the next message gets its answer', async () => {
  ask = () => Promise.reject(new Error('Der Assistent ist gerade nicht erreichbar.'))
  const chat = openChat()
  chat.say('Hallo')
  await vi.waitUntil(() => chat.getState().busy === null)
  expect(chat.getState().messages.at(-1)).toMatchObject({
    role: 'error',
    text: 'Der Assistent ist gerade nicht erreichbar.',
  })
  ask = async () => ({ ...pausing, actions: [] })
  chat.say('Noch einmal')
  await vi.waitUntil(() => chat.getState().busy === null)
  expect(chat.getState().messages.at(-1)).toMatchObject({ role: 'assistant', text: 'Ich lege sie an.' })
})

test('whoever goes to another brand instead of an answer finds the question in the chat of its own', async () => {
  const chat = openChat()
  const openBrand = (id: string) => {
    setActiveWorkspace({ id, name: id })
    chat.changeBrand()
  }
  chat.say('Automation bitte')
  await vi.waitUntil(() => chat.getState().messages.some(asks))
  openBrand('tee')
  await vi.waitUntil(() => chat.getState().busy === null)
  expect(answers).toEqual([false])
  expect(chat.getState().messages).toEqual([])
  openBrand('main')
  expect(chat.getState().messages).toMatchObject([
    { role: 'user', text: 'Automation bitte' },
    { role: 'assistant' },
    { role: 'run', steps: [{ state: 'failed', detail: '' }, { state: 'failed' }] },
    { role: 'consent', answer: false, stale: true },
    { role: 'error', text: 'Abgebrochen, weil du die Marke gewechselt hast.' },
  ])
  // The AI hears of no "no" that nobody said.
  const said = turnMessages(chat.getState().messages, t).filter(({ role }) => role === 'user')
  expect(said).toEqual([{ role: 'user', text: 'Automation bitte' }])
})

test('a request that ends with its page is no failure on the way back', async () => {
  ask = () => Promise.reject(new AppError(UNREACHABLE))
  const chat = openChat()
  chat.say('Hallo')
  await new Promise((passed) => setTimeout(passed, 50))
  expect(openChat().getState().messages).toMatchObject([{ role: 'user', text: 'Hallo' }])
  // What it still writes would be read by the next test.
  await vi.waitUntil(() => chat.getState().busy === null)
})

test('each brand has its chat, and a run that opens another brand goes on there', async () => {
  const chat = openChat()
  const openBrand = (id: string) => {
    setActiveWorkspace({ id, name: id })
    chat.changeBrand()
  }
  const said = () => chat.getState().messages.flatMap((message) => ('text' in message ? [message.text] : []))
  ask = async () => ({ ...pausing, reply: 'Gern.', actions: [] })
  chat.say('Über Suppen')
  await vi.waitUntil(() => chat.getState().busy === null)
  openBrand('tee')
  expect(said()).toEqual([])
  openBrand('main')
  expect(said()).toEqual(['Über Suppen', 'Gern.'])

  ask = async () => pausing
  const { promise, resolve: finish } = Promise.withResolvers<void>()
  work = promise
  chat.say('Wechsle zu Tee')
  await vi.waitUntil(() => chat.getState().messages.some(asks))
  chat.answer(chat.getState().messages.find(asks) as MessageOf<'consent'>, true)
  openBrand('tee')
  finish()
  await vi.waitUntil(() => chat.getState().busy === null)
  expect(said()).toEqual(['Wechsle zu Tee', 'Ich lege sie an.'])
  expect(chat.getState().messages.find(({ role }) => role === 'run')).toMatchObject({
    steps: [{ state: 'done' }, { state: 'done' }],
  })
  openBrand('main')
  expect(said()).toEqual(['Über Suppen', 'Gern.'])

  ask = () => new Promise(() => {})
  chat.say('Noch etwas')
  openBrand('tee')
  expect(chat.getState().typed).toBe('Noch etwas')
  await vi.waitUntil(() => chat.getState().busy === null)
  openBrand('main')
  expect(said().slice(2)).toEqual(['Noch etwas', 'Abgebrochen, weil du die Marke gewechselt hast.'])
  ask = async () => ({ ...pausing, reply: 'Jetzt.', actions: [] })
  chat.again()
  await vi.waitUntil(() => chat.getState().busy === null)
  expect(said().slice(2)).toEqual(['Noch etwas', 'Jetzt.'])
  expect(chat.getState().typed).toBe('')
  chat.again()
  expect(chat.getState().busy).toBe(null)
})
