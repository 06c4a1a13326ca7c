import { mkdir, mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { openDocumentStore } from '../../server/core/document-store.ts'
import { installFakeCodex } from '../support/fake-codex.ts'
import { aLibraryPost } from '../support/platforms/tiktok-library.ts'
import {
  openResearchBrowser,
  type ResearchBrowser,
  type ResearchWorld,
  startResearchWorld,
} from '../support/research-world.ts'

const keyword = 'fasting'
const posts = [11, 14, 12].map((number) => aLibraryPost(number, { handle: 'slow.mornings' }))
const campaign = { brand: 'Loma', keyword, benefit: 'Ruhig essen', audience: 'Adults', uncertainty: '' }
/** What the campaign's own worker, which is no part of this program, has set up and begun. */
const run = { id: 'now', token: 'of-the-worker', status: 'claimed', plan: { keyword }, events: [] }
const setUp = { id: 'main', automationId: 'schedule', existingScheduleDecision: 'keep' }

let folder: string
let world: ResearchWorld
let browser: ResearchBrowser
beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'radarez-campaign-'))
  const data = join(folder, 'data')
  await mkdir(data)
  const store = openDocumentStore({ file: join(data, 'library.sqlite') })
  store.put('autopilot', setUp)
  store.put('autopilot-run', { ...run, createdAt: new Date().toISOString() })
  store.close()
  const codex = await installFakeCodex(join(folder, 'codex'), {
    login: 'at-once',
    appServer: [{ answer: JSON.stringify({ campaign }) }],
  })
  const env = { RADAREZ_CODEX_BIN: codex.binary, RADAREZ_AI_STUB: '' }
  world = await startResearchWorld(posts, { data, env })
  browser = await openResearchBrowser(world)
})
afterAll(async () => {
  await browser?.close()
  await world?.stop()
  await rm(folder, { recursive: true, force: true, maxRetries: 5 })
})

test('a campaign’s subject is searched for, and the strongest post becomes its source', async () => {
  const { request } = world.service
  await request('/api/ai/chatgpt', { body: { action: 'login' } })
  await expect
    .poll(async () => (await request('/api/ai/chatgpt')).body.login.status, { timeout: 30_000 })
    .toBe('signed-in')
  const { body } = await request('/api/autopilot/configure', {
    body: { product: 'Loma', autoPublishConsent: true },
  })
  expect(body).toMatchObject({ config: { keyword, enabled: true }, researchQueuedForThisProduct: true })

  const { page } = browser
  await page.getByLabel('Pairing code').fill(await world.pairingCode())
  await page.getByRole('button', { name: 'Connect' }).click()
  await page.getByRole('button', { name: 'Start research' }).click()
  const finished = page.getByText('Research finished. The strongest new results are in Radarez.')
  await finished.waitFor({ timeout: 60_000 })

  const source = await request(`/api/autopilot/${run.id}/source`, {
    body: { token: run.token, jobId: body.researchJobId },
  })
  expect(source.body).toMatchObject({
    reason: 'assigned',
    source: { id: posts[1]!.id, views: posts[1]!.views },
  })
})
