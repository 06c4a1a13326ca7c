import { afterEach, expect, test, vi } from 'vitest'
import { renderHook } from 'vitest-browser-react'
import { openStreams } from '../../../tests/support/live-streams.ts'
import { AUTOPILOT_CHECK_EVENT } from '../../clients/autopilot-client.ts'
import type { AccountPreflight } from '../../models/bridge/account-types.ts'
import { useScheduleRunner } from './schedule-runner.ts'

afterEach(() => vi.unstubAllGlobals())

test('as soon as an account is signed in, wherever that happened, posts and automations that waited for it are asked for, once open edits are saved', async () => {
  let tell = (_news: AccountPreflight) => {}
  vi.stubGlobal('vazuvedDesktop', {
    publishPublication: async () => ({}),
    isPublicationActive: async () => false,
    onAccountPreflight(listener: typeof tell) {
      tell = listener
      return () => {}
    },
  })
  const claims: { signedInAt?: string }[] = []
  const saveEdits = vi.fn(async () => expect(claims).toEqual([]))
  vi.stubGlobal('fetch', async (_address: string, { body }: RequestInit = {}) => {
    claims.push(JSON.parse(String(body)))
    return Response.json({ job: null, reason: 'none' })
  })
  await renderHook(() =>
    useScheduleRunner({ enabled: true, workspaceId: 'main', saveEdits, onChange: () => {} }),
  )
  const news = (status: string) =>
    ({ profiles: [{ profileId: 't1', platform: 'tiktok', status }] }) as unknown as AccountPreflight
  const askAutomations = vi.fn()
  window.addEventListener(AUTOPILOT_CHECK_EVENT, askAutomations)
  tell(news('login-required'))
  expect(claims).toEqual([])
  tell(news('connected'))
  await expect.poll(() => claims.length).toBe(1)
  expect(saveEdits).toHaveBeenCalled()
  expect(Date.parse(claims[0]?.signedInAt ?? '')).toBeLessThanOrEqual(Date.now())
  // What everybody knows already asks for nothing.
  tell(news('connected'))
  expect(claims).toHaveLength(1)
  expect(askAutomations).toHaveBeenCalledOnce()
})

test('“Send now” begins at once, wherever it was pressed', async () => {
  vi.stubGlobal('vazuvedDesktop', {
    publishPublication: async () => ({}),
    isPublicationActive: async () => false,
  })
  const streams = openStreams()
  const claim = vi.fn(async () => Response.json({ job: null, reason: 'none' }))
  vi.stubGlobal('fetch', claim)
  await renderHook(() =>
    useScheduleRunner({ enabled: true, workspaceId: 'main', saveEdits: async () => {}, onChange: () => {} }),
  )
  const change = (kind: string) =>
    streams.at(-1)?.dispatchEvent(new MessageEvent('change', { data: JSON.stringify({ kinds: [kind] }) }))
  change('draft')
  expect(claim).not.toHaveBeenCalled()
  change('schedule-job')
  await expect.poll(() => claim.mock.calls.length, { timeout: 2500 }).toBe(1)
})
