import { request as httpRequest } from 'node:http'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { sendAsDesktop } from '../../../tests/support/desktop-in-page.ts'
import { openStreams } from '../../../tests/support/live-streams.ts'
import { makePost, newTitle } from '../../../tests/support/make-post.ts'
import { HOME_NETWORK } from '../../../tests/support/phone-door.ts'
import { type RunningService, restarted, startService } from '../../../tests/support/start-service.ts'
import { actOnPost } from '../../features/publications/post-actions.ts'
import type { ActivityFeedItem } from '../../kit/status/activity-rows.ts'
import { messageOf } from '../../models/core/app-error.ts'
import type { ListedPublication } from '../../models/publishing/listed-publication.ts'
import { COMPUTER_ONLY, type PostStep, postSteps } from '../../models/publishing/post-steps.ts'
import { initMobileAccess } from './mobile-bridge.ts'

interface State {
  /** What the computer does, one after the other. The phone's order comes after the first. */
  computer: readonly (keyof typeof computer)[]
  /** What the phone reads once its order has ended. */
  says?: string
  /** What it offers for the post then. */
  offers: readonly PostStep[]
}

const CLOSED = 'Öffne Radarez auf deinem Mac, um den Auftrag zu starten.'
const UNSENT = ['send', 'plan', 'again', 'trash'] as const
const OUT = ['look', 'again', 'trash'] as const
const states: State[] = [
  { computer: ['opens', 'takes it', 'sends it'], offers: OUT },
  { computer: ['opens', 'is left by a phone that sleeps', 'takes it', 'sends it'], offers: OUT },
  { computer: ['closes'], says: CLOSED, offers: UNSENT },
  // It still seemed to be there.
  { computer: ['opens', 'closes'], says: CLOSED, offers: UNSENT },
  { computer: ['opens', 'stops it'], says: 'Von dir abgebrochen.', offers: UNSENT },
  { computer: ['opens', 'takes it', 'refuses it'], says: 'Melde dich bei TikTok an.', offers: UNSENT },
  {
    computer: ['opens', 'takes it', 'closes', 'opens', 'gets no order'],
    says: 'Der Mac hat noch kein Ergebnis gemeldet. Prüfe den bestehenden Auftrag; er wird nicht automatisch wiederholt.',
    offers: UNSENT,
  },
  { computer: ['opens', 'takes it', 'has sent it before', 'refuses it'], offers: OUT },
  { computer: ['opens', 'is killed', 'opens', 'takes it', 'sends it'], offers: OUT },
  // Only the computer can stop that.
  { computer: ['opens', 'takes it', 'begins'], offers: [] },
]

let service: RunningService
/** Each signal takes the service's clock further than an open program stays silent. */
const SILENCE_MS = 40_000
let aheadMs = 0
const environment = () => {
  const clock = `const { now } = Date; let ahead = ${aheadMs}
    Date.now = () => now() + ahead
    process.on('SIGUSR2', () => { ahead += ${SILENCE_MS} })`
  const program = `data:text/javascript,${encodeURIComponent(clock)}`
  return { NODE_OPTIONS: `--import=${HOME_NETWORK} --import=${program}` }
}

const ask = async (path: string, body?: object) => {
  const reply = await service.request(`/api/${path}`, { body, locale: 'de' })
  expect(reply.status, JSON.stringify(reply.body)).toBeLessThan(300)
  return reply.body
}

let windows = 0
let taken: { id: string; payload: { publicationId: string }; leaseToken: string }
let sent: string[] = []
const report = (result: object) =>
  ask(`mobile-commands/${taken.id}/result`, { leaseToken: taken.leaseToken, ...result })
const claim = () => ask('mobile-commands/claim', { instanceId: `window-${windows}` })
async function send(): Promise<void> {
  await sendAsDesktop(service, taken.payload, { tiktok: 'published', instagram: 'published' })
  sent.push(taken.payload.publicationId)
}

async function waitingOrder(): Promise<string> {
  const find = async () =>
    (await ask('activity')).items.find(
      ({ kind, unified }: ActivityFeedItem) => kind === 'mobile-command' && unified?.state === 'waiting',
    )
  await expect.poll(find).toBeDefined()
  return (await find()).objectId
}

const computer = {
  async opens() {
    windows += 1
    await ask('mobile-commands/heartbeat', { instanceId: `window-${windows}` })
  },
  async 'gets no order'() {
    expect((await claim()).command).toBeNull()
  },
  async closes() {
    process.kill(service.pid, 'SIGUSR2')
    aheadMs += SILENCE_MS
    await expect.poll(async () => (await ask('mobile-access')).desktopConnected).toBe(false)
  },
  async 'takes it'() {
    taken = (await claim()).command
    expect(taken).not.toBeNull()
  },
  async 'sends it'() {
    await send()
    await report({ result: { status: 'publishing' } })
  },
  async 'is left by a phone that sleeps'() {
    const { now } = Date
    Date.now = () => now() + 900_000
  },
  async begins() {
    await ask(`publications/${taken.payload.publicationId}/desktop-start`, taken.payload)
    await report({ result: { status: 'publishing' } })
  },
  'has sent it before': send,
  'refuses it': () => report({ error: 'Melde dich bei TikTok an.' }),
  async 'stops it'() {
    await ask('activity/stop', { kind: 'mobile-command', id: await waitingOrder() })
  },
  async 'is killed'() {
    service = await restarted(service, environment())
    await findDoor()
  },
}

