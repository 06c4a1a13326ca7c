import { afterAll, beforeAll, expect, test } from 'vitest'
import type { AutomationFields } from '../../src/models/planning/automation.ts'
import { type RunningService, startService } from '../../tests/support/start-service.ts'

let service: RunningService
beforeAll(async () => {
  service = await startService()
})
afterAll(() => service.stop())

const settings = (body: object, workspace = 'main') =>
  service.request('/api/settings', { body, workspace, locale: 'de' })

test('a fresh library has one brand, which follows the interface language', async () => {
  const { body } = await service.request('/api/workspaces')
  expect(body).toMatchObject({
    defaultWorkspaceId: 'main',
    workspaces: [{ id: 'main', name: 'My brand', contentLanguage: 'auto' }],
  })
  const state = await service.request('/api/state', { locale: 'de' })
  expect(state.body.settings).toMatchObject({ accent: '#6239ff', aiProvider: 'chatgpt', language: 'de' })
})

test('brands are made, renamed and listed by name behind the first one', async () => {
  const made = await service.request('/api/workspaces', { body: { name: 'Zebra' } })
  expect(made).toMatchObject({ status: 201, body: { workspace: { name: 'Zebra', brand: 'Zebra' } } })
  const { id } = made.body.workspace
  const renamed = await service.request('/api/workspaces', { body: { id, name: 'Aal' } })
  expect(renamed).toMatchObject({ status: 200, body: { workspace: { id, name: 'Aal', brand: 'Aal' } } })
  expect(renamed.body.workspaces.map((brand: { name: string }) => brand.name)).toEqual(['My brand', 'Aal'])
  // As the assistant does it.
  const again = await service.request('/api/workspaces', { body: { id, brand: 'Hof Aal', cta: 'Komm' } })
  expect(again.body.workspace).toMatchObject({ name: 'Hof Aal', brand: 'Hof Aal', cta: 'Komm' })
  for (const body of [{ id: '../x', name: 'A' }, { name: '  ' }]) {
    expect((await service.request('/api/workspaces', { body })).status).toBe(400)
  }
})

test("an automation goes on with its brand's new name and description, and keeps what its owner wrote", async () => {
  const workspace = 'luna'
  await service.request('/api/workspaces', { body: { id: workspace, name: 'Luna' } })
  const automation = {
    channels: ['tiktok'],
    look: { templateIds: ['slow-mornings'] },
    slideCount: 4,
    schedule: { times: ['09:00'], weekdays: [1], timezone: 'UTC' },
    paused: true,
  }
  const make = (name: string, text: string, theme: string) => {
    const body = { ...automation, name, cta: { enabled: true, text }, topics: { mode: 'ai', theme } }
    return service.request('/api/automations', { body, workspace })
  }
  await make('as it was offered', 'Mehr in Luna', 'Luna')
  await make('own words', 'Mehr in Luna Park', 'Luna und Mond')
  const wishes = async () => {
    const { automations } = (await service.request('/api/automations', { workspace })).body
    const named = automations.map(({ name, cta, topics }: AutomationFields) => [
      name,
      [cta.text, topics.theme],
    ])
    return Object.fromEntries(named)
  }
  // As phones complete it.
  await settings({ brand: 'Café Luna ' }, workspace)
  expect(await wishes()).toEqual({
    'as it was offered': ['Mehr in Café Luna', 'Café Luna'],
    'own words': ['Mehr in Luna Park', 'Luna und Mond'],
  })
  await service.request('/api/workspaces', { body: { id: workspace, name: 'Sol' } })
  expect(await wishes()).toMatchObject({ 'as it was offered': ['Mehr in Sol', 'Sol'] })
  // It was offered the name for want of a description, and takes as much of one as it can.
  const benefit = `Frischer Kaffee,\n${'jeden Morgen geröstet, '.repeat(20)}`
  await settings({ benefit }, workspace)
  expect((await wishes())['as it was offered'][1]).toMatch(/^Frischer Kaffee, jeden Morgen/)
  await make('about what it does', 'Mehr in Sol', benefit.slice(0, 300))
  await settings({ benefit: 'Tee aus Assam' }, workspace)
  expect(await wishes()).toEqual({
    'as it was offered': ['Mehr in Sol', 'Tee aus Assam'],
    'about what it does': ['Mehr in Sol', 'Tee aus Assam'],
    'own words': ['Mehr in Luna Park', 'Luna und Mond'],
  })
})

