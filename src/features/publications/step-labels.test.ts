import { expect, test } from 'vitest'
import { stepLabel } from './step-labels.ts'

test.each([
  ['before-upload', 'Details ansehen'],
  ['during-upload', 'Auf Plattform prüfen'],
])('where a Short failed %s, its post offers “%s”', (failurePhase, label) => {
  const youtube = { status: 'failed', failurePhase }
  expect(
    stepLabel('look', { id: 'a', status: 'published', youtubeEnabled: true, channels: {}, youtube }),
  ).toBe(label)
})

test.each([
  ['scheduled', 'Nächster freier Termin'],
  ['missed', 'Neu planen'],
])('a press that moves a %s post at once says “%s”', (state, label) => {
  const planned = { state, slotAt: '2026-12-01T09:00:00Z' } as never
  expect(stepLabel('plan', { id: 'a', status: 'scheduled', channels: {}, planned })).toBe(label)
})
