import { expect, test } from 'vitest'
import { createWorkQueue } from './work-queue.ts'

test('work waits for its turn, and a failure holds up none', async () => {
  const queue = createWorkQueue()
  const steps: string[] = []
  const step = (name: string, ms: number) => async () => {
    steps.push(`${name} begins`)
    await new Promise((resolve) => setTimeout(resolve, ms))
    steps.push(`${name} ends`)
    if (name === 'first') throw new Error('failed')
    return name
  }
  const [first, second] = [queue(step('first', 10)), queue(step('second', 1))]
  await expect(first).rejects.toThrow('failed')
  expect(await second).toBe('second')
  expect(steps).toEqual(['first begins', 'first ends', 'second begins', 'second ends'])
})
