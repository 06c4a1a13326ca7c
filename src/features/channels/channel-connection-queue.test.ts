import { expect, test } from 'vitest'
import {
  createGuidedConnectionQueue,
  type GuidedAction,
  reduceGuidedConnectionQueue,
} from './channel-connection-queue.ts'

const after = (...actions: GuidedAction[]) =>
  actions.reduce(reduceGuidedConnectionQueue, createGuidedConnectionQueue())

test('a failed channel stays due, and can be skipped', () => {
  const failed = after(
    { type: 'start' },
    { type: 'connected', platform: 'tiktok' },
    { type: 'failed', platform: 'instagram', error: 'scopes' },
  )
  expect(failed).toMatchObject({ active: true, current: 'instagram' })
  expect(failed.steps[1]).toMatchObject({ status: 'failed', error: 'scopes' })
  expect(reduceGuidedConnectionQueue(failed, { type: 'start' }).steps[1]).toMatchObject({
    status: 'pending',
    error: '',
  })
  expect(reduceGuidedConnectionQueue(failed, { type: 'skip', platform: 'instagram' }).current).toBe('youtube')
})

test('a run ends with its last step', () => {
  const done = after(
    { type: 'start' },
    { type: 'skip', platform: 'tiktok' },
    { type: 'connected', platform: 'instagram' },
    { type: 'connected', platform: 'youtube' },
  )
  expect(done).toMatchObject({ active: false, current: null })
})

test('stopping a run marks only what was under way', () => {
  const stopped = after({ type: 'start' }, { type: 'start', platform: 'tiktok' }, { type: 'cancel' })
  expect(stopped.steps.map(({ status }) => status)).toEqual(['cancelled', 'pending', 'pending'])
  expect(stopped).toMatchObject({ active: false, current: null })
})
