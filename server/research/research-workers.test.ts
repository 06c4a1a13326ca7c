/*
 * Moves a fake clock by hand and checks after each step which of two workers the registry prefers
 * and whom it lets claim a job.
 */
import { expect, test } from 'vitest'
import type { ResearchJob } from '../../src/models/research/research-job.ts'
import { createResearchWorkers } from './research-workers.ts'

test("what a person asked for goes to the desktop program while it is there, and to the extension when it isn't", () => {
  let time = 1_000_000
  const workers = createResearchWorkers({ clock: () => time })
  const desktop = { workerId: 'view', transport: 'desktop', workerProtocol: 3 }
  const extension = { workerId: 'chrome', transport: 'chrome', workerProtocol: 2 }
  const wish: ResearchJob = { id: '1', keyword: '', createdAt: '', status: 'pending', userInitiated: true }

  workers.heartbeat(desktop)
  time += 60_000
  const chrome = workers.seen(extension)
  expect(workers.status()).toMatchObject({ connected: true, transport: 'desktop', updateRequired: false })
  expect(workers.mayClaim(chrome, wish)).toBe(false)
  expect(workers.mayClaim(chrome, { ...wish, userInitiated: false })).toBe(true)
  expect(workers.mayClaim(chrome, { ...wish, status: 'running', workerId: 'chrome' })).toBe(true)

  // The desktop's heartbeat is now 71 seconds old, past the limit of 70, while the extension was
  // seen 11 seconds ago.
  time += 11_000
  expect(workers.status()).toMatchObject({ transport: 'chrome', updateRequired: true })
  expect(workers.mayClaim(workers.seen(extension), wish)).toBe(true)
  // Exactly 70 seconds is already too long. A clock set back by a day makes a worker stale as
  // well, because the distance counts in both directions.
  for (const passed of [70_000, -86_400_000]) {
    workers.heartbeat(desktop)
    time += passed
    expect(workers.status()).toMatchObject({ connected: false, transport: null })
  }
})
