/*
 * Drives a job follower against a scripted service under fake timers, checking what it shows, what
 * it asks for and when. Before each test, `fetch` is replaced by a function that takes its replies
 * from `answers` and logs what was sent in `requests`, and the page and both storages are made
 * anew. A test fills `answers`, acts on the follower, moves the clock and then compares state and
 * log. Replies must be in place before the clock moves, since polls take them from the same queue
 * as starts and stops. Live frames come through `stream`, which tests dispatch on directly.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { WORKSPACE_HEADER } from '../models/workspace/workspaces.ts'
import { createJobFollower, type JobAnswer, STOPS_LATER, STOPS_ONCE_STORED } from './local-jobs.ts'
import { setActiveWorkspace } from './workspace-scope.ts'

/**
 * Serves as the global `document`. Setting `hidden` fires nothing by itself, so a test that shows
 * the page again must also dispatch `visibilitychange`.
 */
let page: EventTarget & { hidden: boolean }
/**
 * Replies in the order of the requests, whoever makes them. 'offline' rejects the fetch, a number
 * becomes a refusal with that status, and 'busy' is a 409 that also carries the job in the way.
 */
let answers: (JobAnswer | 'offline' | 'busy' | 404 | 409)[]
/**
 * `at` counts milliseconds from the start of the test, `body` is null for a plain read, and
 * `brand` and `name` come from the headers.
 */
let requests: { url: string; body: unknown; at: number; brand: string | null; name: string | null }[]
let start: number
/** Nothing can be stored, not even a stop. */
let isFull: boolean

function storage(): Storage {
  const entries = new Map<string, string>()
  return {
    getItem: (key: string) => entries.get(key) ?? null,
    setItem: (key: string, value: string) => void entries.set(key, value),
    removeItem: (key: string) => void entries.delete(key),
  } as Storage
}

beforeEach(() => {
  // Must come before `start` is read: the fake clock also governs `Date.now()`, so that `at` moves
  // only as a test moves the time.
  vi.useFakeTimers()
  start = Date.now()
  answers = []
  isFull = false
  requests = []
  page = Object.assign(new EventTarget(), { hidden: false })
  vi.stubGlobal('document', page)
  // New storages keep a job that one test remembered from being picked up by the next follower
  // made for the same kind.
  vi.stubGlobal('sessionStorage', storage())
  vi.stubGlobal('localStorage', storage())
  vi.stubGlobal('fetch', async (url: URL, { body, headers }: RequestInit = {}) => {
    const sent = body ? JSON.parse(String(body)) : null
    const brand = new Headers(headers).get(WORKSPACE_HEADER)
    const name = new Headers(headers).get('X-Radarez-Request')
    requests.push({ url: `${url.pathname}${url.search}`, body: sent, at: Date.now() - start, brand, name })
    // Checked before the queue is touched, so a refused write uses up no reply, and reads go on
    // being answered. 507 counts as a failure of the moment, after which a stop is kept and tried
    // again.
    if (isFull && sent) return Response.json({ error: 'Kein Speicherplatz.' }, { status: 507 })
    // The last answer stands until the test gives another.
    const answer = answers.length > 1 ? answers.shift()! : answers[0]!
    // A rejected fetch carries no status. That is how the follower tells a service that never
    // answered from one that refused.
    if (answer === 'offline') throw new TypeError('Failed to fetch')
    if (answer === 404) return Response.json({ error: 'Auftrag nicht gefunden.' }, { status: 404 })
    if (answer === 409) return Response.json({ error: 'Es läuft bereits eine Recherche.' }, { status: 409 })
    if (answer === 'busy') {
      const job = { id: 'other', keyword: 'cups', status: 'running' }
      return Response.json({ error: 'Es läuft bereits eine Recherche.', job }, { status: 409 })
    }
    return Response.json(answer)
  })
})
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

const search = (status: string, more = {}) => ({ job: { id: 'j1', status, keyword: 'tea', ...more } })

test('a search is followed until it ends, through lost connections and over a reload', async () => {
  answers = [search('pending'), search('running'), 'offline', 'offline', search('running')]
  const follower = createJobFollower('public-research')
  const end = follower.open()
  await follower.start({ keyword: 'tea' })
  await vi.advanceTimersByTimeAsync(1500)
  expect(follower.getState().error).toContain('Verbindung zum Mac unterbrochen')
  await vi.advanceTimersByTimeAsync(6000 + 12_000)
  expect(follower.getState()).toMatchObject({ error: '', job: { status: 'running' } })
  // The start and the first poll both go out at 0, the next poll after 1500. Two lost connections
  // stretch the waits to 6000 and then 12,000: 1500 + 6000 = 7500, and 7500 + 12,000 = 19,500.
  expect(requests.map(({ at }) => at)).toEqual([0, 0, 1500, 7500, 19_500])
  end()

  answers = [search('done')]
  const reloaded = createJobFollower('public-research')
  // The job is there before any request, read from storage, while `result` waits for the first
  // full answer.
  expect(reloaded.getState()).toMatchObject({ job: { id: 'j1' }, result: null })
  reloaded.open()
  await vi.advanceTimersByTimeAsync(60_000)
  expect(reloaded.getState().job?.status).toBe('done')
  expect(requests).toHaveLength(6)
})

