import { expect, test } from 'vitest'
import { createRecoveries } from './recoveries.ts'

test('what the others build on is repaired before them, also where the disk refuses it at first', async () => {
  const done: string[] = []
  let isFull = true
  const recoveries = createRecoveries([
    {
      failure: 'Sent posts:',
      isFirst: true,
      run() {
        if (isFull) throw Object.assign(new Error('disk full'), { code: 'ENOSPC' })
        done.push('sent posts')
      },
    },
    { failure: 'Plans:', run: () => void done.push('plans') },
  ])
  expect(await recoveries.run()).toMatchObject({ status: 507 })
  expect(done).toEqual([])
  isFull = false
  expect(await recoveries.run()).toBeUndefined()
  expect(done).toEqual(['sent posts', 'plans'])
  expect(recoveries.areDone()).toBe(true)
})
