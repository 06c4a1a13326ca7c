import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { APP_PASSWORD, PINTEREST_SCOPES, startApiPlatforms } from '../../../tests/support/api-platforms.ts'
import { freePort } from '../../../tests/support/free-port.ts'
import { openDocumentStore } from '../../core/document-store.ts'
import type { Keychain } from '../../core/secure-credentials.ts'
import { adapterOf, createApiChannelConnections } from './channel-connections.ts'

let platforms: Awaited<ReturnType<typeof startApiPlatforms>>
let store: ReturnType<typeof openDocumentStore>
let connections: ReturnType<typeof createApiChannelConnections>
let secrets: Map<string, string>
let clock: number

beforeEach(async () => {
  platforms = await startApiPlatforms()
  store = openDocumentStore({ file: ':memory:' })
  secrets = new Map()
  clock = Date.parse('2026-12-01T12:00:00Z')
  const keychain = (account: string): Keychain => ({
    get: async () => secrets.get(account) ?? '',
    set: async (secret) => Boolean(secrets.set(account, secret)) as true,
    remove: async () => {
      secrets.delete(account)
      return true
    },
  })
  const ports = { pinterest: await freePort(), linkedin: await freePort() }
  const { fetchImpl } = platforms
  const options = { store, keychain, fetchImpl, ports, now: () => clock }
  connections = createApiChannelConnections({ ...options, answerLimitMs: 1000 })
})
afterEach(async () => {
  store.close()
  await platforms.stop()
})

const keys = { clientId: 'app-1234', clientSecret: 'secret-1' }
const begin = (fields: object = keys) =>
  connections.begin({ workspaceId: 'main', channel: 'pinterest', ...fields })

/** What the browser does after the user has answered on the platform's page. */
function comeBack({ authorizationUrl, redirectUri }: Awaited<ReturnType<typeof begin>>, query: object) {
  const state = new URL(authorizationUrl).searchParams.get('state') ?? ''
  return fetch(`${redirectUri}?${new URLSearchParams({ state, ...query })}`)
}
const ended = (id: string) =>
  vi.waitFor(() => {
    const flow = connections.flowStatus(id, 'main')
    expect(flow?.status).toMatch(/connected|error|cancelled/)
    return flow
  })
const pinterest = () => connections.state('main').pinterest

async function signIn() {
  const flow = await begin()
  // Any website can send the browser here.
  expect((await comeBack(flow, { state: 'x', error: 'access_denied' })).status).toBe(400)
  expect((await comeBack(flow, { code: 'ok' })).status).toBe(200)
  expect(await ended(flow.id)).toMatchObject({ status: 'connected', error: null })
}

test('on another computer, whose keychain lacks the sign-in, the channel asks for it before somebody posts; back at home it still works', async () => {
  await signIn()
  const onceFound = async (get: () => Promise<string>) => {
    const elsewhere = createApiChannelConnections({ store, keychain: () => ({ get }) as Keychain })
    await elsewhere.findLost()
    return elsewhere.state('main').pinterest
  }
  expect(await onceFound(() => Promise.reject(new Error('locked')))).toMatchObject({ status: 'connected' })
  // Nor does it offer to use the keys of the own app again.
  expect(await onceFound(async () => '')).toMatchObject({ status: 'reauth', clientIdHint: '' })
  await connections.findLost()
  expect(pinterest()).toMatchObject({ status: 'connected', clientIdHint: '…1234' })
})

test('an own Pinterest app is connected, keeps its board and needs no typing the next time', async () => {
  await signIn()
  connections.setBoard({ workspaceId: 'main', boardId: '5', boardName: 'Herbst' })
  // All that was asked for is granted, unsaid.
  platforms.state.pinterest.scope = ''
  const again = await begin({})
  await comeBack(again, { code: 'ok' })
  expect(await ended(again.id)).toMatchObject({ status: 'connected' })
  expect(pinterest()).toMatchObject({
    status: 'connected',
    accountId: '77',
    clientIdHint: '…1234',
    boardId: '5',
  })
  expect(secrets.size).toBe(1)
  expect(JSON.stringify([pinterest(), store.list('api-channel-connection')])).not.toMatch(
    /secret-1|pin-\d|renew/,
  )

  expect(await connections.disconnect('main', 'pinterest')).toMatchObject({ status: 'not-connected' })
  expect(secrets.size).toBe(0)
  await expect(begin({})).rejects.toMatchObject({ code: 'client-id' })
})

