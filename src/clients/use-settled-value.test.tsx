import { expect, test } from 'vitest'
import { renderHook } from 'vitest-browser-react'
import { useSettledValue } from './use-settled-value.ts'

const pause = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms))

test('typing settles once, on what it ended with, and not at all when it was taken back', async () => {
  const seen: string[] = []
  const follow = (text = '') => {
    const settled = useSettledValue(text, 60)
    if (seen.at(-1) !== settled) seen.push(settled)
  }
  const { rerender } = await renderHook(follow, { initialProps: 'a' })
  for (const text of ['ab', 'abc']) {
    await rerender(text)
    await pause(20)
  }
  await expect.poll(() => seen).toEqual(['a', 'abc'])
  await rerender('abcd')
  await rerender('abc')
  await pause(120)
  expect(seen).toEqual(['a', 'abc'])
})
