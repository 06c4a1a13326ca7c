import { expect, test, vi } from 'vitest'
import type { Domains } from './compose.ts'
import type { ServiceCore } from './core/service-core.ts'
import { createRecoveries, startUpRepairs } from './recoveries.ts'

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

test('in a copy of the library, nothing says that a post was not sent before its disk has taken that it may be out', async () => {
  const holdBack = vi.fn().mockImplementationOnce(() => {
    throw Object.assign(new Error('disk full'), { code: 'ENOSPC' })
  })
  const recover = vi.fn()
  const domains = {
    creation: { holdBack() {} },
    stickers: { holdBack() {} },
    planning: { holdBack },
    mobile: { async stop() {} },
    publishing: { recover },
    research: {},
    youtube: {},
  } as unknown as Domains
  const core = { libraryAge: { isOlderCopy: () => true, accept() {} } } as unknown as ServiceCore
  const both = startUpRepairs(core, domains).filter(({ failure }) => /older copy|publications/.test(failure))
  const repairs = createRecoveries(both)
  await repairs.run()
  expect(recover).not.toHaveBeenCalled()
  await repairs.run()
  expect(recover).toHaveBeenCalledOnce()
})
