import { expect, test } from 'vitest'
import { createCrashRule } from './crash-rule.ts'

test('what keeps crashing is left alone until a minute has become calmer', () => {
  let seconds = 0
  const nextDelay = createCrashRule(() => seconds * 1000)
  const delays = [0, 10, 20, 30, 70].map((at) => {
    seconds = at
    return nextDelay()
  })
  expect(delays).toEqual([500, 1000, 2000, undefined, 2000])
})
