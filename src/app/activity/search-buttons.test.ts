/*
 * Presses the buttons for running work against a started service with a fake worker. For each
 * search state in the table, `reach` brings a new search there, `offeredFor` collects what its
 * page and the list offer, and the effect of a press is read from what the worker can claim
 * afterwards. The cases share one service, so each has to leave no search waiting, or the next
 * claim would fetch the wrong one. Further tests cover other stored work and posts.
 */
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { afterAll, beforeAll, describe, expect, test, vi } from 'vitest'
import { connectWorker, type FakeWorker, readPost } from '../../../tests/support/research-worker.ts'
import { type RunningService, startService } from '../../../tests/support/start-service.ts'
import { localRequest } from '../../clients/local-jobs.ts'
import {
  type ActivityRow,
  buildActivitySections,
  publicationActivityRow,
} from '../../kit/status/activity-rows.ts'
import { researchProgressState } from '../../screens/discover/research-progress.ts'
import { canRestart, canStop, steerSearch, stopWork } from './work-actions.ts'

type Button = 'stop' | 'resume' | 'restart'

interface State {
  state: string
  /** What its worker has reported last; without it, nobody has begun. */
  said?: object
  /** What happens to it before somebody looks. */
  since?: 'silence' | 'stop'
  /** What its own page offers, and what the list of activities does. */
  page: readonly Button[]
  /**
   * Both lists keep the order resume, restart, stop, in which `offeredFor` collects them, because
   * they are compared as arrays.
   */
  list: readonly Button[]
}

const running = { status: 'running', phase: 'profiles' }
const states: State[] = [
  { state: 'waits for a worker', page: ['stop'], list: ['restart', 'stop'] },
  { state: 'runs', said: running, page: ['stop'], list: ['restart', 'stop'] },
  { state: 'hangs', said: running, since: 'silence', page: ['stop'], list: ['restart', 'stop'] },
  { state: 'steps aside for a slideshow', said: { status: 'priority-wait' }, page: ['stop'], list: ['stop'] },
  {
    state: 'waits for its person',
    said: { status: 'paused', pauseReason: 'login' },
    page: ['resume', 'stop'],
    list: ['restart', 'stop'],
  },
  {
    state: 'has lost the service',
    said: { status: 'error', errorCode: 'bridge-interrupted', resumeAllowed: true },
    page: ['resume'],
    list: ['restart'],
  },
  { state: 'has failed', said: { status: 'error' }, page: ['restart'], list: ['restart'] },
  { state: 'was stopped', said: running, since: 'stop', page: [], list: [] },
  { state: 'is finished', said: { status: 'done' }, page: [], list: [] },
]

let service: RunningService
let worker: FakeWorker
beforeAll(async () => {
  // The real `fetch` has to be taken before the stub replaces it, or the stub would call itself.
  const { fetch } = globalThis
  vi.stubGlobal('fetch', (address: URL | string, init: RequestInit = {}) => {
    const { origin, pathname, search } = new URL(address)
    if (origin === service.url) return fetch(address, init)
    // Client code addresses another origin, so its path and query are sent to the test service,
    // with an `Origin` header that matches.
    const headers = new Headers(init.headers)
    headers.set('Origin', service.url)
    return fetch(service.url + pathname + search, { ...init, headers })
  })
  service = await startService()
  worker = await connectWorker(service)
})
afterAll(async () => {
  vi.unstubAllGlobals()
  await service.stop()
})

const follow = (id: string) => localRequest('public-research', null, id)
const statusOf = async (id: string) => (await follow(id)).job?.status
/**
 * Claiming hands the waiting search to the worker, so this is more than a look. It gives undefined
 * when none waits.
 */
const claimed = async () => (await worker.ask('claim', {})).body.job?.id

/**
 * A bigint, since a number beyond 2^53 could not be counted up by one exactly.
 */
let posts = 7_300_000_000_000_000_000n

/** A search in this state, and its row in the list of activities. */
async function reach({ said, since }: State): Promise<ActivityRow> {
  // A fresh keyword sets this search apart from those of earlier cases.
  const keyword = `Tee ${crypto.randomUUID()}`
  const id = String((await localRequest('public-research', { keyword })).job?.id)
  if (said) {
    expect(await claimed()).toBe(id)
    const found = readPost(String(++posts), { niche: keyword, caption: keyword })
    // The captured post gives the later comparison of findings something to lose.
    await worker.ask('capture', { researchJobId: id, mediaMode: 'none', accounts: [], posts: [found] })
    await worker.ask('progress', { id, message: 'Profil 1', ...said })
  }
  if (since === 'stop') await stopWork(await rowOf(id))
  // Silence is played by moving the clock of the rows 300,000 ms, which is five minutes, ahead;
  // nobody has to wait, and the service keeps its own time.
  return rowOf(id, since === 'silence' ? 300_000 : 0)
}

