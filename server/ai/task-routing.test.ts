import { expect, test } from 'vitest'
import { openDocumentStore } from '../core/document-store.ts'
import { type AiPreferences, createAiPreferences } from './ai-preferences.ts'
import { type Connected, createTaskRouting } from './task-routing.ts'

const ALL = ['chatgpt', 'openai', 'anthropic', 'gemini']

function aRouting() {
  const store = openDocumentStore({ file: ':memory:' })
  const preferencesOf = createAiPreferences(store)
  let able: Connected
  const routing = createTaskRouting({ store, preferencesOf, connected: async () => able, onSettled() {} })
  return {
    store,
    routing,
    preferencesOf,
    choose: (choice: Partial<AiPreferences>, brand = 'main', isLent = false) =>
      routing.choose(brand, { ...preferencesOf(brand), ...choice }, { isLent }),
    async connect(
      providers: string[],
      { refused = [], drawless = [] }: { refused?: string[]; drawless?: string[] } = {},
    ) {
      able = { providers: new Set(providers), refused: new Set(refused), drawless: new Set(drawless) }
      await routing.settle()
    },
  }
}

/** `says`: the provider that is said to be gone while another does its tasks. */
const states: {
  chosen: string
  connected: string[]
  refused?: string[]
  /** Chosen for another brand's texts. */
  others?: string
  /** Whom its owner lets stand in. */
  lent?: string
  does: string
  says?: string
}[] = [
  // The plan was signed out.
  { chosen: 'chatgpt', connected: ['openai', 'anthropic'], does: 'openai', says: 'chatgpt' },
  { chosen: 'chatgpt', connected: ['openai', 'gemini'], others: 'openai', does: 'gemini', says: 'chatgpt' },
  { chosen: 'chatgpt', connected: ['openai'], others: 'openai', does: 'chatgpt' },
  {
    chosen: 'chatgpt',
    connected: ['openai'],
    others: 'openai',
    lent: 'openai',
    does: 'openai',
    says: 'chatgpt',
  },
  { chosen: 'chatgpt', connected: [], does: 'openai' },
  // Its sign-in expired: a key bills each call.
  { chosen: 'chatgpt', connected: ALL, refused: ['chatgpt'], does: 'chatgpt' },
  { chosen: 'chatgpt', connected: ALL, refused: ['chatgpt'], lent: 'openai', does: 'openai' },
  // The key was removed.
  { chosen: 'anthropic', connected: ['chatgpt', 'openai'], does: 'chatgpt', says: 'anthropic' },
  { chosen: 'anthropic', connected: ['openai'], does: 'openai', says: 'anthropic' },
  { chosen: 'anthropic', connected: ['openai'], others: 'openai', does: 'anthropic' },
  {
    chosen: 'anthropic',
    connected: ['openai'],
    others: 'openai',
    lent: 'openai',
    does: 'openai',
    says: 'anthropic',
  },
  { chosen: 'anthropic', connected: [], does: 'anthropic' },
  // The key was refused, or has no credit.
  { chosen: 'anthropic', connected: ALL, refused: ['anthropic'], does: 'anthropic' },
  { chosen: 'anthropic', connected: ALL, refused: ['anthropic'], lent: 'gemini', does: 'gemini' },
  {
    chosen: 'anthropic',
    connected: ALL,
    refused: ['anthropic', 'gemini'],
    lent: 'gemini',
    does: 'anthropic',
  },
]

test.each(states)('%o', async ({ chosen, connected, refused, others, lent, does, says = null }) => {
  const { routing, preferencesOf, choose, connect } = aRouting()
  await connect(ALL)
  const own = { textProvider: chosen, textModel: 'my-model', visionProvider: chosen, imageProvider: chosen }
  choose(own)
  if (others) choose({ textProvider: others }, 'client')
  const state = () => [preferencesOf().textProvider, routing.movedFrom('main')]
  await connect(connected, { refused })
  if (lent) choose({ textProvider: lent, textModel: '' }, 'main', true)
  await connect(connected, { refused })
  expect(state()).toEqual([does, says])
  // Another speed or a model for pictures decides nothing about texts.
  choose({ aiSpeed: 'thorough', imageModel: 'other' })
  await connect(ALL)
  expect(state()).toEqual([chosen, null])
  expect(preferencesOf().textModel).toBe('my-model')
})

test('each of those who stand in gives a task back to the one before', async () => {
  const { choose, connect, preferencesOf } = aRouting()
  await connect(ALL)
  choose({ textProvider: 'chatgpt', textModel: '' })
  await connect(['openai', 'gemini'])
  choose({ textProvider: 'gemini', textModel: '' }, 'main', true)
  for (const [providers, refused, does] of [
    [['openai', 'gemini'], ['openai'], 'gemini'],
    [['openai', 'gemini'], [], 'openai'],
    [ALL, [], 'chatgpt'],
  ] as const) {
    await connect([...providers], { refused: [...refused] })
    expect(preferencesOf().textProvider).toBe(does)
  }
})