test('an unchanged answer keeps the same objects', async () => {
  answers = [search('running')]
  const follower = createJobFollower('public-research')
  await follower.start({ keyword: 'tea' })
  // Lets the first poll finish. It has no earlier text to compare with and so stores a new
  // `result`; only from then on does an equal text leave the object alone.
  await vi.advanceTimersByTimeAsync(0)
  const { result } = follower.getState()
  await vi.advanceTimersByTimeAsync(4500)
  expect(requests.length).toBeGreaterThan(4)
  expect(follower.getState().result).toBe(result)
})

test('a job that is gone leaves without a word', async () => {
  answers = [search('running'), 404]
  const follower = createJobFollower('public-research')
  await follower.start({ keyword: 'tea' })
  await vi.advanceTimersByTimeAsync(60_000)
  expect(follower.getState()).toEqual({ job: null, result: null, error: '', submitting: false })
  // A new follower reads the window's storage and then the browser's, so null shows that both
  // copies are gone.
  expect(createJobFollower('public-research').getState().job).toBeNull()
  expect(requests).toHaveLength(2)
})

test('a hidden page asks nothing, and at once when it shows again', async () => {
  answers = [search('running')]
  const follower = createJobFollower('public-research')
  await follower.start({ keyword: 'tea' })
  page.hidden = true
  await vi.advanceTimersByTimeAsync(60_000)
  const asked = requests.length
  page.hidden = false
  page.dispatchEvent(new Event('visibilitychange'))
  await vi.advanceTimersByTimeAsync(0)
  expect(requests.length).toBe(asked + 1)
})

test('a finished creation hands over its draft once', async () => {
  const draft = { id: 'd1' } as never
  answers = [{ job: { id: 'c1', status: 'running' } }, { job: { id: 'c1', status: 'completed' }, draft }]
  const delivered: unknown[] = []
  const follower = createJobFollower('public-adapt')
  follower.setOnComplete((done) => delivered.push(done))
  await follower.start({ idea: 'tea' })
  await vi.advanceTimersByTimeAsync(5000)
  // Polls the completed job afresh and gets the draft a second time; the follower's record of
  // delivered ids keeps the callback from running again.
  follower.retry()
  await vi.advanceTimersByTimeAsync(5000)
  expect(delivered).toEqual([draft])
})

test('a creation whose answer got lost is asked for by the same name, and one that runs is found by itself', async () => {
  vi.stubGlobal('EventSource', LiveEvents)
  const creation = (idea: string) => ({ job: { id: 'c1', status: 'running', idea } })
  answers = ['offline']
  const follower = createJobFollower('public-adapt')
  const close = follower.open()
  const tried = follower.start({ idea: 'tea' })
  // The clock has to move before `tried` is awaited: the repeated tries wait on timers, and these
  // stand still by themselves.
  await vi.advanceTimersByTimeAsync(10_000)
  await tried
  expect(follower.getState().error).toContain('nicht doppelt')
  // One reply for each greeting. The running creation about coffee doesn't match the wish for tea
  // and is passed over; the second one matches and is adopted.
  answers = [creation('coffee'), creation('tea')]
  for (const job of [null, { id: 'c1' }]) {
    stream.dispatchEvent(new MessageEvent('hello', { data: '{}' }))
    await vi.advanceTimersByTimeAsync(0)
    expect(follower.getState().job).toEqual(job && expect.objectContaining(job))
  }
  const begun = requests.filter(({ body }) => body !== null)
  expect(begun.length).toBeGreaterThan(1)
  // Every try carries the same name, which marks them as one wish and not several.
  expect(new Set(begun.map(({ name }) => name)).size).toBe(1)
  close()
  follower.clear()
})

test('stopping a search names its keyword, and goes on following when that fails', async () => {
  answers = [search('running')]
  const follower = createJobFollower('public-research')
  await follower.start({ keyword: 'tea' })
  await vi.advanceTimersByTimeAsync(0)
  answers = ['offline', search('running')]
  await follower.cancel()
  // The failed stop starts a new poll at once. If that read is already logged, its body is null
  // and the stop is the entry before it.
  expect(requests.at(-1)?.body ?? requests.at(-2)?.body).toEqual({
    action: 'cancel',
    jobId: 'j1',
    keyword: 'tea',
  })
  expect(follower.getState().job?.id).toBe('j1')
  await vi.advanceTimersByTimeAsync(0)
  expect(follower.getState().error).toBe('')
})

