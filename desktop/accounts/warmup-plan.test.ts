import { expect, test } from 'vitest'
import type { JsonRecord } from '../../src/models/core/json.ts'
import {
  applyWarmupUpdate,
  cleanKeywords,
  normalizeWarmup,
  publicWarmup,
  WARMUP_PLAN,
  warmupPageUrl,
} from './warmup-plan.ts'

const MONDAY = new Date(2026, 4, 4, 23, 59).toISOString()
const after = (...updates: JsonRecord[]) =>
  [{ start: true }, ...updates].reduce<unknown>(
    (record, update) => applyWarmupUpdate(record, update, MONDAY),
    undefined,
  )
const tickAll = WARMUP_PLAN.flatMap(({ day, items }) => items.map(({ id }) => ({ day, item: id })))

test('keywords are tidy, few and different', () => {
  expect(cleanKeywords('Tee, tee,\n grüner\t Tee ,,')).toEqual(['Tee', 'grüner Tee'])
  expect(cleanKeywords(['a', 'b', 'c', 'd', 'e', 'f', 'x'.repeat(80)])).toHaveLength(5)
  expect(cleanKeywords(['x'.repeat(80)])).toEqual(['x'.repeat(60)])
})

test('a warm-up opens the feed and searches, nothing else', () => {
  expect(warmupPageUrl('foryou', '')).toBe('https://www.tiktok.com/foryou')
  expect(warmupPageUrl('search', ' Tee & Kuchen')).toBe('https://www.tiktok.com/search?q=Tee+%26+Kuchen')
  expect(() => warmupPageUrl('search', '  ')).toThrow('Gib einen Suchbegriff ein.')
  expect(() => warmupPageUrl('profile', 'x')).toThrow('Diese Seite ist für das Aufwärmen nicht vorgesehen.')
})

test('ticks keep the order of the plan, and the last one finishes it until one is taken back', () => {
  expect(after({ day: 1, item: 'like' }, { day: 1, item: 'profile' })).toMatchObject({
    checked: { 1: ['profile', 'like'] },
  })
  const finished = after(...tickAll)
  expect(publicWarmup(finished, MONDAY)).toMatchObject({ completed: 17, total: 17, done: true })
  const reopened = applyWarmupUpdate(finished, { day: 5, item: 'search', done: false }, MONDAY)
  expect(publicWarmup(reopened, MONDAY)).toMatchObject({ completed: 16, done: false })
  expect(reopened).not.toHaveProperty('finishedAt')
})

test('starting again changes nothing, and deleting wins over starting', () => {
  const begun = after({ day: 1, item: 'like' })
  expect(applyWarmupUpdate(begun, { start: true }, '2026-06-01T10:00:00.000Z')).toEqual(begun)
  expect(applyWarmupUpdate(begun, { start: true, reset: true }, MONDAY)).toBeNull()
})

test('minutes add up to ten hours a day at most', () => {
  const minutes = (...amounts: number[]) => after(...amounts.map((addMinutes) => ({ day: 2, addMinutes })))
  expect(minutes(240, 240, 200)).toMatchObject({ minutes: { 2: 600 } })
  expect(minutes(0)).toMatchObject({ minutes: {} })
})

const refusals = [
  { update: { day: 6, item: 'search' }, says: 'Diesen Tag gibt es im Plan nicht.' },
  { update: { day: 3, item: 'nopost' }, says: 'Diesen Punkt gibt es im Plan nicht.' },
  { update: { day: 3, addMinutes: 241 }, says: 'Ungültige Minutenzahl.' },
  { update: { day: 3, addMinutes: 'viel' }, says: 'Ungültige Minutenzahl.' },
]
for (const { update, says } of refusals) {
  test(`${JSON.stringify(update)} is refused`, () => expect(() => after(update)).toThrow(says))
}

test('nothing can be ticked before the start', () => {
  expect(() => applyWarmupUpdate(undefined, { day: 1, item: 'like' }, MONDAY)).toThrow(
    'Das Aufwärmen wurde noch nicht gestartet.',
  )
})

test('the plan moves on at midnight and stays on its last day', () => {
  const dayAt = (now: Date) => publicWarmup(after(), now.toISOString())?.day
  expect(dayAt(new Date(2026, 4, 5, 0, 1))).toBe(2)
  expect(dayAt(new Date(2026, 4, 14))).toBe(5)
})

test('what the plan does not know is dropped from a stored warm-up', () => {
  const stored = {
    startedAt: MONDAY,
    checked: { 1: ['extra', 'like'], 7: ['like'], 2: 'like' },
    minutes: { 1: 700, 2: -3, 3: 'x' },
  }
  expect(normalizeWarmup(stored)).toEqual({
    startedAt: MONDAY,
    checked: { 1: ['like'] },
    minutes: { 1: 600 },
    keywords: [],
  })
  expect(publicWarmup({ ...stored, startedAt: 'gestern' }, MONDAY)).toBeNull()
})
