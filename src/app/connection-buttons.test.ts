import { rename } from 'node:fs/promises'
import { join } from 'node:path'
import { afterAll, beforeAll, beforeEach, describe, expect, test, vi } from 'vitest'
import {
  CHANNELS,
  type ConnectionWorld,
  openConnectionWorld,
  type WorldChannel,
} from '../../tests/support/connection-world.ts'
import { FAKE_KEY } from '../../tests/support/fake-providers.ts'
import { currentSetup, refreshAiSetup } from '../clients/ai-setup.ts'
import { autopilotRunnerApi } from '../clients/autopilot-client.ts'
import { CHANNEL_READINESS, projectChannelReadiness } from '../clients/channel-readiness.ts'
import { apiRequest } from '../clients/json-request.ts'
import { setActiveWorkspace } from '../clients/workspace-scope.ts'
import { type AiObstacle, aiObstacle } from '../features/ai/ai-obstacle.ts'
import {
  handTasksOver,
  removeProviderKey,
  saveProviderKey,
  substituteFor,
  testProviderKey,
} from '../features/ai/provider-keys.ts'

let world: ConnectionWorld
/** The first brand's tasks go to the ChatGPT plan with each sign-in. This one keeps its own. */
let brand: string
let client: string
beforeAll(async () => {
  const { fetch } = globalThis
  vi.stubGlobal('fetch', (address: URL | string, init: RequestInit = {}) => {
    const { port, pathname, search } = new URL(address)
    return fetch(port === '4318' ? world.service.url + pathname + search : address, init)
  })
  world = await openConnectionWorld()
  brand = (await world.ask('/api/workspaces', { name: 'Kiln' })).workspace.id
  client = (await world.ask('/api/workspaces', { name: 'Client' })).workspace.id
  // Neither follows the first brand's keys.
  for (const each of [brand, client]) await choose({ textProvider: 'chatgpt', textModel: 'other' }, each)
})
afterAll(async () => {
  vi.unstubAllGlobals()
  await world.close()
})

const KEYS = ['openai', 'anthropic', 'gemini'] as const
type Key = (typeof KEYS)[number]
type Ai = 'chatgpt' | Key

type Event =
  | 'sign out'
  | 'sign in'
  /** After an update, the program that signs in may have to be loaded anew. */
  | 'lose the program'
  /** Without a new sign-in. */
  | 'accept chatgpt'
  | `${'save' | 'remove' | 'test' | 'choose'} ${Key}`
  /** Only a task finds out. */
  | `${'refuse' | 'spend'} ${Ai}`
  /** What the same owner chooses for a client. */
  | `client ${'writes' | 'draws'} ${Key}`
  /** The button that the page offers. */
  | 'take over'

interface State {
  /** Whom the brand's owner chose for texts, and for pictures. */
  chosen: Ai
  draws?: Ai
  since: readonly Event[]
  /** Who is asked for the next texts; a key pays for each. */
  asks: Ai | 'nobody'
  /** Whose key or sign-in would let them go on. */
  waitsFor?: Ai
  /** What the page says is missing, and who can take over. */
  offers?: readonly [AiObstacle | null, Ai?]
  /** Who is said to be gone while another does the tasks. */
  says?: Ai
  /** Whoever was chosen since, and does them also once everything works again. */
  stays?: Ai
}

