import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { randomNumbers } from '../../../tests/support/any-slide.ts'
import { type FakeCodex, installFakeCodex } from '../../../tests/support/fake-codex.ts'
import { FAKE_KEY, type FakeProviders, startFakeProviders } from '../../../tests/support/fake-providers.ts'
import { type RunningService, startService } from '../../../tests/support/start-service.ts'
import type { AiSetup } from '../../clients/ai-setup.ts'
import { recoveryIn } from '../../models/ai/recovery.ts'
import { aiObstacle } from './ai-obstacle.ts'
import { substituteFor } from './provider-keys.ts'

/** `AI_RUNS=50` for a thorough look, `AI_SEED=7` to see one run again. */
const { AI_RUNS = '1', AI_SEED = '' } = process.env
const seeds = AI_SEED
  ? [Number(AI_SEED)]
  : Array.from({ length: Number(AI_RUNS) }, (_run, index) => index + 1)

const hosts = { openai: 'api.openai.com', anthropic: 'api.anthropic.com' }
type KeyProvider = keyof typeof hosts
const isKeyProvider = (id: string): id is KeyProvider => Object.hasOwn(hosts, id)

const idea = {
  title: 'Brot',
  angle: 'Warm.',
  hook: 'Riechst du das?',
  format: 'How-to',
  recommendedSlideCount: 5,
  whyFits: 'Es ist eine Bäckerei.',
}
const answer = JSON.stringify({
  brandSummary: 'Eine Bäckerei.',
  ideas: [1, 2, 3].map((number) => ({ ...idea, title: `Brot ${number}` })),
})
const lost =
  'Your access token could not be refreshed because your refresh token was already used. Please log out and sign in again.'

let folder: string
let codex: FakeCodex
let fakes: FakeProviders
let service: RunningService
/** Keys that their provider no longer takes. */
const revoked = new Set<string>()
beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'ai-connections-'))
  codex = await installFakeCodex(folder)
  fakes = await startFakeProviders()
  fakes.answer = answer
  fakes.behave = ({ host }) => (revoked.has(host) ? { status: 401, code: 'invalid_api_key' } : 'good')
  const route = fileURLToPath(new URL('../../../tests/support/route-providers.ts', import.meta.url))
  service = await startService({
    env: {
      RADAREZ_CODEX_BIN: codex.binary,
      RADAREZ_AI_STUB: '',
      FAKE_PROVIDERS: fakes.url,
      NODE_OPTIONS: `--import=${route}`,
    },
  })
})
afterAll(async () => {
  await service.stop()
  await fakes.stop()
  await rm(folder, { recursive: true, force: true })
})

const chatgpt = (body?: object) => service.request('/api/ai/chatgpt', { body })
async function signIn(plan = 'plus'): Promise<void> {
  await codex.behave({ plan, appServer: [{ answer }] })
  await chatgpt({ action: 'login' })
  await vi.waitFor(async () => expect((await chatgpt()).body.login.status).toBe('signed-in'), 20_000)
}
const revokeSignIn = () => codex.behave({ appServer: [{ error: lost }], exec: [{ error: lost }] })
async function saveKey(provider: KeyProvider): Promise<void> {
  revoked.delete(hosts[provider])
  const body = { provider, apiKey: FAKE_KEY, validate: true }
  expect((await service.request('/api/ai/credentials', { body })).body.valid).toBe(true)
}
const removeKey = (provider: KeyProvider) =>
  service.request('/api/ai/credentials', { body: { provider, action: 'remove' } })

const steps: Record<string, () => unknown> = {
  'sign in': () => signIn(),
  'sign out': () => chatgpt({ action: 'logout' }),
  'end the sign-in at ChatGPT': revokeSignIn,
  'save a key of OpenAI': () => saveKey('openai'),
  'save a key of Anthropic': () => saveKey('anthropic'),
  'remove the key of OpenAI': () => removeKey('openai'),
  'remove the key of Anthropic': () => removeKey('anthropic'),
  'end the key at OpenAI': () => revoked.add(hosts.openai),
  'end the key at Anthropic': () => revoked.add(hosts.anthropic),
}

/** Asks the AI for a brand, and what the screens say of it then. */
async function look(workspace: string) {
  const body = { brand: 'Brot', benefit: workspace, regenerate: true }
  const { body: job } = await service.request('/api/studio/ideas', { body, workspace })
  const [{ body: catalog }, { body: credentials }, { body: card }, { body: activity }] = await Promise.all([
    service.request('/api/ai/providers', { workspace }),
    service.request('/api/ai/credentials', { workspace }),
    chatgpt(),
    service.request('/api/activity', { workspace }),
  ])
  const setup = { providers: 'ready', keys: 'ready', catalog, credentials } as AiSetup
  const row = activity.items.find(({ objectId }: { objectId: string }) => objectId === job.id)
  // On a busy computer, the program may not say in time whether it is signed in.
  if (!card.unverified) {
    expect([catalog.chatgpt.signedIn, credentials.configured.chatgpt]).toEqual([card.signedIn, card.signedIn])
  }
  // The settings name a provider that is gone only while it is.
  expect(credentials.configured[catalog.movedFrom]).not.toBe(true)
  return {
    works: job.status === 'completed',
    obstacle: aiObstacle(setup),
    recovery: recoveryIn(row?.unified),
    error: String(job.error),
    provider: String(catalog.preferences.textProvider),
    isConnected: Object.values(credentials.configured).includes(true),
    substitute: substituteFor(setup),
  }
}

