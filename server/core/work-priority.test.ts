import { expect, test } from 'vitest'
import { activeAdaptation, creationQueue, researchPriority, waitForResearchYield } from './work-priority.ts'

const now = Date.parse('2026-03-01T12:00:00Z')
const hoursAgo = (hours: number) => new Date(now - hours * 3_600_000).toISOString()

test('the oldest creation holds the lane until it has been silent for two hours', () => {
  const silent = { id: 'silent', status: 'running', createdAt: hoursAgo(5), updatedAt: hoursAgo(3) }
  const preparing = { id: 'preparing', status: 'preparing', createdAt: hoursAgo(4) }
  const done = { id: 'done', status: 'completed', createdAt: hoursAgo(9) }
  const young = { id: 'young', status: 'pending', createdAt: hoursAgo(1) }
  expect(activeAdaptation([young, done, silent, preparing], now)?.id).toBe('preparing')
  expect(activeAdaptation([done, silent], now)).toBeNull()
})

test('a search that has lost its worker keeps no creation waiting', () => {
  const adaptations = [{ id: 'c1', status: 'pending', createdAt: hoursAgo(1) }]
  const search = { id: 's', status: 'running', createdAt: hoursAgo(1), updatedAt: hoursAgo(0.02) }
  const lost = { ...search, updatedAt: hoursAgo(0.03) }
  const fromBeforeTheClockWasSetBack = { ...search, updatedAt: hoursAgo(-24) }
  expect(researchPriority({ jobs: [search], adaptations, at: now }).researchJob).toBe(search)
  for (const job of [lost, fromBeforeTheClockWasSetBack]) {
    expect(researchPriority({ jobs: [job], adaptations, at: now }).blocked).toBe(false)
  }
})

test('a creation is never in its own way', () => {
  const adaptations = [{ id: 'c1', status: 'pending', createdAt: hoursAgo(1) }]
  const own = { id: 'own', status: 'running', adaptationId: 'c1', createdAt: hoursAgo(1) }
  const other = { id: 'other', status: 'pending', createdAt: hoursAgo(2) }
  expect(researchPriority({ jobs: [own], adaptations, at: now }).blocked).toBe(false)
  expect(researchPriority({ jobs: [own, other], adaptations, at: now }).researchJob).toBe(other)
  expect(researchPriority({ jobs: [other], adaptations: [], at: now }).blocked).toBe(false)
})

test('a waiting creation knows its place and whom it waits for', () => {
  const running = { id: 'r', status: 'running', createdAt: hoursAgo(1) }
  const stored = { id: 's', status: 'preparing', createdAt: hoursAgo(3) }
  const title = () => 'x'.repeat(120)
  expect(creationQueue([stored, running], stored, title)).toEqual({
    position: 2,
    total: 2,
    waitingFor: { id: 'r', title: 'x'.repeat(100) },
  })
  expect(creationQueue([stored, running], running, title)).toBeNull()
  expect(creationQueue([stored], stored, title)).toBeNull()
})

test('a creation waits until research has yielded, and not forever', async () => {
  const reads = [{ researchJob: { status: 'running' } }, { researchJob: { status: 'priority-wait' } }]
  const quick = { adaptationId: 'c1', intervalMs: 1 }
  await expect(waitForResearchYield({ ...quick, read: () => reads.shift()! })).resolves.toMatchObject({
    researchJob: { status: 'priority-wait' },
  })
  const read = () => ({ researchJob: { status: 'running' } })
  await expect(waitForResearchYield({ ...quick, timeoutMs: 5, read })).rejects.toThrow('nicht bestätigt')
  const signal = AbortSignal.timeout(5)
  await expect(waitForResearchYield({ adaptationId: 'c1', signal, read })).rejects.toThrow('abgebrochen')
})
