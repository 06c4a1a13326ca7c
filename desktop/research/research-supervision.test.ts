import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { ResearchEngine } from '../parts.ts'
import { superviseResearch } from './research-supervision.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

function aSupervision() {
  const engine = {
    isBusy: () => false,
    connect: vi.fn(async () => {}),
    heartbeat: vi.fn(async () => true),
    runUserInitiated: vi.fn(async () => false as unknown),
  } satisfies ResearchEngine
  const desk = { report: vi.fn(), showResearchView: vi.fn(), parkResearchView: vi.fn() }
  const end = superviseResearch({ engine, ...desk, keepsRunning: true })
  return { engine, ...desk, end }
}

test('a lost worker is fetched back three times, and again after it was well', async () => {
  const { engine, report, end } = aSupervision()
  await vi.advanceTimersByTimeAsync(0)
  engine.heartbeat.mockResolvedValue(false)
  await vi.advanceTimersByTimeAsync(100_000)
  expect(engine.connect).toHaveBeenCalledTimes(1 + 3)
  expect(report).toHaveBeenLastCalledWith({ connected: false, error: 'Desktop engine heartbeat failed.' })
  engine.heartbeat.mockResolvedValueOnce(true)
  await vi.advanceTimersByTimeAsync(40_000)
  expect(engine.connect).toHaveBeenCalledTimes(1 + 3 + 1)
  end()
  await vi.advanceTimersByTimeAsync(60_000)
  expect(engine.connect).toHaveBeenCalledTimes(5)
})

test('the user sees the research browser when the platform asks for a person', async () => {
  const { engine, showResearchView, parkResearchView, end } = aSupervision()
  engine.runUserInitiated.mockRejectedValueOnce(new Error('timeout'))
  await vi.advanceTimersByTimeAsync(12_000)
  expect(showResearchView).not.toHaveBeenCalled()
  engine.runUserInitiated.mockRejectedValueOnce(new Error('TikTok zeigt eine Sicherheitsprüfung.'))
  await vi.advanceTimersByTimeAsync(12_000)
  expect(showResearchView).toHaveBeenCalledOnce()
  expect(parkResearchView).toHaveBeenCalledTimes(2)
  end()
})
