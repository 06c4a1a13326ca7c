import { expect, test } from 'vitest'
import { createVerificationCache } from './verification-cache.ts'

test('a check that failed is made again, one that succeeded is not', async () => {
  const cache = createVerificationCache({ limit: 2 })
  const outcomes = [Promise.reject(new Error('damaged')), Promise.resolve('whole')]
  const check = () => outcomes.shift()!
  await expect(cache.verify('file:1', check)).rejects.toThrow('damaged')
  expect(await cache.verify('file:1', check)).toBe('whole')
  expect(await cache.verify('file:1', check)).toBe('whole')
})
