import { afterEach, beforeEach, expect, test, vi } from 'vitest'

interface Request {
  answer: (
    ...publications: {
      id: string
      status?: string
      channels?: object
      accountTargets?: object
      planned?: object
    }[]
  ) => Promise<void>
  fail: (message: string) => Promise<void>
}

let requests: Request[]
let page: EventTarget & { hidden: boolean }

const settle = () => vi.advanceTimersByTimeAsync(0)
const idsOf = (list: readonly { id: string }[]) => list.map(({ id }) => id).join()

beforeEach(() => {
  requests = []
  page = Object.assign(new EventTarget(), { hidden: false })
  vi.useFakeTimers()
  vi.resetModules()
  vi.stubGlobal('document', page)
  vi.stubGlobal('window', Object.assign(new EventTarget(), { document: page }))
  vi.stubGlobal('fetch', () => {
    const { promise, resolve } = Promise.withResolvers<Response>()
    async function reply(body: object, status = 200): Promise<void> {
      resolve(Response.json(body, { status }))
      await settle()
    }
    requests.push({
      answer: (...publications) => reply({ publications }),
      fail: (error) => reply({ error }, 500),
    })
    return promise
  })
})
afterEach(() => {
  vi.unstubAllGlobals()
  vi.useRealTimers()
})

const load = () => import('./publication-history-client.ts')

test('an answer from before a change is thrown away, and everybody gets the newer list', async () => {
  const { invalidatePublicationHistory, readPublicationHistory } = await load()
  const first = readPublicationHistory()
  const together = readPublicationHistory()
  await settle()
  expect(requests).toHaveLength(1)
  invalidatePublicationHistory()
  const later = readPublicationHistory()
  await settle()
  await requests[1]?.answer({ id: 'new' })
  await requests[0]?.answer({ id: 'old' })
  const lists = await Promise.all([first, together, later, readPublicationHistory()])
  expect(lists.map(idsOf)).toEqual(['new', 'new', 'new', 'new'])
  expect(requests).toHaveLength(2)
})

test('many wishes for news during one request end in a single further one', async () => {
  const { refreshPublicationHistory, subscribePublicationHistory } = await load()
  const heard: string[] = []
  subscribePublicationHistory({
    listener: ({ value, error }) => heard.push(value ? idsOf(value) : String(error)),
  })
  await settle()
  const wishes = [1, 2, 3].map(() => refreshPublicationHistory())
  await requests[0]?.answer({ id: 'a' })
  expect(requests).toHaveLength(2)
  await requests[1]?.answer({ id: 'b' })
  expect((await Promise.all(wishes)).map(idsOf)).toEqual(['b', 'b', 'b'])
  expect(heard).toEqual(['a', 'b'])
})

test('a running publication is asked for every two seconds, a settled one every thirty, a hidden page never', async () => {
  const { subscribePublicationHistory } = await load()
  const end = subscribePublicationHistory({ listener: () => {} })
  await settle()
  await requests[0]?.answer({ id: 'a', status: 'publishing' })
  await vi.advanceTimersByTimeAsync(2000)
  expect(requests).toHaveLength(2)
  await requests[1]?.answer({ id: 'a', status: 'published' })
  await vi.advanceTimersByTimeAsync(29_000)
  expect(requests).toHaveLength(2)

  page.hidden = true
  await vi.advanceTimersByTimeAsync(60_000)
  expect(requests).toHaveLength(2)
  page.hidden = false
  page.dispatchEvent(new Event('visibilitychange'))
  window.dispatchEvent(new Event('focus'))
  await settle()
  expect(requests).toHaveLength(3)

  end()
  await requests[2]?.answer({ id: 'a', status: 'publishing' })
  await vi.advanceTimersByTimeAsync(60_000)
  expect(requests).toHaveLength(3)
})

/** The service's stream of changes. */
function followService() {
  let stream = new EventTarget()
  class Stream extends EventTarget {
    constructor() {
      super()
      stream = this
    }
    close() {}
  }
  vi.stubGlobal('EventSource', Stream)
  return (frame: string, news: object = {}) =>
    stream.dispatchEvent(
      new MessageEvent(frame, { data: JSON.stringify({ bootId: 'b', publicationRevision: 1, ...news }) }),
    )
}

test('what changed before the service greets a slow page is read then, not half a minute later', async () => {
  const say = followService()
  const { subscribePublicationHistory } = await load()
  subscribePublicationHistory({ listener: () => {} })
  await settle()
  await requests[0]?.answer({ id: 'a', status: 'published' })
  await vi.advanceTimersByTimeAsync(3000)
  say('hello')
  await settle()
  expect(requests).toHaveLength(2)
})

test('of a brand that is not open nobody tells, so it is asked for every half minute', async () => {
  const say = followService()
  const { subscribePublicationHistory } = await load()
  subscribePublicationHistory({ workspaceId: 'other', listener: () => {} })
  say('hello')
  await settle()
  await requests[0]?.answer({ id: 'a', status: 'blocked' })
  await vi.advanceTimersByTimeAsync(31_000)
  expect(requests).toHaveLength(2)
})

