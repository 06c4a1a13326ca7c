import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { type AutomationInput, pauseAutomation, updateAutomation } from './automations-client.ts'
import { planNextFree, saveRhythm } from './schedule-client.ts'
import {
  isValidRequestId,
  requestId,
  scopedStorage,
  setActiveWorkspace,
  workspaceFetch,
  workspaceKey,
} from './workspace-scope.ts'

/** Answers each request only when the test says so, as a slow service would. */
function slowService() {
  const requests: { url: string; headers: Headers; signal: AbortSignal }[] = []
  vi.stubGlobal('fetch', (url: URL | string, { headers, signal }: RequestInit = {}) => {
    requests.push({ url: String(url), headers: new Headers(headers), signal: signal! })
    return new Promise((_, reject) => signal?.addEventListener('abort', () => reject(signal.reason)))
  })
  return requests
}

beforeEach(() => setActiveWorkspace({ id: 'b2', name: 'B' }))
afterEach(() => {
  vi.unstubAllGlobals()
  setActiveWorkspace()
})

test('requests name the brand and the language, and end when the brand is left', async () => {
  const requests = slowService()
  const own = workspaceFetch('/api/state')
  const foreign = workspaceFetch('/api/state', { headers: { 'X-Dividaro-Workspace': 'b3' } })
  const file = workspaceFetch('http://127.0.0.1:4318/media/a.png')
  foreign.catch(() => {})
  file.catch(() => {})

  expect(requests.map(({ headers }) => headers.get('X-Dividaro-Workspace'))).toEqual(['b2', 'b3', null])
  expect(requests.map(({ headers }) => headers.get('X-Radarez-Locale'))).toEqual(['en', 'en', null])

  setActiveWorkspace({ id: 'b2', name: 'Renamed' })
  expect(requests[0]?.signal.aborted).toBe(false)
  setActiveWorkspace()
  await expect(own).rejects.toMatchObject({ name: 'AbortError' })
  expect(requests[1]?.signal.aborted).toBe(false)
})

test.each([
  {
    what: 'posting times',
    save: () => saveRhythm({ channel: 'tiktok', times: ['09:00'], weekdays: [1], cap: 3, enabled: true }),
  },
  { what: 'an automation', save: () => pauseAutomation('au-1') },
  { what: 'its new content', save: () => updateAutomation('au-1', {} as AutomationInput) },
])('$what that were saved arrive, though the brand is left at once', ({ save }) => {
  const requests = slowService()
  void save()
  setActiveWorkspace()
  expect(requests).toMatchObject([{ signal: { aborted: false } }])
  expect(requests[0]?.headers.get('X-Dividaro-Workspace')).toBe('b2')
})

test('a post gets the next free time in its own brand, though that is left at once', async () => {
  const asked: [string, string | null][] = []
  vi.stubGlobal('fetch', async (url: URL | string, { headers }: RequestInit = {}) => {
    asked.push([new URL(url).pathname, new Headers(headers).get('X-Dividaro-Workspace')])
    return Response.json({ slotAt: '2026-12-26T09:00:00.000Z', job: {} })
  })
  const planned = planNextFree({ publicationId: 'p', reviewToken: 'reviewed' })
  setActiveWorkspace()
  await planned
  expect(asked).toEqual([
    ['/api/schedule/next-slot', 'b2'],
    ['/api/schedule/jobs', 'b2'],
  ])
})

test('posts that are planned at once each look for a free time when the one before has its own', async () => {
  const taken: string[] = []
  vi.stubGlobal('fetch', async (url: URL | string, { body }: RequestInit = {}) => {
    const slotAt = `2026-12-2${taken.length}T09:00:00.000Z`
    await new Promise((resolve) => setTimeout(resolve, 5))
    if (new URL(url).pathname === '/api/schedule/jobs') taken.push(JSON.parse(String(body)).slotAt)
    return Response.json({ slotAt, job: {} })
  })
  await Promise.all(['a', 'b', 'c'].map((publicationId) => planNextFree({ publicationId, reviewToken: 'r' })))
  expect(new Set(taken).size).toBe(3)
})

test('a caller ends a request with its own reason, also while the body is read', async () => {
  const caller = new AbortController()
  const requests = slowService()
  const request = workspaceFetch('/api/state', { signal: caller.signal })
  caller.abort(new Error('no longer wanted'))
  await expect(request).rejects.toThrow('no longer wanted')
  expect(requests[0]?.signal.aborted).toBe(true)
})

test('each brand keeps its own storage, and a late write stays with the brand it was made for', () => {
  const entries = new Map<string, string>()
  const storage = scopedStorage({
    getItem: (key) => entries.get(key) ?? null,
    setItem: (key, value) => entries.set(key, value),
    removeItem: (key) => entries.delete(key),
  })
  setActiveWorkspace()
  storage.setItem('drafts', 'x')
  expect([...entries]).toEqual([['drafts:workspace:b2', 'x']])
  expect(workspaceKey('drafts')).toBe('drafts')
})

test('request ids are valid, also where the page has no randomUUID', () => {
  vi.stubGlobal('crypto', undefined)
  const id = requestId()
  expect(id).toHaveLength(36)
  for (const valid of [id, id.toUpperCase()]) expect(isValidRequestId(valid)).toBe(true)
  const ofAnotherVersion = `${id.slice(0, 14)}6${id.slice(15)}`
  for (const invalid of [`{${id}}`, ofAnotherVersion, null]) expect(isValidRequestId(invalid)).toBe(false)
})