test.each([
  // The plan was signed out, and they wait for the usual provider, which never had a key.
  { chosen: 'chatgpt', connected: [], does: 'openai' },
  // What the plan did for a key.
  { chosen: 'anthropic', connected: ['chatgpt'], does: 'chatgpt' },
  { chosen: 'anthropic', connected: [], does: 'anthropic' },
])('a key that stands in gives texts to the plan alone: %o', async ({ chosen, connected, does }) => {
  const { choose, connect, preferencesOf } = aRouting()
  await connect(ALL)
  choose({ textProvider: chosen, textModel: '' })
  for (const [providers, next] of [
    [connected, does],
    [['gemini'], 'gemini'],
    // Stored for another brand.
    [['gemini', 'openai'], 'gemini'],
    [['gemini', 'openai', 'chatgpt'], 'chatgpt'],
  ] as const) {
    await connect([...providers])
    expect(preferencesOf().textProvider).toBe(next)
  }
})

test('the key of another brand, replaced while the ChatGPT plan is signed out, still does nothing for the plan’s tasks', async () => {
  const { choose, connect, preferencesOf } = aRouting()
  await connect(ALL)
  choose({ textProvider: 'chatgpt', textModel: '' })
  // The one that writes there makes no pictures.
  choose({ textProvider: 'gemini', imageProvider: 'openai' }, 'client')
  for (const providers of [['openai'], [], ['openai']]) {
    await connect(providers)
    expect(preferencesOf().textProvider).toBe('chatgpt')
  }
})

test('a key that makes the pictures of two brands also writes for both once the ChatGPT plan is signed out', async () => {
  const { choose, connect, preferencesOf } = aRouting()
  await connect(ALL)
  choose({ textProvider: 'chatgpt', imageProvider: 'openai' })
  choose({ aiSpeed: 'thorough' }, 'second')
  await connect(['openai'])
  expect([preferencesOf().textProvider, preferencesOf('second').textProvider]).toEqual(['openai', 'openai'])
})

test('pictures alone go to whoever makes them, and whoever is paid for texts looks at templates', async () => {
  const { choose, connect, preferencesOf } = aRouting()
  await connect(ALL)
  const does = () => [preferencesOf().visionProvider, preferencesOf().imageProvider]
  choose({ textProvider: 'openai', visionProvider: 'anthropic', imageProvider: 'chatgpt' })
  choose({ textProvider: 'openai' }, 'client')
  await connect(['chatgpt', 'openai'], { refused: ['chatgpt'], drawless: [] })
  expect(does()).toEqual(['openai', 'chatgpt'])
  await connect(ALL, { drawless: ['chatgpt'] })
  expect(does()).toEqual(['anthropic', 'openai'])
  await connect(ALL)
  expect(does()).toEqual(['anthropic', 'chatgpt'])
  // Some keys are good for texts alone.
  choose({ imageProvider: 'openai' })
  await connect(ALL, { drawless: ['openai'] })
  expect(does()).toEqual(['anthropic', 'chatgpt'])
})

test('whoever comes first is the choice of a newcomer, who hears of no plan', async () => {
  const { routing, choose, connect, preferencesOf } = aRouting()
  const state = () => {
    const { textProvider, imageProvider } = preferencesOf()
    return [textProvider, imageProvider, routing.movedFrom('main')]
  }
  choose({ aiSpeed: 'balanced' })
  await connect(['elevenlabs'])
  expect(state()).toEqual(['chatgpt', 'chatgpt', null])
  await connect(['anthropic'])
  expect(state()).toEqual(['anthropic', 'chatgpt', null])
  await connect(['anthropic', 'openai'])
  expect(state()).toEqual(['anthropic', 'openai', null])
  await connect(['openai'])
  expect(state()).toEqual(['openai', 'openai', 'anthropic'])
})

test('what an earlier version noted still goes back', async () => {
  const { store, connect, preferencesOf } = aRouting()
  const now = { textProvider: 'openai', visionProvider: 'openai', imageProvider: 'openai' }
  const own = { provider: 'anthropic', model: 'claude-sonnet-5-5' }
  const keyTasks = { text: { ...own, isPlans: false }, vision: { ...own, isPlans: true } }
  store.put('workspace-ai', { id: 'bakery', ...now, planTasks: ['vision', 'image'], keyTasks })
  await connect(ALL)
  const { textProvider, textModel, visionProvider, imageModel } = preferencesOf('bakery')
  expect([textProvider, textModel]).toEqual(['anthropic', 'claude-sonnet-5-5'])
  expect([visionProvider, imageModel]).toEqual(['chatgpt', 'chatgpt-image'])
})

test('whoever did everything in the earliest versions keeps texts and templates', async () => {
  const { store, connect, preferencesOf } = aRouting()
  store.put('settings', { id: 'main', aiProvider: 'anthropic', aiModel: 'claude-sonnet-5-5' })
  await connect(ALL)
  const { textProvider, textModel, visionProvider } = preferencesOf()
  expect([textProvider, textModel, visionProvider]).toEqual(['anthropic', 'claude-sonnet-5-5', 'anthropic'])
})
