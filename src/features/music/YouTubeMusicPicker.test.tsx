import { afterEach, expect, test, vi } from 'vitest'
import { render } from 'vitest-browser-react'
import { openStreams } from '../../../tests/support/live-streams.ts'
import { YouTubeMusicPicker } from './YouTubeMusicPicker.tsx'

afterEach(() => {
  vi.unstubAllGlobals()
})

test('music that could not be had while the computer was away is there once it is back', async () => {
  const streams = openStreams()
  let isAway = true
  const track = {
    id: 'm1',
    title: 'Ruhe',
    artist: 'A',
    duration: 60,
    excerptStart: 0,
    moods: [],
    mood: 'Ruhig',
    license: 'L',
    previewUrl: '/m1',
  }
  vi.stubGlobal('fetch', async () => {
    if (isAway) throw new TypeError('Failed to fetch')
    return Response.json({ tracks: [track], recommendedId: 'm1' })
  })
  const states: string[] = []
  const onPick = vi.fn()
  await render(<YouTubeMusicPicker draftId="d1" onPick={onPick} onState={(state) => states.push(state)} />)
  await expect.poll(() => states.at(-1)).toBe('failed')
  isAway = false
  for (const stream of streams) stream.dispatchEvent(new MessageEvent('hello', { data: '{}' }))
  await expect.poll(() => states.at(-1)).toBe('ready')
  expect(onPick.mock.lastCall?.[0].track.id).toBe('m1')
})