test('whatever is connected, ended and removed, every screen says the same, and one step leads to working again', {
  timeout: 600_000,
}, async () => {
  const { body } = await service.request('/api/workspaces', { body: { name: 'Bakery' } })
  const brands = ['main', body.workspace.id]
  // One of them has chosen for itself.
  await service.request('/api/ai/preferences', { body: { textProvider: 'openai' }, workspace: brands[1] })
  for (const seed of seeds) {
    const random = randomNumbers(seed)
    const log: string[] = []
    for (let count = 0; count < 14; count += 1) {
      const [name = '', step] = Object.entries(steps)[Math.floor(random() * Object.keys(steps).length)] ?? []
      log.push(name)
      await step?.()
      for (const brand of brands) {
        const told = `seed ${seed}, ${brand === 'main' ? 'first' : 'second'} brand after: ${log.join(', ')}`
        let seen = await look(brand)
        const { works, obstacle, recovery, isConnected, substitute, error } = seen
        expect({ works: obstacle === null, asks: recovery !== null }, `${told}: ${error}`).toEqual({
          works,
          asks: !works,
        })
        if (works) continue
        // With anything connected, nobody is told to connect something first.
        if (isConnected) expect(obstacle, told).not.toBe('missing')
        if (substitute && random() < 0.5) {
          log.push(`hand over to ${substitute.provider.id}`)
          await service.request('/api/ai/preferences', { body: substitute.routing, workspace: brand })
          seen = await look(brand)
          expect(seen.provider, told).toBe(substitute.provider.id)
          // Nobody may have known yet that this one is gone, too.
          if (seen.works) continue
        }
        if (seen.obstacle === 'key' && isKeyProvider(seen.provider)) await saveKey(seen.provider)
        else await signIn()
        log.push(`cure (${seen.obstacle})`)
        expect(await look(brand), `${told}, then the cure for ${seen.obstacle}`).toMatchObject({
          works: true,
          obstacle: null,
        })
      }
    }
  }
})

test('what a lost plan did goes to a key, and back to the plan as soon as it is signed in', async () => {
  await signIn()
  await removeKey('anthropic')
  const { body } = await service.request('/api/workspaces', { body: { name: 'Kiln' } })
  const workspace = body.workspace.id
  const tasksOf = async () => {
    const { textProvider, imageProvider } = (await service.request('/api/ai/providers', { workspace })).body
      .preferences
    return [textProvider, imageProvider]
  }
  await saveKey('openai')
  const mixed = { textProvider: 'chatgpt', imageProvider: 'openai' }
  await service.request('/api/ai/preferences', { body: mixed, workspace })
  for (const alsoWithoutKey of [false, true]) {
    if (alsoWithoutKey) await removeKey('openai')
    await chatgpt({ action: 'logout' })
    if (alsoWithoutKey) await saveKey('openai')
    expect(await tasksOf()).toEqual(['openai', 'openai'])
    // Another speed chooses no provider.
    await service.request('/api/ai/preferences', { body: { aiSpeed: 'balanced' }, workspace })
    await signIn()
    expect((await tasksOf())[0]).toBe('chatgpt')
  }
  for (const untilPlanIsBack of [true, false]) {
    await revokeSignIn()
    await look(workspace)
    const body = { textProvider: 'openai', untilPlanIsBack }
    await service.request('/api/ai/preferences', { body, workspace })
    await signIn()
    expect((await tasksOf())[0]).toBe(untilPlanIsBack ? 'chatgpt' : 'openai')
  }
})

test('whoever has the free plan hears before pictures are asked for that it makes none', async () => {
  await signIn('free')
  const preferences = { textProvider: 'chatgpt', imageProvider: 'chatgpt' }
  await service.request('/api/ai/preferences', { body: preferences })
  const [{ body: catalog }, { body: credentials }] = await Promise.all([
    service.request('/api/ai/providers'),
    service.request('/api/ai/credentials'),
  ])
  const setup = { providers: 'ready', keys: 'ready', catalog, credentials } as AiSetup
  expect([aiObstacle(setup), aiObstacle(setup, { images: true })]).toEqual([null, 'plan'])
})