const othersGone = ['remove anthropic', 'remove gemini'] as const
const allGone = ['remove openai', ...othersGone] as const
const states: State[] = [
  // The plan was signed out. Its tasks go to a key, but to none that was chosen for a client.
  { chosen: 'chatgpt', since: ['sign out'], asks: 'openai', says: 'chatgpt' },
  {
    chosen: 'chatgpt',
    since: ['client writes openai', 'remove anthropic', 'sign out'],
    asks: 'gemini',
    says: 'chatgpt',
    offers: ['images', 'openai'],
  },
  {
    chosen: 'chatgpt',
    since: ['client writes openai', ...othersGone, 'sign out', 'take over'],
    asks: 'openai',
    says: 'chatgpt',
  },
  {
    chosen: 'chatgpt',
    since: [
      ...(['client writes gemini', 'client draws openai', ...othersGone] as const),
      ...(['sign out', 'remove openai', 'save openai'] as const),
    ],
    asks: 'nobody',
    waitsFor: 'chatgpt',
    offers: ['missing', 'openai'],
  },
  {
    chosen: 'chatgpt',
    draws: 'openai',
    since: ['client draws openai', 'sign out'],
    asks: 'openai',
    says: 'chatgpt',
  },
  {
    chosen: 'chatgpt',
    since: [...allGone, 'sign out'],
    asks: 'nobody',
    waitsFor: 'openai',
    offers: ['missing'],
  },
  // Whichever key came first stays, and gives them to the plan alone.
  {
    chosen: 'chatgpt',
    since: [...allGone, 'sign out', 'save gemini', 'save openai'],
    asks: 'gemini',
    says: 'chatgpt',
  },
  // An AI that only writes is not said to be missing.
  {
    chosen: 'chatgpt',
    since: ['remove openai', 'remove gemini', 'sign out'],
    asks: 'anthropic',
    says: 'chatgpt',
    offers: ['images'],
  },
  // Whoever has topped up its account since finds it there.
  {
    chosen: 'chatgpt',
    since: [...othersGone, 'sign out', 'spend openai', 'sign in', 'sign out'],
    asks: 'openai',
    says: 'chatgpt',
  },
  // Each of those who stand in gives them back to the one before.
  {
    chosen: 'chatgpt',
    since: ['remove anthropic', 'sign out', 'refuse openai', 'take over', 'save openai'],
    asks: 'openai',
    says: 'chatgpt',
  },
  {
    chosen: 'chatgpt',
    since: ['lose the program', 'remove anthropic'],
    asks: 'nobody',
    waitsFor: 'chatgpt',
    offers: ['missing', 'openai'],
  },
  // Its sign-in expired: whether a key is to be billed is for the owner to say.
  {
    chosen: 'chatgpt',
    since: ['refuse chatgpt', 'remove anthropic'],
    asks: 'chatgpt',
    offers: ['signin', 'openai'],
  },
  { chosen: 'chatgpt', since: ['refuse chatgpt', 'take over', 'accept chatgpt'], asks: 'chatgpt' },
  {
    chosen: 'chatgpt',
    since: ['refuse chatgpt', 'choose openai', 'sign in'],
    asks: 'openai',
    stays: 'openai',
  },
  // The key was removed.
  { chosen: 'anthropic', since: ['remove anthropic'], asks: 'chatgpt', says: 'anthropic' },
  { chosen: 'anthropic', since: ['remove anthropic', 'sign out'], asks: 'openai', says: 'anthropic' },
  {
    chosen: 'anthropic',
    since: ['sign out', 'remove anthropic', 'sign in'],
    asks: 'chatgpt',
    says: 'anthropic',
  },
  {
    chosen: 'openai',
    since: ['client writes anthropic', 'sign out', ...allGone, 'save anthropic'],
    asks: 'nobody',
    waitsFor: 'openai',
    offers: ['missing', 'anthropic'],
  },
  {
    chosen: 'anthropic',
    since: ['client writes openai', ...othersGone, 'sign out', 'take over'],
    asks: 'openai',
    says: 'anthropic',
  },
  {
    chosen: 'anthropic',
    since: ['sign out', ...allGone],
    asks: 'nobody',
    waitsFor: 'anthropic',
    offers: ['missing'],
  },
  {
    chosen: 'anthropic',
    since: [...allGone, 'sign out', 'save gemini', 'save openai'],
    asks: 'gemini',
    says: 'anthropic',
  },
  {
    chosen: 'anthropic',
    since: ['remove anthropic', 'choose openai'],
    asks: 'openai',
    says: 'anthropic',
    stays: 'openai',
  },
  // It was refused, or has no credit.
  { chosen: 'anthropic', since: ['refuse anthropic'], asks: 'anthropic', offers: ['key', 'chatgpt'] },
  { chosen: 'anthropic', since: ['refuse anthropic', 'take over', 'remove gemini'], asks: 'chatgpt' },
  { chosen: 'anthropic', since: ['spend anthropic'], asks: 'anthropic', offers: [null, 'chatgpt'] },
  { chosen: 'anthropic', since: ['spend anthropic', 'take over', 'test anthropic'], asks: 'anthropic' },
]

