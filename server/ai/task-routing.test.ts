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

test('whoever did everything in the earliest versions keeps texts and templates', async () => {
  const { store, connect, preferencesOf } = aRouting()
  store.put('settings', { id: 'main', aiProvider: 'anthropic', aiModel: 'claude-sonnet-5-5' })
  await connect(ALL)
  const { textProvider, textModel, visionProvider } = preferencesOf()
  expect([textProvider, textModel, visionProvider]).toEqual(['anthropic', 'claude-sonnet-5-5', 'anthropic'])
})
