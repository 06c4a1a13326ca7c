import { describe, expect, test } from 'vitest'
import { researchStatus } from '../../models/status/status.ts'
import { lastSignOf, researchProgressState } from './research-progress.ts'

const now = Date.parse('2026-10-25T12:00:00Z')
const minutesAgo = (minutes: number) => new Date(now - minutes * 60_000).toISOString()
const stateOf = (job: object, resultCount = 0) =>
  researchProgressState({ id: 'a', status: 'running', ...job }, { now, resultCount })

describe('an ended search', () => {
  test('leaves after ten minutes, unless it can go on', () => {
    expect(stateOf({ status: 'done', updatedAt: minutesAgo(9) })?.titleKey).toBe('Suche fertig')
    expect(stateOf({ status: 'done', updatedAt: minutesAgo(11) })).toBeNull()
    const interrupted = { status: 'error', canResume: true, updatedAt: minutesAgo(900) }
    expect(stateOf(interrupted)).toMatchObject({ titleKey: 'Verbindung unterbrochen', canResume: true })
  })
  test('says what it was about', () => {
    const job = { status: 'done', updatedAt: minutesAgo(1), pageCapReached: true }
    expect(stateOf(job, 7)?.titleKey).toBe('Seitenlimit erreicht · {count} Treffer')
    expect(stateOf({ ...job, jobKind: 'link' }, 7)?.titleKey).toBe('Link gelesen')
  })
})

test('the bar shows the first find, and never more than all', () => {
  expect(stateOf({ target: 50, candidates: 1 })).toMatchObject({ fraction: 0.04, showBar: true })
  expect(stateOf({ target: 50, candidates: 70 })?.counter).toMatchObject({
    values: { count: 50, total: 50 },
    fraction: 1,
  })
  expect(stateOf({ phase: 'profiles', current: 3, total: 12 })).toMatchObject({
    counter: { values: { count: 3, total: 12 } },
    steps: [{ state: 'active' }, { state: 'todo' }],
  })
})

test('a search that nobody can take says what starts it', () => {
  const text = 'Recherche vorgemerkt. Öffne die Mac-App, um die Suche zu starten.'
  expect(stateOf({ status: 'pending', events: [{ text }] })).toMatchObject({ tone: 'idle', textKey: text })
  expect(stateOf({ status: 'pending' })?.textKey).toBe('Das Recherche-Fenster startet gleich.')
})

test('a search that lost its worker says that it waits, and can be stopped', () => {
  const silent = (job: object) =>
    researchProgressState({ id: 'a', ...job }, { now, isSilent: true, resultCount: 3 })
  expect(silent({ status: 'running' })).toMatchObject({
    tone: 'idle',
    titleKey: 'Suche unterbrochen',
    canStop: true,
  })
  expect(silent({ status: 'pending' })).toMatchObject({ tone: 'idle', titleKey: 'Suche wartet' })
  // One that a person has just resumed waits for its worker from then on.
  const resumed = { updatedAt: '1970-01-01T00:00:00.000Z', events: [{ at: minutesAgo(1), text: '' }] }
  expect(lastSignOf(resumed)).toBe(now - 60_000)
})

test('a paused search names what only a person can do', () => {
  expect(stateOf({ status: 'paused', pauseReason: 'login' })).toMatchObject({
    handoff: 'login',
    canStop: true,
  })
  expect(stateOf({ status: 'paused', pauseReason: 'security' })).toMatchObject({
    handoff: 'check',
    titleKey: 'Suche pausiert',
    canResume: true,
    canShowWindow: true,
  })
  // Only the worker knows that going on at once would be in vain.
  const text = 'Bitte etwa 30 Minuten warten.'
  const denied = { status: 'paused', pauseReason: 'check', events: [{ text }] }
  expect(stateOf(denied)?.textKey).toBe(text)
  expect(researchStatus(denied).detail).toBe(text)
})