const choose = (choice: object, workspaceId?: string) => apiRequest('ai/preferences', choice, { workspaceId })

/** What a task finds out. */
const refusals = {
  refuse: () => ({ status: 401, code: 'invalid_api_key' }),
  spend: () => ({ status: 429, code: 'insufficient_quota' }),
}

/** With the same requests as the page. */
async function happen(event: Event): Promise<unknown> {
  const words = event.split(' ') as [string, ...Ai[]]
  const [what, who] = [words[0], words.at(-1) as Key]
  switch (what) {
    case 'sign':
      return event === 'sign in' ? world.ai.signIn() : world.ai.signOut()
    case 'lose':
      return world.ai.loseProgram()
    case 'take': {
      const { provider, routing } = substituteFor(await refreshAiSetup())!
      expect(currentSetup().catalog?.preferences?.textProvider, 'unasked').not.toBe(provider.id)
      await handTasksOver(routing)
      return expect(await whoIsAsked()).toBe(provider.id)
    }
    case 'save':
      world.ai.renewKey(who)
      return saveProviderKey(who, FAKE_KEY)
    case 'remove':
      return removeProviderKey(who)
    case 'test':
      world.ai.renewKey(who)
      return testProviderKey(who)
    case 'choose':
      return choose({ textProvider: who })
    case 'client':
      return choose(event.includes('writes') ? { textProvider: who } : { imageProvider: who }, client)
    case 'accept':
      await world.ai.letSignIn()
      await world.ai.use('main')
      return expect.poll(async () => (await refreshAiSetup()).catalog?.preferences?.textProvider).toBe(who)
    default:
      if (event.endsWith('chatgpt')) await world.ai.endSignIn()
      else world.ai.endKey(who, refusals[what as keyof typeof refusals])
      return world.ai.use(brand)
  }
}

async function whoIsAsked(workspaceId = brand): Promise<string> {
  const before = await world.ai.asked()
  await world.ai.use(workspaceId)
  const after = await world.ai.asked()
  return Object.keys(after).find((name) => after[name] !== before[name]) ?? 'nobody'
}

/** What it offers, and all it knows. */
async function lookAtPage() {
  const setup = await refreshAiSetup()
  return { ...setup, offered: [aiObstacle(setup, { images: true }), substituteFor(setup)?.provider.id] }
}

/** Everything is there and works. */
async function mend(): Promise<void> {
  await world.ai.findProgram()
  for (const key of KEYS) await happen(`save ${key}`)
  if (!(await refreshAiSetup()).catalog?.chatgpt?.signedIn) await world.ai.signIn()
}

