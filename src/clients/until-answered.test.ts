import { afterEach, expect, test, vi } from 'vitest'
import { WORKSPACE_HEADER } from '../models/workspace/workspaces.ts'
import { automationDefaults, createAutomation } from './automations-client.ts'
import { cancelJob, confirmMissedJob, createScheduleJob, rescheduleJob } from './schedule-client.ts'
import { setActiveWorkspace } from './workspace-scope.ts'

afterEach(() => {
  vi.unstubAllGlobals()
  vi.useRealTimers()
  setActiveWorkspace(null)
})

const changes = [
  { what: 'sent', ask: () => confirmMissedJob('j') },
  { what: 'moved', ask: () => rescheduleJob('j', '2026-12-26T09:00:00Z') },
  { what: 'unscheduled', ask: () => cancelJob('j') },
  {
    what: 'planned',
    ask: () => createScheduleJob({ publicationId: 'p', reviewToken: null, slotAt: '2026-12-26T09:00:00Z' }),
  },
  { what: 'automated', ask: () => createAutomation(automationDefaults({})) },
]
test.for(changes)(
  'a post is $what right after the press, not hours later when a phone wakes',
  async ({ ask }) => {
    vi.useFakeTimers({ toFake: ['Date', 'setTimeout'] })
    const answers: (() => Response)[] = []
    const fetch = vi.fn(async (_address: unknown, _init?: RequestInit) => {
      const answer = answers.shift()
      if (!answer) throw new TypeError('Load failed')
      return answer()
    })
    vi.stubGlobal('fetch', fetch)
    const lost = ask().catch((error: unknown) => error)
    await vi.advanceTimersByTimeAsync(1000)
    answers.push(() => Response.json({ id: 'j' }))
    // Its brand may have been left since.
    setActiveWorkspace({ id: 'other', name: 'Other' })
    await vi.advanceTimersByTimeAsync(2000)
    expect(await lost).toMatchObject({ id: 'j' })
    const brands = fetch.mock.calls.map(([, init]) => new Headers(init?.headers).get(WORKSPACE_HEADER))
    expect(brands).toEqual(['main', 'main'])

    fetch.mockClear()
    const asleep = ask().catch((error: unknown) => error)
    await vi.advanceTimersByTimeAsync(1000)
    vi.setSystemTime(Date.now() + 3 * 3_600_000)
    await vi.advanceTimersByTimeAsync(10_000)
    expect(await asleep).toBeInstanceOf(Error)
    expect(fetch).toHaveBeenCalledOnce()
  },
)

test.for([
  { connection: 'without a connection', error: new TypeError('Load failed') },
  { connection: 'while nothing answers', error: new DOMException('signal timed out', 'TimeoutError') },
])('whoever takes back a time $connection hears that the post keeps it', async ({ error }) => {
  vi.useFakeTimers({ toFake: ['Date', 'setTimeout'] })
  vi.stubGlobal('fetch', async () => {
    throw error
  })
  const refused = expect(cancelJob('j')).rejects.toThrow('Der Termin wurde nicht aufgehoben.')
  await vi.advanceTimersByTimeAsync(10_000)
  await refused
})
