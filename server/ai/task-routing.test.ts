import { expect, test, vi } from 'vitest'
import { openDocumentStore } from '../core/document-store.ts'
import { type AiPreferences, createAiPreferences } from './ai-preferences.ts'
import { type Connected, createTaskRouting } from './task-routing.ts'

const ALL = ['chatgpt', 'openai', 'anthropic', 'gemini']

function aRouting(store = openDocumentStore({ file: ':memory:' })) {
  const preferencesOf = createAiPreferences(store)
  let able: Connected
  const onSettled = vi.fn()
  const routing = createTaskRouting({ store, preferencesOf, connected: async () => able, onSettled })
  return {
    store,
    onSettled,
    routing,
    preferencesOf,
    choose: (choice: Partial<AiPreferences>, brand = 'main', isLent = false) =>
      routing.choose(brand, { ...preferencesOf(brand), ...choice }, { isLent }),
    /** Also a key that replaces another. */
    async connect(
      providers: string[],
      { refused = [], drawless = [] }: { refused?: string[]; drawless?: string[] } = {},
      replaced?: string,
    ) {
      able = { providers: new Set(providers), refused: new Set(refused), drawless: new Set(drawless) }
      await routing.settle(replaced)
    },
  }
}

type Key = 'openai' | 'anthropic' | 'gemini'
type Event =
  | 'sign in'
  | 'sign out'
  | 'refuse chatgpt'
  /** Only the speed, which takes the first brand's choices along. */
  | 'client follows'
  | 'write with chatgpt'
  | `${'write with' | 'draw with' | 'lend' | 'client writes with' | 'remove' | 'replace'} ${Key}`

const byGemini = ['write with gemini', 'sign in'] as const
/** Whoever signs in to ChatGPT and out again finds each brand with the keys that were chosen for it. */
const signIns: { since: Event[]; writes: string; draws?: string; client?: string }[] = [
  { since: [...byGemini, 'client follows', 'sign out'], writes: 'gemini', client: 'gemini' },
  { since: [...byGemini, 'draw with openai', 'sign out'], writes: 'gemini' },
  { since: ['client writes with gemini', ...byGemini, 'sign out'], writes: 'gemini' },
  { since: [...byGemini, 'client writes with gemini', 'sign out'], writes: 'gemini' },
  // That key stays the first brand's also while it does the plan's tasks there.
  {
    since: ['client writes with openai', ...byGemini, 'sign out', 'remove openai', 'remove anthropic'],
    writes: 'gemini',
    draws: 'chatgpt',
    client: 'openai',
  },
  // A second brand that only followed goes back to the plan, too.
  {
    since: [...byGemini, 'client follows', 'sign out', 'sign in'],
    writes: 'chatgpt',
    draws: 'chatgpt',
    client: 'chatgpt',
  },
  // Whoever stands in for the plan is only lent its tasks.
  {
    since: ['client writes with openai', ...byGemini, 'refuse chatgpt', 'lend openai', 'sign in', 'sign out'],
    writes: 'gemini',
  },
  // By now it is another key, and a client's only where it was chosen for them.
  { since: [...byGemini, 'replace gemini', 'sign out'], writes: 'gemini' },
  { since: [...byGemini, 'replace gemini', 'client writes with gemini', 'sign out'], writes: 'openai' },
  {
    since: [
      ...([...byGemini, 'refuse chatgpt', 'lend openai', 'replace gemini'] as const),
      ...(['client writes with gemini', 'sign in', 'sign out'] as const),
    ],
    writes: 'openai',
  },
  { since: [...byGemini, 'sign out', 'remove gemini', 'replace gemini'], writes: 'openai' },
  // The plan was chosen by hand, or signed in anew while it stood in for a key.
  {
    since: [
      ...(['sign in', 'write with gemini', 'write with chatgpt'] as const),
      ...(['client writes with gemini', 'sign out'] as const),
    ],
    writes: 'openai',
  },
  {
    since: ['sign in', 'write with gemini', 'remove gemini', 'sign in', 'replace gemini'],
    writes: 'chatgpt',
    draws: 'chatgpt',
  },
]