test('whoever comes first is the choice of a newcomer, who hears of no plan', async () => {
  const state = async () => {
    const { preferences, movedFrom } = (await lookAtPage()).catalog ?? {}
    return [preferences?.textProvider, preferences?.imageProvider, movedFrom]
  }
  await choose({ aiSpeed: 'balanced' })
  await saveProviderKey('elevenlabs', FAKE_KEY)
  expect(await state()).toEqual(['chatgpt', 'chatgpt', null])
  await saveProviderKey('anthropic', FAKE_KEY)
  expect(await state()).toEqual(['anthropic', 'chatgpt', null])
  await saveProviderKey('openai', FAKE_KEY)
  expect(await state()).toEqual(['anthropic', 'openai', null])
  await removeProviderKey('anthropic')
  expect(await state()).toEqual(['openai', 'openai', 'anthropic'])
  await saveProviderKey('anthropic', FAKE_KEY)
  expect(await state()).toEqual(['anthropic', 'openai', null])
  // The next key comes when none is left.
  for (const key of ['openai', 'anthropic']) await removeProviderKey(key)
  await saveProviderKey('openai', FAKE_KEY)
  expect((await state())[0]).toBe('openai')
})

describe('the texts of a brand', () => {
  // Each test exchanges the keys once more, so none is the first brand's.
  beforeAll(mend)
  for (const state of states) {
    const { chosen, draws = 'chatgpt', since, asks, waitsFor = asks } = state
    const { offers = [null], says = null, stays = chosen } = state
    test(`chosen: ${chosen}; ${since.join(', ')}: ${asks} is asked`, async () => {
      setActiveWorkspace({ id: brand, name: '' })
      await mend()
      await choose({ textProvider: 'chatgpt', imageProvider: 'chatgpt' }, client)
      await choose({
        textProvider: chosen,
        textModel: 'my-model',
        visionProvider: chosen,
        imageProvider: draws,
      })
      for (const event of since) await happen(event)

      expect(await whoIsAsked()).toBe(asks)
      const { offered, catalog } = await lookAtPage()
      expect(offered).toEqual([offers[0], offers[1]])
      expect([catalog?.preferences?.textProvider, catalog?.movedFrom]).toEqual([waitsFor, says])

      // Another speed or a model for pictures decides nothing about texts.
      await choose({ aiSpeed: 'thorough', imageModel: 'other' })
      await mend()
      const { preferences } = (await refreshAiSetup()).catalog ?? {}
      expect(preferences?.textProvider).toBe(stays)
      if (stays === chosen) expect(preferences?.textModel).toBe('my-model')
    })
  }
})

test('whoever signs in to ChatGPT and out again has the first brand’s key back, unless it is a client’s by now', async () => {
  setActiveWorkspace()
  await mend()
  await choose({ textProvider: 'openai', imageProvider: 'openai' })
  await choose({ textProvider: 'anthropic', textModel: 'my-model' })
  for (const asks of ['anthropic', 'openai']) {
    await happen('sign in')
    expect(await whoIsAsked('main')).toBe('chatgpt')
    if (asks === 'openai')
      for (const event of ['save anthropic', 'client writes anthropic'] as const) await happen(event)
    await happen('sign out')
    expect(await whoIsAsked('main')).toBe(asks)
  }
})

