/*
 * These tests check that the search's state leads to one source by precedence, and that date
 * labels follow the calendar rather than hours gone by. The label test takes its words from German
 * but formats dates as en-US, so both parts can be told apart.
 */
import { expect, test } from 'vitest'
import { setCurrentLocale } from '../../locales/translate.ts'
import { resultsSource, searchDateLabel } from './results-source.ts'

test('the page knows whether its posts are fresh', () => {
  const search = {
    scope: 'search' as const,
    linkFocus: '',
    presetQuery: null,
    isTopicSearch: true,
    jobKeyword: 'Tea ',
    appliedQuery: 'tea',
    running: false,
  }
  expect(resultsSource(search)).toBe('fresh')
  expect(resultsSource({ ...search, running: true })).toBe('running')
  // A preset query wins over a running job, since 'running' needs presetQuery to be null.
  expect(resultsSource({ ...search, running: true, presetQuery: 'tea' })).toBe('saved')
  expect(resultsSource({ ...search, linkFocus: '12345678' })).toBe('link')
  expect(resultsSource({ ...search, scope: 'saved', linkFocus: '12345678' })).toBe('bookmarks')
})

test('a day begins at midnight, not a day ago', () => {
  setCurrentLocale('de')
  const at = (text: string) => new Date(text).getTime()
  // Now is one minute past midnight, so 23:59 is two minutes old and still counts as yesterday.
  const label = (text: string) => searchDateLabel(at(text), { now: at('2026-03-02T00:01'), locale: 'en-US' })
  expect(label('2026-03-01T23:59')).toMatch(/^gestern, 23:59/)
  expect(label('2026-03-02T00:00')).toMatch(/^heute, 00:00/)
  expect([label('2026-02-28T12:00'), label('2026-03-03T12:00'), label('2025-03-03T12:00')]).toEqual([
    'Feb 28',
    'Mar 3',
    'Mar 3, 2025',
  ])
})
