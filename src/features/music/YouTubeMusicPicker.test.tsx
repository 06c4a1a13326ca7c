/*
 * Checks in a real browser how the music picker loads, recovers and keeps a choice. Each test
 * replaces fetch with its own answers, renders the picker and reads the results from its
 * callbacks. Loading is asynchronous, so the tests poll for a state or a number of calls before
 * they go on.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { render } from 'vitest-browser-react'
import { openStreams } from '../../../tests/support/live-streams.ts'
import { aSlide } from '../../../tests/support/video-projects.ts'
import { YouTubeMusicPicker } from './YouTubeMusicPicker.tsx'

// Otherwise one test's fetch would answer in the next.
afterEach(() => {
  vi.unstubAllGlobals()
})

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

test('music that could not be had while the computer was away is there once it is back', async () => {
  const streams = openStreams()
  let isAway = true
  vi.stubGlobal('fetch', async () => {
    // A rejected fetch, not an error response: this is how a missing connection looks to the page.
    if (isAway) throw new TypeError('Failed to fetch')
    return Response.json({ tracks: [track], recommendedId: 'm1' })
  })
  const states: string[] = []
  const onPick = vi.fn()
  await render(<YouTubeMusicPicker draftId="d1" onPick={onPick} onState={(state) => states.push(state)} />)
  await expect.poll(() => states.at(-1)).toBe('failed')
  // The connection has to be back before the streams say hello, as that greeting sets off the new
  // attempt, which would otherwise fail again.
  isAway = false
  for (const stream of streams) stream.dispatchEvent(new MessageEvent('hello', { data: '{}' }))
  await expect.poll(() => states.at(-1)).toBe('ready')
  expect(onPick.mock.lastCall?.[0].track.id).toBe('m1')
})

test('a track that somebody comes back to begins where they had let it begin', async () => {
  // The second track proposes 5 and the first 0, so the 12 expected for the first can only come
  // from the initial selection.
  const tracks = [track, { ...track, id: 'm2', title: 'Regen', excerptStart: 5 }]
  vi.stubGlobal('fetch', async () => Response.json({ tracks, recommendedId: 'm1' }))
  const onPick = vi.fn()
  const initialSelection = { trackId: 'm1', excerptStart: 12 }
  const page = await render(
    <YouTubeMusicPicker draftId="d1" initialSelection={initialSelection} onPick={onPick} />,
  )
  const choice = page.getByRole('combobox')
  // The first track was taken at 12 on loading, and that start is remembered for it. The second
  // has no remembered start yet and begins at its own 5.
  for (const [id, excerptStart] of [
    ['m2', 5],
    ['m1', 12],
  ] as const) {
    await choice.selectOptions(id)
    expect(onPick.mock.lastCall?.[0]).toMatchObject({ track: { id }, excerptStart })
  }
})

test('proposed music stays where it began once the film is cut to it', async () => {
  // The fake service proposes the length of the first slide as the start, so every change of the
  // film brings a different proposal.
  const excerptStart = ({ slides }: { slides: { videoDurationSeconds: number }[] }) =>
    slides[0]!.videoDurationSeconds
  vi.stubGlobal('fetch', async (_url: string, { body }: RequestInit) =>
    Response.json({
      tracks: [{ ...track, excerptStart: excerptStart(JSON.parse(String(body))) }],
      recommendedId: 'm1',
    }),
  )
  const onPick = vi.fn()
  const pickerFor = (videoDurationSeconds: number) => {
    const slides = [{ ...aSlide(), videoDurationSeconds }]
    return (
      <YouTubeMusicPicker draftId="d1" draft={{ title: 'Kaffee', musicMood: '', slides }} onPick={onPick} />
    )
  }
  const page = await render(pickerFor(4))
  // Wait for the first pick before rendering again: a changed film aborts a load still under way,
  // and there would be no earlier choice to keep.
  await expect.poll(() => onPick.mock.calls.length).toBe(1)
  await page.rerender(pickerFor(5))
  await expect.poll(() => onPick.mock.calls.length).toBe(2)
  // The second call proves that the music was asked for again. That answer proposed 5, yet the
  // start stays at the 4 taken first.
  expect(onPick.mock.lastCall?.[0].excerptStart).toBe(4)
})
