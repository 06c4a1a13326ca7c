import { expect, test, vi } from 'vitest'
import { render } from 'vitest-browser-react'
import { openStreams } from '../../../tests/support/live-streams.ts'
import { ApiChannelNumbers } from './OtherResults.tsx'

test('numbers that could not be loaded are no trouble any more once their post is reported deleted', async () => {
  const streams = openStreams()
  const post = { id: 'p1', channel: 'bluesky', status: 'published', deletionReport: null as object | null }
  vi.stubGlobal('fetch', async (path: string) => {
    if (path.includes('metrics')) return Response.json({ error: 'Nicht geladen.' }, { status: 502 })
    const channels = { bluesky: { status: 'connected', accountId: 'a1' } }
    return Response.json(path.includes('channel-posts') ? { posts: [post] } : { channels })
  })
  const screen = await render(<ApiChannelNumbers />)
  await screen.getByRole('button', { name: 'Zahlen laden' }).click()
  await expect.element(screen.getByText('Nicht geladen.')).toBeVisible()
  post.deletionReport = {}
  for (const stream of streams) stream.dispatchEvent(new MessageEvent('hello', { data: '{}' }))
  await expect.element(screen.getByText('Nicht geladen.')).not.toBeInTheDocument()
})
