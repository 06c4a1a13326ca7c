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
