/*
 * Checks `verdict` around its limits: a share of 45 against the default 50 gives -10, weaker than
 * the -5 of 95,000 views against 100,000, and still counts as near.
 */
import { expect, test } from 'vitest'
import { verdict } from './account-verdict.ts'

test.each([
  [{ slideshowShare: 60, views: 200_000, windowDays: 30 }, {}, 'passed', 20],
  [{ slideshowShare: 45, views: 95_000, windowDays: 30 }, {}, 'near', -10],
  [{ slideshowShare: 90, views: 80_000, windowDays: 30 }, {}, 'failed', -20],
  [{ slideshowShare: 0, views: 10, windowDays: 0 }, { minShare: 0, minViews: 0, windowDays: 0 }, 'passed', 0],
  [{ slideshowShare: 90, views: 200_000, windowDays: 0 }, {}, 'unknown', null],
  [{ slideshowShare: null, views: 200_000, windowDays: 30 }, {}, 'unknown', null],
])('the account %o measured by %o is %s', (account, filters, status, margin) => {
  expect(verdict(account, filters)).toMatchObject({ status, margin })
})
