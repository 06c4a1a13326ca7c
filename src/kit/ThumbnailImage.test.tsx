import { expect, test, vi } from 'vitest'
import { render } from 'vitest-browser-react'
import { openStreams } from '../../tests/support/live-streams.ts'
import { ThumbnailImage } from './ThumbnailImage.tsx'
import { thumbnailUrl } from './thumbnail-url.ts'

const addresses = [
  { from: '/media/a.jpg', to: '/media/a.jpg?w=360' },
  {
    from: `${location.origin}/publication-media/p1/2?v=3#x`,
    to: `${location.origin}/publication-media/p1/2?v=3&w=360#x`,
  },
  { from: '/discover-slide/1234567890/2', to: '/discover-slide/1234567890/2?w=360' },
  { from: '/media/a.jpg?w=720' },
  { from: '/ui/starter/a.jpg' },
  { from: 'https://elsewhere.example/media/a.jpg' },
  { from: 'data:image/png;base64,AAAA' },
]
for (const { from, to = from } of addresses) {
  test(`${from} is small at ${to}`, () => expect(thumbnailUrl(from, 360)).toBe(to))
}

test('without a thumbnail the original is tried, and only its failure is reported', async () => {
  const missing: (string | null)[] = []
  const note = ({ target }: Event) => missing.push((target as Element).getAttribute('src'))
  document.addEventListener('error', note, { capture: true })
  const failed = vi.fn()
  await render(<ThumbnailImage src="/media/gone.jpg" loading="eager" onError={failed} />)
  await expect.poll(() => failed.mock.calls.length).toBe(1)
  document.removeEventListener('error', note, { capture: true })
  expect(missing).toEqual(['/media/gone.jpg?w=720', '/media/gone.jpg'])
})

test('a picture that the phone could not load is asked for again once the computer is back', async () => {
  const streams = openStreams()
  const { container } = await render(<ThumbnailImage src="/media/away.jpg" loading="eager" />)
  const shown = () => container.querySelector('img')!
  await expect.poll(() => shown().dataset.failed).toBe('true')
  const missing = shown()
  streams[0]!.dispatchEvent(new MessageEvent('hello', { data: '{}' }))
  await expect.poll(() => missing.isConnected).toBe(false)
  await expect.poll(() => shown().dataset.failed).toBe('true')
})
