import { expect, test } from 'vitest'
import type { Warmup } from '../../models/bridge/account-types.ts'
import {
  cleanKeywordList,
  defaultWarmupKeywords,
  formatTimer,
  sessionMinutes,
  setupErrorMessage,
  warmupRowStatus,
} from './account-setup.ts'

test('only the sentence of the desktop program is shown', () => {
  const refusal = new Error(
    "Error invoking remote method 'vazuved-desktop:open-page': Error: Die Anmeldung wurde abgebrochen.",
  )
  expect(setupErrorMessage(refusal)).toBe('Die Anmeldung wurde abgebrochen.')
  expect(setupErrorMessage(new Error('Kontoprofil nicht gefunden.'))).toMatch(
    /wurde .* entfernt. Verbinde es/,
  )
  const offline = "ERR_INTERNET_DISCONNECTED (-106) loading 'https://www.tiktok.com/'"
  const twice = `TikTok konnte nach 2 sicheren Navigationsversuchen nicht geladen werden: ${offline}`
  for (const message of ['', offline, twice])
    expect(setupErrorMessage(new Error(message), 'Das hat nicht geklappt.')).toBe('Das hat nicht geklappt.')
})

test('keywords are tidied, and the brand’s topics stand in for missing ones', () => {
  expect(cleanKeywordList(' Morgen  routine,morgen routine,\n,Tee, a, b, c, d')).toEqual([
    'Morgen routine',
    'Tee',
    'a',
    'b',
    'c',
  ])
  const topics = ['Eins', 'Zwei', 'Drei', 'Vier']
  expect(defaultWarmupKeywords(topics, [])).toEqual(['Eins', 'Zwei', 'Drei'])
  expect(defaultWarmupKeywords(topics, ['Eigenes'])).toEqual(['Eigenes'])
})

test('a warm-up never passes its last day, and begins with its start', () => {
  const warmup = { startedAt: '2026-12-01T08:00:00Z', day: 9, days: 5, done: false } as Warmup
  expect(warmupRowStatus(warmup)).toEqual({ day: 5, days: 5, done: false })
  expect(warmupRowStatus({ ...warmup, startedAt: '' })).toBeNull()
})

test('the timer counts whole minutes, up to four hours', () => {
  expect([59_999, 3_600_000, -5].map(formatTimer)).toEqual(['00:59', '60:00', '00:00'])
  expect([59_999, 20 * 3_600_000].map(sessionMinutes)).toEqual([0, 240])
})
