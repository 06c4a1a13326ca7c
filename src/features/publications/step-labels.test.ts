import { expect, test } from 'vitest'
import { postSteps } from '../../models/publishing/post-steps.ts'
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

test('a post that gave its time to a corrected version only ends the search for it', () => {
  const instagram = { status: 'uncertain', autoConfirm: { status: 'checking' } }
  const channels = { tiktok: { status: 'ready' }, instagram } as never
  const replaced = { id: 'a', status: 'blocked', scheduledAt: null, replacedBy: 'b', channels }
  expect(postSteps(replaced)).toContain('cancel')
  expect(stepLabel('cancel', replaced)).toBe('Prüfung beenden')
  const planned = { id: 'b', status: 'scheduled', scheduledAt: '2026-12-01T09:00:00Z', channels }
  expect(stepLabel('cancel', planned)).toBe('Termin aufheben')
})