/**
 * The connection that was built last. Dispatching on it plays the part of the service.
 */
let stream: EventTarget

/**
 * Has no `readyState`, so the search for a place ends at its check for an open connection, and no
 * lock is requested.
 */
class LiveEvents extends EventTarget {
  constructor() {
    super()
    stream = this
  }
  close(): void {}
}

test.each([
  { window: 'open', hidden: false },
  { window: 'minimized', hidden: true },
])(
  'a stop that the service never heard of is asked for once it is back, the window $window',
  async ({ hidden }) => {
    answers = [search('running')]
    const follower = createJobFollower('public-adapt')
    await follower.start({ idea: 'tea' })
    answers = ['offline']
    await follower.cancel()
    page.hidden = hidden
    await vi.advanceTimersByTimeAsync(100)
    expect(follower.getState()).toMatchObject({ job: { status: 'running' }, error: STOPS_LATER })
    // The first reply goes to the poll that finds the service back, the second to the stop which
    // that poll sets off. With the page hidden, polling goes on only because a stop is still
    // unheard.
    answers = [search('running'), search('cancelled')]
    await vi.advanceTimersByTimeAsync(60_000)
    expect(follower.getState()).toMatchObject({ job: { status: 'cancelled' }, error: '' })
    const stops = requests.filter(({ body }) => (body as { action?: string } | null)?.action === 'cancel')
    expect(stops).toHaveLength(2)
    follower.clear()
  },
)

test('a stop that a full disk refuses is repeated until it takes it, and says so all the while', async () => {
  answers = [search('running')]
  const follower = createJobFollower('public-adapt')
  await follower.start({ idea: 'tea' })
  const words = new Set<string>()
  answers = Array.from({ length: 40 }, () => search('running'))
  const stops = () => requests.filter(({ body }) => (body as { action?: string } | null)?.action === 'cancel')
  isFull = true
  await follower.cancel()
  // Subscribed after the first refusal, so the set gathers each message shown during the repeats;
  // a moment without the message would add an empty string.
  follower.subscribe(() => words.add(follower.getState().error))
  await vi.advanceTimersByTimeAsync(11_000)
  // A refused stop waits at least 5000 ms and then goes out with the next poll: about 0, 5000 and
  // 10,000, which makes three within 11,000.
  expect([stops().length, [...words]]).toEqual([3, [STOPS_ONCE_STORED]])
  isFull = false
  // Six running replies keep the job open until the fourth stop is due. Were it cancelled sooner,
  // the follower would drop the stop unsent.
  answers = [...answers.slice(0, 6), search('cancelled')]
  await vi.advanceTimersByTimeAsync(10_000)
  expect(stops()).toHaveLength(4)
  expect(follower.getState()).toMatchObject({ job: { status: 'cancelled' }, error: '' })
  follower.clear()
})

test('a stop that the service never heard of outlasts the window and its brand', async () => {
  vi.stubGlobal('EventSource', LiveEvents)
  answers = [search('running')]
  const follower = createJobFollower('public-adapt')
  const close = follower.open()
  await follower.start({ idea: 'tea' })
  answers = ['offline']
  await follower.cancel()
  close()
  setActiveWorkspace({ id: 'sea', name: 'Sea' })
  answers = [{}]
  const next = createJobFollower('public-adapt')
  const end = next.open()
  // Drops what opening the follower has already sent, so that only requests after the greetings
  // count.
  requests = []
  const stops = () => requests.filter(({ body }) => body !== null)
  const hourMs = 3_600_000
  // Moves the clock without firing timers, so the stop ages by exactly one hour.
  vi.setSystemTime(Date.now() + hourMs)
  // The first greeting sends the stop and its answer strikes it off; the second must find nothing
  // left to send.
  for (let greeting = 0; greeting < 2; greeting++) {
    stream.dispatchEvent(new MessageEvent('hello', { data: '{}' }))
    await vi.advanceTimersByTimeAsync(0)
  }
  // Somebody may have continued it since.
  expect(stops()).toMatchObject([{ brand: 'main', body: { action: 'cancel', jobId: 'j1', ageMs: hourMs } }])
  end()
  setActiveWorkspace(null)
})