test('settings of one brand never touch another', async () => {
  await service.request('/api/workspaces', { body: { id: 'acme', name: 'Acme' } })
  const main = (await service.request('/api/state')).body.settings
  const saved = await settings({ brand: 'Acme Tee', aiProvider: 'Anthropic', topics: 'Tee, Ruhe' }, 'acme')
  expect(saved.body).toMatchObject({
    brand: 'Acme Tee',
    aiProvider: 'anthropic',
    aiModel: 'claude-haiku-5-5',
    topics: ['Tee', 'Ruhe'],
    workspace: { id: 'acme', name: 'Acme Tee' },
  })
  expect((await service.request('/api/state')).body.settings).toEqual(main)
})

test('what can not be saved is said, and nothing is', async () => {
  const before = (await service.request('/api/state')).body.settings
  const refused = [
    { body: { aiProvider: 'other' }, says: 'Unbekannter AI-Provider.' },
    { body: { aiModel: 'gpt-1' }, says: 'Dieses Modell ist für den gewählten Anbieter nicht verfügbar.' },
    {
      body: { brand: 'Neu', logo: '/media/00000000-0000-0000-0000-000000000000.png' },
      says: 'Das Logo ist nicht mehr vorhanden. Analysiere die Website erneut.',
    },
  ]
  for (const { body, says } of refused) {
    expect(await settings(body)).toMatchObject({ status: 400, body: { error: says } })
  }
  expect((await service.request('/api/state')).body.settings).toEqual(before)
})

test('a logo whose file is gone keeps nobody from changing the rest of the brand', async () => {
  const logo = '/media/00000000-0000-0000-0000-000000000000.png'
  await service.request('/api/workspaces', { body: { id: 'faceless', name: 'Faceless', logo } })
  const { body } = await settings({ brand: 'Renamed', logo }, 'faceless')
  expect(body).toMatchObject({ brand: 'Renamed', logo })
})

test('a brand takes its own records along in an export', async () => {
  await service.request('/api/drafts', { body: { id: 'a', slides: [{ title: 'A' }] } })
  await service.request('/api/drafts', { body: { id: 'b', slides: [{ title: 'B' }] }, workspace: 'acme' })
  const { body } = await service.request('/api/export', { workspace: 'acme' })
  expect(body).toMatchObject({ schemaVersion: 1, workspaceId: 'acme', drafts: [{ id: 'b' }], posts: [] })
  expect(JSON.stringify(body)).not.toContain('token')
})

test('an exported library can be taken in by another brand, whole or not at all', async () => {
  const url = 'https://www.tiktok.com/@maker/photo/7123456789'
  const library = {
    accounts: Array.from({ length: 501 }, (_, n) => ({ handle: `maker${n}` })),
    posts: [{ url, caption: 'Hallo', raw: { researchJobId: 'j1' } }],
  }
  const take = (body: object, workspace = 'main') => service.request('/api/import', { body, workspace })
  expect(await take(library)).toMatchObject({ status: 200, body: { accounts: 500, posts: 1 } })
  const { body: exported } = await service.request('/api/export')
  expect(await take(exported, 'acme')).toMatchObject({ status: 200, body: { accounts: 500, posts: 1 } })
  for (const workspace of ['main', 'acme']) {
    const { posts, accounts } = (await service.request('/api/export', { workspace })).body
    expect(posts).toMatchObject([{ url, caption: 'Hallo', raw: { researchJobIds: ['j1'] } }])
    expect(accounts).toHaveLength(500)
  }

  expect((await take({ drafts: [] })).status).toBe(400)
  const damaged = {
    accounts: [{ handle: 'new' }],
    posts: [library.posts[0], { url: 'https://evil.example' }],
  }
  expect(await take(damaged)).toMatchObject({ status: 400, body: { refused: { list: 'posts', index: 1 } } })
  const { accounts } = (await service.request('/api/export')).body
  expect(accounts).not.toContainEqual(expect.objectContaining({ handle: 'new' }))
})

test('an older export brings no number back that was read anew since', async () => {
  const url = 'https://www.tiktok.com/@slowmaker/photo/7123456700'
  const library = (observedAt: string | undefined, count: number) => ({
    accounts: [{ handle: 'slowmaker', followers: count, observedAt }],
    posts: [{ url, likes: count, observedAt }],
  })
  const take = (body: object, workspace = 'main') => service.request('/api/import', { body, workspace })
  await take(library('2026-01-01T00:00:00.000Z', 10))
  await take(library(undefined, 500))
  await take(library('2026-01-01T00:00:00.000Z', 10), 'acme')
  for (const workspace of ['main', 'acme']) {
    const { posts, accounts } = (await service.request('/api/export', { workspace })).body
    expect(posts).toContainEqual(expect.objectContaining({ url, likes: 500 }))
    expect(accounts).toContainEqual(expect.objectContaining({ id: 'slowmaker', followers: 500 }))
  }
})