const endings = [
  { name: 'a refusal by the user', query: { error: 'access_denied' }, page: 200, ends: 'denied' },
  { name: 'an answer without a code', query: {}, page: 200, ends: 'callback' },
  { name: 'a code that the platform refuses', query: { code: 'old' }, page: 200, ends: 'exchange' },
]
test.for(endings)('$name connects nothing', async ({ query, page, ends }) => {
  const flow = await begin()
  expect((await comeBack(flow, query)).status).toBe(page)
  expect(await ended(flow.id)).toMatchObject({ error: ends })
  expect(connections.flowStatus(flow.id, 'acme')).toBeNull()
  expect([pinterest()?.status, secrets.size]).toEqual(['not-connected', 0])
})

test('missing permissions are named and nothing is stored', async () => {
  platforms.state.pinterest.scope = 'boards:read,pins:read'
  const flow = await begin()
  await comeBack(flow, { code: 'ok' })
  const missingScopes = ['boards:write', 'pins:write', 'user_accounts:read']
  expect(await ended(flow.id)).toMatchObject({ error: 'scopes', missingScopes })
  expect(secrets.size).toBe(0)
  platforms.state.pinterest.scope = PINTEREST_SCOPES
})

test('an app that was never given a permission is told which one, not that somebody has cancelled', async () => {
  const flow = await begin({ ...keys, channel: 'linkedin' })
  await comeBack(flow, {
    error: 'unauthorized_scope_error',
    error_description: 'Scope &quot;w_member_social&quot; is not authorized for your application',
  })
  expect(await ended(flow.id)).toMatchObject({
    status: 'error',
    error: 'app-scopes',
    missingScopes: ['w_member_social'],
  })
})

test('a second sign-in takes the place of the waiting one', async () => {
  const first = await begin()
  const second = await begin()
  expect(connections.flowStatus(first.id, 'main')).toMatchObject({ status: 'cancelled', error: 'replaced' })
  expect(connections.cancel(second.id, 'main')).toMatchObject({ status: 'cancelled', error: 'user' })
  // Whoever still allows it in their browser reads that it has ended, and can begin again.
  expect(await (await comeBack(second, { code: 'ok' })).text()).toContain('Start it again in Radarez.')
  // Later, too, after another channel was connected.
  clock += 601_000
  await begin({ ...keys, channel: 'linkedin' })
  await signIn()
})

test('whoever cancels while the platform still says who allowed it keeps the account before, also from another brand', async () => {
  await signIn()
  platforms.state.pinterestId = '88'
  let answer = () => {}
  const answered = new Promise<void>((resolve) => {
    answer = resolve
  })
  platforms.disturb('v5/user_account', answered)
  const asked = platforms.calls.length
  const flow = await begin()
  await comeBack(flow, { code: 'ok' })
  await vi.waitFor(() => expect(platforms.calls.slice(asked)).toHaveLength(2))
  expect(connections.cancel(flow.id, 'acme')).toBeNull()
  answer()
  platforms.calm()
  // The next one is the last word.
  platforms.state.pinterestId = '77'
  await signIn()
  expect([pinterest()?.accountId, secrets.size]).toEqual(['77', 1])
  expect(connections.flowStatus(flow.id, 'main')).toMatchObject({ status: 'cancelled', error: 'user' })
})