let door: URL
let cookie = ''
async function findDoor(): Promise<void> {
  door = new URL((await ask('mobile-access')).urls[0])
}

/** Phones come in through their own door. */
function askAsPhone(address: string | URL, { method, headers, body }: RequestInit = {}): Promise<Response> {
  const { pathname, search } = new URL(address, door)
  const answer = Promise.withResolvers<Response>()
  const request = httpRequest(
    {
      ...{ host: '127.0.0.1', port: door.port, path: pathname + search, method },
      headers: {
        ...Object.fromEntries(new Headers(headers)),
        ...{ Host: door.host, Origin: door.origin, Cookie: cookie },
      },
    },
    async (reply) => {
      cookie ||= reply.headers['set-cookie']?.[0]?.split(';')[0] ?? ''
      answer.resolve(new Response(Buffer.concat(await reply.toArray()), { status: reply.statusCode }))
    },
  )
  request.once('error', () => answer.reject(new TypeError('Failed to fetch')))
  request.end(body)
  return answer.promise
}

beforeAll(async () => {
  service = await startService({ env: environment() })
  const { pairingUrl } = await ask('mobile-access', { action: 'enable' })
  await findDoor()
  const { fetch } = globalThis
  vi.stubGlobal('fetch', (address: string | URL, init?: RequestInit) =>
    String(address).startsWith(service.url) ? fetch(address, init) : askAsPhone(address, init),
  )
  openStreams()
  vi.stubGlobal('window', new EventTarget())
  vi.stubGlobal('addEventListener', () => {})
  vi.stubGlobal('document', Object.assign(new EventTarget(), { documentElement: { dataset: {} } }))
  vi.stubGlobal('location', new URL(`${door.origin}/#published-library`))
  vi.stubGlobal('history', { state: null })
  const pairing = { token: new URL(pairingUrl).hash.slice(1) }
  const headers = { 'Content-Type': 'application/json' }
  await askAsPhone('/mobile/pair', { method: 'POST', headers, body: JSON.stringify(pairing) })
  await initMobileAccess()
})
// The phone's page looks after its pairing to the end: what it needs stays there.
afterAll(() => service.stop())

async function read(id: string): Promise<ListedPublication> {
  const { publications } = await (await fetch('/api/publications')).json()
  return publications.find((post: ListedPublication) => post.id === id)
}

/** Lets the phone send it, and answers with what its person reads. */
async function order(id: string, [first, ...others]: State['computer']): Promise<string | undefined> {
  await computer[first!]()
  const told = actOnPost(await read(id), 'send').then(() => undefined, messageOf)
  if (others.length > 0) await waitingOrder()
  for (const moment of others) await computer[moment]()
  return told
}

const rows = states.map((row) => ({ ...row, does: row.computer.join(', ') }))

test.each(rows)('a post that a phone sends to a computer that $does', async ({ computer, says, offers }) => {
  sent = []
  const { post } = await makePost(service, newTitle())

  expect(await order(post.id, computer)).toBe(says)
  const offered = postSteps(await read(post.id)).filter((step) => !COMPUTER_ONLY.has(step))
  expect(offered).toEqual(offers)

  if (offered.includes('send')) await order(post.id, ['opens', 'takes it', 'sends it'])
  if (offered.length > 0) expect(sent).toEqual([post.id])
})

test('a computer whose window nobody looks at, so that its clock strikes once a minute, is there for a phone that wakes up', async () => {
  await computer.opens()
  const { body: news } = await fetch(`${service.url}/api/events?workspaceId=main`)
  await computer.closes()
  const body = JSON.stringify({ requestId: 'woken', method: 'getAccounts' })
  const asked = fetch('/api/mobile-commands', {
    method: 'POST',
    headers: { 'Content-Type': 'application/json' },
    body,
  })
  // What reaches its page wakes it.
  for await (const told of news!) if (String(Buffer.from(told)).includes('"mobile-access"')) break
  await computer.opens()
  expect((await asked).status).toBe(202)
})

test('a computer that shows another brand, in a window that nobody looks at, hears of an order at once', async () => {
  await computer.opens()
  const { workspace } = await ask('workspaces', { name: 'Garden club' })
  const { body: news } = await fetch(`${service.url}/api/events?workspaceId=${workspace.id}`)
  const body = JSON.stringify({
    requestId: 'elsewhere',
    method: 'getAccounts',
    payload: { workspaceId: 'main' },
  })
  const headers = { 'Content-Type': 'application/json' }
  expect((await fetch('/api/mobile-commands', { method: 'POST', headers, body })).status).toBe(202)
  let told = ''
  for await (const frame of news!) {
    told += Buffer.from(frame)
    if (told.includes('"mobile-access"')) break
  }
  expect(told).toContain('"mobile-access"')
  // Later, the phone's next question would have called it.
}, 9000)