describe('pictures', () => {
  beforeEach(async () => {
    setActiveWorkspace()
    await mend()
  })
  const draw = () => world.service.request('/api/agent/slide-image', { body: { prompt: 'Ein See' } })

  test('whoever has the free plan hears before they are asked for that it makes none, and keeps the key that does', async () => {
    await world.ai.signIn('free')
    await choose({ textProvider: 'chatgpt', imageProvider: 'chatgpt' })
    const setup = await refreshAiSetup()
    expect([aiObstacle(setup), aiObstacle(setup, { images: true })]).toEqual([null, 'plan'])
    // Nobody who is signed in is told to sign in, either, once the key that made them is gone.
    await choose({ imageProvider: 'openai' })
    await removeProviderKey('openai')
    const left = await lookAtPage()
    expect([left.catalog?.preferences?.imageProvider, ...left.offered]).toEqual(['openai', 'plan', undefined])

    await saveProviderKey('openai', FAKE_KEY)
    await choose({ textProvider: 'gemini', visionProvider: 'gemini', imageProvider: 'openai' })
    await removeProviderKey('anthropic')
    world.ai.endKey('gemini', refusals.spend)
    world.ai.endKey('openai', refusals.spend)
    await world.ai.use('main')
    expect((await lookAtPage()).offered[1]).toBe('chatgpt')
    await happen('take over')
    expect(currentSetup().catalog?.preferences).toMatchObject({
      textProvider: 'chatgpt',
      imageProvider: 'openai',
    })
    // Once that has no credit, either, the free plan is no help.
    await draw()
    expect((await lookAtPage()).offered[1]).toBeUndefined()
    await world.ai.signIn()
  })

  test('a key that is refused for them alone stays named there, though texts are written with it', async () => {
    await choose({ textProvider: 'openai', visionProvider: 'openai', imageProvider: 'openai' })
    const obstacles = async () => {
      const setup = await refreshAiSetup()
      return [aiObstacle(setup), aiObstacle(setup, { images: true })]
    }
    const isPicture = ({ path }: { path: string }) => path.includes('/images/')
    world.ai.endKey('openai', (request) => (isPicture(request) ? refusals.refuse() : 'good'))
    await draw()
    expect(await obstacles()).toEqual(['key', 'key'])
    await world.ai.use('main')
    expect(await obstacles()).toEqual([null, 'key'])
    world.ai.renewKey('openai')
    await draw()
    expect(await obstacles()).toEqual([null, null])

    // One is still being made when the account has no credit for the next texts.
    const { promise: until, resolve: goOn } = Promise.withResolvers<void>()
    world.ai.endKey('openai', (request) => (isPicture(request) ? { status: 200, until } : refusals.spend()))
    const { openai } = await world.ai.asked()
    const drawing = draw()
    await expect.poll(async () => (await world.ai.asked()).openai).toBeGreaterThan(openai ?? 0)
    await world.ai.use('main')
    goOn()
    expect((await drawing).status).toBe(200)
    expect((await lookAtPage()).offered[1]).toBe('chatgpt')
    world.ai.renewKey('openai')
    await world.ai.use('main')
    expect((await lookAtPage()).offered[1]).toBeUndefined()
  })
})

test('whoever takes over the pictures also looks at them where nobody else can', async () => {
  setActiveWorkspace({ id: brand, name: '' })
  await mend()
  // It only writes.
  await world.ask('/api/ai/credentials', { provider: 'deepseek', apiKey: FAKE_KEY })
  await choose({ textProvider: 'deepseek', visionProvider: 'chatgpt', imageProvider: 'chatgpt' })
  for (const event of ['client draws openai', ...othersGone, 'sign out'] as const) await happen(event)
  await handTasksOver(substituteFor(await refreshAiSetup())!.routing)
  expect(currentSetup().catalog?.preferences).toMatchObject({
    textProvider: 'deepseek',
    visionProvider: 'openai',
    imageProvider: 'openai',
  })
  await removeProviderKey('deepseek')
})

test('what a key did that stayed on the old computer can be taken over by the plan', async () => {
  setActiveWorkspace({ id: brand, name: '' })
  await mend()
  await choose({ textProvider: 'openai' })
  const setup = await refreshAiSetup()
  expect(substituteFor(setup)).toBeNull()
  const configured = { ...setup.credentials?.configured, openai: false }
  const onNewComputer = { ...setup, credentials: { ...setup.credentials, configured } }
  expect(substituteFor(onNewComputer)?.provider.id).toBe('chatgpt')
})

type AccountEvent =
  /** The page to sign in is opened, and left. */
  | 'begin'
  | 'connect'
  | 'remove'
  /** On the platform, where nobody tells us. */
  | 'revoke'
  | 'another signs in'
  /** Takes the account that is signed in there now. */
  | 'adopt'
  | 'client connects'
  | 'client removes'

interface AccountState {
  since: readonly AccountEvent[]
  /** Only there. */
  on?: readonly WorldChannel[]
  /** Posts get through with a connected one alone. "Connect" leads there from each. */
  says: 'connected' | 'signed out' | 'not connected'
}