test('a stopped creation shows the draft that was saved of it later, and is not asked for otherwise', async () => {
  vi.stubGlobal('EventSource', LiveEvents)
  const stopped = { id: 'c1', status: 'cancelled' }
  answers = [{ job: { id: 'c1', status: 'running' } }, { job: stopped }]
  const follower = createJobFollower('public-adapt')
  await follower.start({ idea: 'tea' })
  await vi.advanceTimersByTimeAsync(60_000)
  // The start and one poll. A cancelled creation rests instead of ending: no more polling, but a
  // change of a matching kind wakes it.
  expect(requests).toHaveLength(2)

  answers = [{ job: { ...stopped, partialDraftId: 'd1' } }]
  // This follower was never opened, so the frame reaches it through the work it follows and not
  // through the listener of `open()`.
  stream.dispatchEvent(new MessageEvent('change', { data: JSON.stringify({ kinds: ['adaptation-job'] }) }))
  await vi.advanceTimersByTimeAsync(60_000)
  expect(follower.getState().job).toMatchObject({ partialDraftId: 'd1' })
  expect(requests).toHaveLength(3)
  follower.clear()
})

test('a search that ended and was started again elsewhere is followed again', async () => {
  vi.stubGlobal('EventSource', LiveEvents)
  answers = [search('running'), search('error')]
  const follower = createJobFollower('public-research')
  await follower.start({ keyword: 'tea' })
  await vi.advanceTimersByTimeAsync(60_000)
  expect(requests).toHaveLength(2)

  answers = [search('running')]
  // A search rests after any final status, even a failed one, so a change of kind `job` makes it
  // read again and resume its 1500 ms rhythm.
  stream.dispatchEvent(new MessageEvent('change', { data: JSON.stringify({ kinds: ['job'] }) }))
  await vi.advanceTimersByTimeAsync(0)
  expect(follower.getState().job?.status).toBe('running')
  answers = [search('done')]
  await vi.advanceTimersByTimeAsync(3000)
  expect(follower.getState().job?.status).toBe('done')
  follower.clear()
})

test('a refused start keeps its reason until the next, and asking finds what runs', async () => {
  const reason = 'Es läuft bereits eine Recherche.'
  answers = [search('paused')]
  const follower = createJobFollower('public-research')
  await follower.start({ keyword: 'tea' })
  // The resume is refused and the polls after it succeed. Their good answers must not wipe out the
  // reason.
  answers = [409, search('paused')]
  await follower.start({ jobId: 'j1', action: 'resume' })
  await vi.advanceTimersByTimeAsync(5000)
  expect(follower.getState()).toMatchObject({ error: reason, job: { status: 'paused' } })

  answers = [409]
  await follower.start({ keyword: 'coffee' })
  expect(follower.getState()).toMatchObject({ error: reason, job: null })
  // With no job to follow, `retry()` asks for the list of searches. A finished one doesn't count
  // as running, so the refusal gives way to the word that nothing was started.
  answers = [{ searches: [{ id: 'j0', status: 'done' }] }]
  follower.retry()
  await vi.advanceTimersByTimeAsync(0)
  expect(follower.getState().error).toContain('nichts gestartet')
  // Two replies, because the list only yields the id; the job itself is then read on its own.
  answers = [{ searches: [{ id: 'j1', status: 'running' }] }, search('running')]
  follower.retry()
  await vi.advanceTimersByTimeAsync(0)
  expect(follower.getState()).toMatchObject({ error: '', job: { id: 'j1' } })
  follower.clear()
})

test('a search that is in the way of another shows, and once it has ended nothing speaks of it', async () => {
  // The refusal names the other search, which the follower adopts and polls, so that it can be
  // stopped from here.
  answers = ['busy', { job: { id: 'other', status: 'running' } }]
  const follower = createJobFollower('public-research')
  await follower.start({ keyword: 'tea' })
  await vi.advanceTimersByTimeAsync(1500)
  expect(follower.getState()).toMatchObject({
    error: expect.stringContaining('bereits'),
    job: { id: 'other' },
  })
  // Once the adopted search reaches a final status, the refusal it caused is cleared in the same
  // update that shows the status.
  answers = [{ job: { id: 'other', status: 'done' } }]
  await vi.advanceTimersByTimeAsync(1500)
  expect(follower.getState()).toMatchObject({ error: '', job: { status: 'done' } })
  follower.clear()
})

test('a start that the service never heard of asks for its outcome once the service is back', async () => {
  vi.stubGlobal('EventSource', LiveEvents)
  answers = ['offline']
  const follower = createJobFollower('public-research')
  const end = follower.open()
  await follower.start({ keyword: 'tea' })
  expect(follower.getState().error).toContain('nicht erreichbar')
  answers = [{ searches: [] }]
  // The greeting sets off the question about the outcome only while the unreachable message shows
  // and no job is followed. An empty list then settles that nothing runs.
  stream.dispatchEvent(new MessageEvent('hello', { data: '{}' }))
  await vi.advanceTimersByTimeAsync(0)
  expect(follower.getState().error).toContain('nichts gestartet')
  end()
})
