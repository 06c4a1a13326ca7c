import { expect, test, vi } from 'vitest'
import { bringServiceUp, createServiceRevival } from './service-care.ts'

const healthy = { healthy: true, action: 'started' } as const
const silent = { healthy: false, action: 'timeout' } as const

function aService() {
  const service = {
    ensure: vi.fn(async () => healthy as typeof healthy | typeof silent),
    isHealthy: async () => false,
    isStarting: () => false,
    stop: vi.fn(),
  }
  return { service, askUser: vi.fn(async () => 'retry' as 'retry' | 'quit'), onRetry: vi.fn() }
}

test('a service that does not come is tried again for as long as the user wants', async () => {
  const care = aService()
  care.service.ensure.mockResolvedValue(silent)
  care.askUser.mockResolvedValueOnce('retry').mockResolvedValueOnce('quit')
  expect(await bringServiceUp(care)).toBe(false)
  expect(care.service.stop).toHaveBeenCalledOnce()
})

test('a service that keeps ending is reported instead of started for ever', async () => {
  const care = aService()
  const revive = createServiceRevival(care)
  for (const _loss of [1, 2, 3]) expect(await revive()).toBe(true)
  expect(care.askUser).not.toHaveBeenCalled()
  care.askUser.mockResolvedValue('quit')
  expect(await revive()).toBe(false)
})