const desktopAccounts = ['tiktok', 'instagram'] as const
/** Who keeps their sign-ins: the desktop program, the service with Google, and the service with keys. */
const oneOfEach = ['tiktok', 'youtube', 'bluesky'] as const
const accountStates: AccountState[] = [
  { since: [], says: 'not connected' },
  { since: ['begin'], on: desktopAccounts, says: 'signed out' },
  { since: ['begin'], on: ['youtube', 'pinterest'], says: 'not connected' },
  { since: ['connect', 'revoke'], says: 'signed out' },
  { since: ['connect', 'another signs in'], on: desktopAccounts, says: 'not connected' },
  { since: ['connect', 'another signs in', 'adopt'], on: desktopAccounts, says: 'connected' },
  { since: ['connect', 'remove'], on: oneOfEach, says: 'not connected' },
  // Each brand has its own sign-in, also to the same account.
  { since: ['client connects'], on: oneOfEach, says: 'not connected' },
  { since: ['connect', 'client connects', 'client removes'], on: oneOfEach, says: 'connected' },
]

test('a keychain that kept back a sign-in for a while holds up no automation afterwards', async () => {
  await world.connect(brand, 'youtube')
  const keychain = join(world.service.data, 'config/keychain')
  await rename(keychain, `${keychain}-locked`)
  expect(await world.use(brand, 'youtube')).toBe(false)
  await rename(`${keychain}-locked`, keychain)
  const { accounts } = await autopilotRunnerApi.youtubeAccounts(brand)
  expect(accounts).toMatchObject([{ connectionState: 'connected' }])
  await world.remove(brand, 'youtube')
})

/** With the account that the brand has chosen, if it has any. */
async function whatIsSaid(owner: string, channel: WorldChannel): Promise<string> {
  const { channels } = await world.ask('/api/api-channels', undefined, owner)
  const { accounts: youtubeAccounts } = await world.ask('/api/youtube-accounts', undefined, owner)
  const { profiles: socialProfiles } = await world.checks(owner)
  const chosen = {
    [channel]:
      channel === 'youtube'
        ? youtubeAccounts[0]?.channelId
        : socialProfiles.find(({ platform }) => platform === channel)?.profileId,
  }
  const { states: known } = projectChannelReadiness(chosen, { socialProfiles, youtubeAccounts })
  const state = channels[channel]?.status ?? known[channel as keyof typeof known]
  if (state === 'connected' || state === CHANNEL_READINESS.CONNECTED) return 'connected'
  return state === 'reauth' || state === CHANNEL_READINESS.LOGGED_OUT ? 'signed out' : 'not connected'
}

for (const { since, on = CHANNELS, says } of accountStates) {
  test.each(on)(`an account on %s: ${since.join(', ') || 'none'}`, async (channel) => {
    const newBrand = async () => (await world.ask('/api/workspaces', { name: 'Loom' })).workspace.id
    const [owner, other] = [await newBrand(), await newBrand()]
    const events: Record<AccountEvent, () => Promise<unknown>> = {
      begin: () => world.beginToConnect(owner, channel),
      connect: () => world.connect(owner, channel),
      remove: () => world.remove(owner, channel),
      revoke: () => world.revoke(owner, channel),
      'another signs in': () => world.signInAs('anna.private', owner, channel as 'tiktok'),
      adopt: () => world.adopt('anna.private', owner, channel as 'tiktok'),
      'client connects': () => world.connect(other, channel),
      'client removes': () => world.remove(other, channel),
    }
    for (const event of since) await events[event]()
    expect(await world.use(owner, channel)).toBe(says === 'connected')
    expect(await whatIsSaid(owner, channel)).toBe(says)
    if (says === 'connected') return
    await world.connect(owner, channel)
    expect([await world.use(owner, channel), await whatIsSaid(owner, channel)]).toEqual([true, 'connected'])
  })
}