for (const { since, writes, draws = 'openai', client } of signIns) {
  test(`${since.join(', ')}: ${writes} writes`, async () => {
    const { routing, choose, connect, preferencesOf } = aRouting()
    const there = new Set(['openai', 'anthropic', 'gemini'])
    const model = 'my-model'
    await connect([...there])
    for (const event of since) {
      const who = event.split(' ').at(-1) as Key
      if (event === 'sign in') {
        there.add('chatgpt')
        await connect([...there])
        await routing.onSignedIn()
      } else if (event === 'sign out' || event.startsWith('re')) {
        if (event === 'sign out') there.delete('chatgpt')
        else if (event.startsWith('remove')) there.delete(who)
        else there.add(who)
        await connect([...there], { refused: event === 'refuse chatgpt' ? [who] : [] }, who)
      } else if (event === 'client follows') choose({ aiSpeed: 'thorough' }, 'client')
      else if (event.startsWith('draw')) choose({ imageProvider: who })
      else {
        const brand = event.startsWith('client') ? 'client' : 'main'
        choose({ textProvider: who, textModel: model }, brand, event.startsWith('lend'))
      }
    }
    const { textProvider, textModel, imageProvider } = preferencesOf()
    expect([textProvider, imageProvider]).toEqual([writes, draws])
    if (writes === 'gemini') expect(textModel).toBe(model)
    if (client) expect(preferencesOf('client').textProvider).toBe(client)
  })
}

test('whoever signs in to the plan while a key is still looked up has its tasks done by the plan', async () => {
  const store = openDocumentStore({ file: ':memory:' })
  const preferencesOf = createAiPreferences(store)
  const there = (...ids: string[]): Connected => ({
    providers: new Set(ids),
    refused: new Set(),
    drawless: new Set(),
  })
  const slow = Promise.withResolvers<Connected>()
  const answers = [slow.promise]
  const connected = async () => answers.shift() ?? there('chatgpt', 'openai')
  const routing = createTaskRouting({ store, preferencesOf, connected, onSettled: () => {} })
  const looked = routing.settle('openai')
  await routing.onSignedIn()
  slow.resolve(there('openai'))
  await looked
  expect(preferencesOf().textProvider).toBe('chatgpt')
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

test('whoever did everything in the earliest versions keeps texts and templates, also after a sign-in to the plan', async () => {
  const { store, routing, connect, preferencesOf } = aRouting()
  await connect(ALL)
  for (const isSignedIn of [false, true]) {
    store.put('settings', { id: 'main', aiProvider: 'anthropic', aiModel: 'claude-sonnet-5-5' })
    if (isSignedIn) await routing.onSignedIn()
    await connect(['openai', 'anthropic'])
    const { textProvider, textModel, visionProvider } = preferencesOf()
    expect([textProvider, textModel, visionProvider]).toEqual(['anthropic', 'claude-sonnet-5-5', 'anthropic'])
  }
})

test.each([{ aiSpeed: 'fast' }, { textProvider: 'gemini' }] as const)(
  'what the AI has refused is asked for again with %j',
  (choice) => {
    const { choose, onSettled } = aRouting()
    choose(choice)
    expect(onSettled).toHaveBeenCalledOnce()
  },
)

test('models for pictures and voices that an update has dropped are replaced by ones that are offered', () => {
  const store = openDocumentStore({ file: ':memory:' })
  const dropped = { imageModel: 'gpt-image-0', voiceModel: 'eleven_v0' }
  const record = { textProvider: 'openai', imageProvider: 'openai', ...dropped }
  store.put('settings', { id: 'main', ...record })
  store.put('workspace-ai', { id: 'kiln', ...record })
  // Also on a full disk, on which the service still starts.
  const { preferencesOf } = aRouting({
    ...store,
    put() {
      throw new Error('database or disk is full')
    },
  })
  const offered = { imageModel: 'gpt-image-2.5-flare', voiceModel: 'eleven_multilingual_v2' }
  for (const brand of ['main', 'kiln']) expect(preferencesOf(brand)).toMatchObject(offered)
})