test('an expired token is renewed once, however many ask', async () => {
  await signIn()
  clock += 3_600_000
  const all = await Promise.all([1, 2, 3].map(() => connections.access('main', 'pinterest')))
  expect(new Set(all.map(({ token }) => token?.accessToken))).toEqual(new Set(['pin-3']))
  expect(platforms.calls.filter((call) => call.endsWith('/oauth/token'))).toHaveLength(2)

  clock += 3_600_000
  for (const [trouble, said] of [
    ['cut-before', 'Keine Verbindung zur Plattform'],
    [{ status: 429 }, 'bremst gerade'],
    [{ status: 503 }, 'gerade nicht erreichbar'],
  ] as const) {
    platforms.disturb('/oauth/token', trouble)
    await expect(connections.access('main', 'pinterest')).rejects.toThrow(said)
  }
  expect(pinterest()?.status).toBe('connected')
  platforms.disturb('/oauth/token', { status: 400, body: { error: 'invalid_grant' } })
  await expect(connections.access('main', 'pinterest')).rejects.toMatchObject({ code: 'reauth' })
  expect(pinterest()?.status).toBe('reauth')
})

test('the boards are read with a sign-in that is renewed, or asks for another', async () => {
  await signIn()
  platforms.endAccess()
  expect(await connections.boards('main')).toMatchObject([{ id: '5', name: 'Rezepte' }])
  platforms.revoke('pinterest')
  await expect(connections.boards('main')).rejects.toMatchObject({ code: 'login' })
  expect(pinterest()?.status).toBe('reauth')
})

test('boards that Pinterest lists on its further pages can be chosen, too', async () => {
  const first = { items: [{ id: '4', name: 'Brot' }], bookmark: 'next' }
  const last = { items: [{ id: '5', name: 'Rezepte' }], bookmark: null }
  const fetchImpl = async (address: string) =>
    Response.json(new URL(address).searchParams.get('bookmark') === 'next' ? last : first)
  const boards = await adapterOf('pinterest').listBoards?.({ token: 'pin-1', fetchImpl })
  expect(boards).toMatchObject([{ name: 'Brot' }, { name: 'Rezepte' }])
})

test('who disconnects during a renewal stays disconnected', async () => {
  await signIn()
  clock += 3_600_000
  const answer = Promise.withResolvers<void>()
  platforms.disturb('/oauth/token', answer.promise)
  const access = connections.access('main', 'pinterest')
  const asked = () => platforms.calls.filter((call) => call.endsWith('/oauth/token'))
  await vi.waitFor(() => expect(asked()).toHaveLength(2))
  await connections.disconnect('main', 'pinterest')
  answer.resolve()
  await expect(access).rejects.toMatchObject({ code: 'reauth' })
  expect([pinterest()?.status, secrets.size]).toEqual(['not-connected', 0])
})

const logins = [
  { login: { identifier: ' ', appPassword: APP_PASSWORD }, code: 'bluesky-input', asks: 0 },
  {
    login: { identifier: 'anna.bsky.social', appPassword: 'hunter2' },
    code: 'bluesky-app-password',
    asks: 0,
  },
  {
    login: { identifier: 'a', appPassword: APP_PASSWORD, service: 'http://x' },
    code: 'bluesky-input',
    asks: 0,
  },
  { login: { identifier: 'otto.bsky.social', appPassword: APP_PASSWORD }, code: 'login', asks: 1 },
]
test.for(logins)('a Bluesky login is refused as $code', async ({ login, code, asks }) => {
  await expect(connections.connectBluesky({ workspaceId: 'main', ...login })).rejects.toMatchObject({ code })
  expect([platforms.calls.length, secrets.size]).toEqual([asks, 0])
})

test.each([
  // As the apps of Bluesky copy it, between marks of writing direction.
  '\u202a@Anna.bsky.social\u202c',
  'anna',
  '@anna ',
])('the Bluesky handle %j is understood', async (identifier) => {
  const login = { workspaceId: 'main', identifier, appPassword: APP_PASSWORD }
  expect(await connections.connectBluesky(login)).toMatchObject({ handle: 'anna.bsky.social' })
  const { credentials } = await connections.access('main', 'bluesky')
  expect(credentials).toMatchObject({ identifier: 'anna.bsky.social' })
})

test('a platform that never answers is named before the page gives up', async () => {
  platforms.disturb('createSession', 'silent-after')
  const login = { identifier: 'anna.bsky.social', appPassword: APP_PASSWORD }
  await expect(connections.connectBluesky({ workspaceId: 'main', ...login })).rejects.toMatchObject({
    code: 'network',
  })
  expect(secrets.size).toBe(0)
})