async function rowOf(id: string, laterMs = 0): Promise<ActivityRow> {
  const { items } = (await service.request('/api/activity')).body
  const now = Date.now() + laterMs
  const { all } = buildActivitySections({ items, publications: [], dismissed: [], now })
  return all.find(({ objectId }) => objectId === id)!
}

async function offeredFor(row: ActivityRow): Promise<Pick<State, 'page' | 'list'>> {
  const { job } = await follow(String(row.objectId))
  const page = researchProgressState(job)!
  // The list passes no `resume`, so that button can turn up on the page's side alone.
  const offered = (buttons: Partial<Record<Button, boolean>>) =>
    (['resume', 'restart', 'stop'] as const).filter((button) => buttons[button])
  return {
    page: offered({ resume: page.canResume, restart: page.canRestart, stop: page.canStop }),
    list: offered({ restart: canRestart(row), stop: canStop(row) }),
  }
}

const press: Record<Button, (row: ActivityRow) => Promise<void>> = {
  stop: stopWork,
  resume: (row) => steerSearch(row, 'resume'),
  restart: (row) => steerSearch(row, 'restart'),
}

describe('a search that', () => {
  // One case for each state and button, with a button offered in both places taken once: "waits
  // for its person" gives resume, stop and restart. States without buttons give no case here and
  // are covered by the next test.
  const rows = states.flatMap((row) =>
    [...new Set([...row.page, ...row.list])].map((button) => ({ ...row, button })),
  )
  test.each(rows)('$state: $button', async ({ button, ...state }) => {
    const row = await reach(state)
    expect(await offeredFor(row)).toEqual({ page: state.page, list: state.list })
    const id = String(row.objectId)
    const { posts: found } = await follow(id)

    await press[button](row)

    if (button === 'stop') {
      // Its worker has yet to hear of it.
      await worker.ask('progress', { id, ...running })
      // The late report has neither put the search up for claiming again nor changed its status.
      expect([await claimed(), await statusOf(id)]).toEqual([undefined, 'cancelled'])
    } else {
      // Resuming and restarting put the same search up again under its old id, rather than making
      // a new one.
      expect(await claimed()).toBe(id)
      await worker.ask('progress', { id, status: 'done', message: 'Fertig' })
      expect(await statusOf(id)).toBe('done')
    }
    expect((await follow(id)).posts, 'what it had found').toEqual(found)
  })

  test.each(states.filter(({ page }) => page.length === 0))(
    '$state: nothing, also in a window that has not heard of it',
    async (state) => {
      const row = await reach(state)
      expect(await offeredFor(row)).toEqual({ page: [], list: [] })
      const id = String(row.objectId)
      const before = await statusOf(id)
      // A refusal is swallowed, because it does not matter whether a press is refused or ignored:
      // afterwards nothing may be claimable and the status must be as before.
      for (const button of Object.values(press)) await button(row).catch(() => {})
      expect([await claimed(), await statusOf(id)]).toEqual([undefined, before])
    },
  )
})

/** Other work that is stopped in the list, as the service stores it. */
const others = {
  'sticker-job': { status: 'running', prompt: 'Eine Tasse' },
  'automation-run': { state: 'generating', automationId: 'tea', topic: 'Tee', events: [] },
}
test.each(Object.entries(others))('%s in the list of activities: stop', async (kind, fields) => {
  const [id, now] = [`one-${kind}`, new Date().toISOString()]
  // The document goes straight into the database of the running service, so no worker has to
  // produce such work first. The connection is closed before the service is asked for the row.
  const library = new DatabaseSync(join(service.data, 'library.sqlite'))
  const value = JSON.stringify({ id, workspaceId: 'main', createdAt: now, updatedAt: now, ...fields })
  library.prepare('INSERT INTO docs (kind, id, value) VALUES (?, ?, ?)').run(kind, id, value)
  library.close()
  const row = await rowOf(id)
  expect(canStop(row)).toBe(true)
  await stopWork(row)
  const { status } = await rowOf(id)
  expect(status.state).toBe('cancelled')
})

test('a phone offers no stop for a post that its computer still sends, also while a part of it is looked for', () => {
  const status = { state: 'running' }
  const post = { kind: 'publication', status, checkingChannels: ['tiktok'] } as ActivityRow
  // Just `sending` differs between the two: while the post is being sent there is no stop, and
  // while a channel is merely looked for there is one.
  expect([{ ...post, sending: true }, post].map(canStop)).toEqual([false, true])
})

test('a post that needs its owner on one channel offers no “Cancel”, which would end the search on another', () => {
  const post = {
    id: 'p',
    status: 'uncertain',
    channels: {
      instagram: { status: 'uncertain', autoConfirm: { status: 'checking' } },
      tiktok: { status: 'ready' },
    },
  }
  // Without the `ready` channel just the one being checked is left, and the stop is offered again.
  const alone = { ...post, channels: { instagram: post.channels.instagram } }
  expect([post, alone].map((each) => canStop(publicationActivityRow(each)))).toEqual([false, true])
})