const changes = [
  { kind: 'draft', status: 'scheduled', asksAgain: true },
  { kind: 'draft', status: 'blocked', asksAgain: true },
  { kind: 'video-project', status: 'ready', asksAgain: true },
  { kind: 'video-project', status: 'published', asksAgain: false },
]
test.each(changes)(
  '$kind changed elsewhere: a $status post is asked for again: $asksAgain',
  async (change) => {
    const say = followService()
    const { subscribePublicationHistory } = await load()
    subscribePublicationHistory({ listener: () => {} })
    say('hello')
    await settle()
    await requests[0]?.answer({ id: 'a', status: change.status })
    for (let save = 0; save < 3; save++) say('change', { kinds: [change.kind] })
    await vi.advanceTimersByTimeAsync(3000)
    expect(requests).toHaveLength(change.asksAgain ? 2 : 1)
  },
)

test('a failed read is told, and the next one is made all the same', async () => {
  const { peekPublicationHistory, subscribePublicationHistory } = await load()
  const heard: unknown[] = []
  subscribePublicationHistory({ listener: ({ value, error }) => heard.push(value ?? error) })
  await settle()
  await requests[0]?.answer({ id: 'a' })
  await vi.advanceTimersByTimeAsync(30_000)
  await requests[1]?.fail('Kaputt')
  expect(heard).toEqual([[{ id: 'a' }], expect.objectContaining({ message: 'Kaputt' })])
  expect(peekPublicationHistory()).toEqual([{ id: 'a' }])
  await vi.advanceTimersByTimeAsync(30_000)
  expect(requests).toHaveLength(3)
})

test('a phone learns from the computer that the account of a stopped post is signed in again', async () => {
  const account = { platform: 'tiktok', expectedHandle: 'kaffee' }
  const check = { ...account, profileId: 'p', status: 'connected', handle: 'kaffee', checkedAt: '2026-01-02' }
  const news = { workspaceId: 'main', profiles: [check], pendingProfileIds: [] }
  const getAccountPreflight = () => new Promise((resolve) => setTimeout(resolve, 100, news))
  Object.assign(window, { vazuvedDesktop: { __mobileAccessShim: true, getAccountPreflight } })
  const { subscribePublicationHistory } = await load()
  let told: string | undefined
  subscribePublicationHistory({
    workspaceId: 'main',
    listener({ value }) {
      told = value?.[0]?.channels?.tiktok?.issue?.kind
    },
  })
  await vi.dynamicImportSettled()
  await settle()
  const stopped = { status: 'blocked', issue: { kind: 'reconnect' }, updatedAt: '2026-01-01' }
  const post = { id: 'a', channels: { tiktok: stopped }, accountTargets: { tiktok: account } }
  await requests[0]?.answer(post)
  expect(told).toBe('reconnect')
  await vi.waitFor(() => expect(requests).toHaveLength(2))
  await requests[1]?.answer(post)
  await vi.waitFor(() => expect(told).toBe('retry-safe'))
})

test('the first list says which planned posts will find nobody signed in, and hears who is back', async () => {
  const targets = { out: 'signed.out', removed: 'removed', in: 'signed.in', unchecked: 'unchecked' }
  const checkOf = (handle: string, status: string) => ({
    platform: 'tiktok',
    expectedHandle: handle,
    status,
    handle: status === 'connected' ? handle : null,
    checkedAt: '2026-01-02',
  })
  const newsOf = (...profiles: object[]) => ({ workspaceId: 'main', profiles, pendingProfileIds: [] })
  let tell = (_news: object) => {}
  Object.assign(window, {
    vazuvedDesktop: {
      getAccountPreflight: async () =>
        newsOf(checkOf('signed.out', 'login-required'), checkOf('signed.in', 'connected')),
      listAccountProfiles: async () => ({
        profiles: ['signed.out', 'signed.in', 'unchecked'].map((handle) => checkOf(handle, '')),
      }),
      onAccountPreflight(listener: typeof tell) {
        tell = listener
      },
    },
  })
  const { subscribePublicationHistory } = await load()
  const told: string[] = []
  subscribePublicationHistory({
    workspaceId: 'main',
    listener: ({ value }) => told.push(idsOf(value?.filter(({ signedOut }) => signedOut?.length) ?? [])),
  })
  await vi.dynamicImportSettled()
  await settle()
  const posts = Object.entries(targets).map(([id, expectedHandle]) => ({
    id,
    channels: { tiktok: { status: 'ready' } },
    accountTargets: { tiktok: { expectedHandle } },
    planned: { id, state: 'scheduled', slotAt: '2026-02-01' },
  }))
  await requests[0]?.answer(...posts)
  tell(newsOf(checkOf('signed.out', 'connected')))
  await settle()
  await requests[1]?.answer(...posts)
  expect(told).toEqual(['out,removed', 'removed'])
})

test('a desktop program that does not answer holds up no list', async () => {
  const never = () => new Promise(() => {})
  Object.assign(window, { vazuvedDesktop: { getAccountPreflight: never, listAccountProfiles: never } })
  const { subscribePublicationHistory } = await load()
  const heard: string[] = []
  subscribePublicationHistory({ listener: ({ value }) => heard.push(idsOf(value ?? [])) })
  await vi.dynamicImportSettled()
  await settle()
  await requests[0]?.answer({ id: 'a' })
  expect(heard).toEqual([])
  await vi.advanceTimersByTimeAsync(2_000)
  expect(heard).toEqual(['a'])
})
