import '../../kit/tokens.css'
import { expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import type { ChannelPostRecord } from '../../clients/api-channels-client.ts'
import { wishFor } from '../../clients/page-wishes.ts'
import { OtherChannelPosts } from './OtherChannelPosts.tsx'
import { PublishedLibrary } from './PublishedLibrary.tsx'

test('on a phone, too, one reads how a post on another channel stands', async () => {
  const sent = { channel: 'bluesky', title: 'Regentage', createdAt: '2026-05-04T08:00:00.000Z' }
  const posts = ['published', 'uncertain'].map((status) => ({ ...sent, id: status, status }))
  await render(
    <div className="sent" style={{ width: 358 }}>
      <OtherChannelPosts
        posts={posts as ChannelPostRecord[]}
        titleOf={() => ''}
        toDraft={() => undefined}
        onChanged={async () => {}}
      />
    </div>,
  )
  for (const status of ['Live', 'Unklar · bitte prüfen']) {
    const word = page.getByText(status, { exact: true }).element()
    expect(word.scrollWidth, status).toBeLessThanOrEqual(word.clientWidth)
  }
})

test('whoever looks at an unclear post on a phone, where they can say nothing of it, reads where that goes', async () => {
  vi.stubGlobal('vazuvedDesktop', { __mobileAccessShim: true })
  const post = { channel: 'pinterest', createdAt: '2026-05-04T08:00:00.000Z', error: { message: 'Unklar.' } }
  await render(
    <OtherChannelPosts
      posts={[{ ...post, id: 'one', status: 'uncertain' } as ChannelPostRecord]}
      titleOf={() => ''}
      toDraft={() => undefined}
      onChanged={async () => {}}
    />,
  )
  expect(page.getByRole('listitem').element().textContent).toContain('Weiter geht es')
  vi.unstubAllGlobals()
})

test('a year of posts on other channels is drawn bit by bit, and one of the first is still led to', async () => {
  const sent = { channel: 'bluesky', status: 'published', createdAt: '2026-05-04T08:00:00.000Z' }
  const posts = Array.from({ length: 300 }, (_, day) => ({ ...sent, id: `${day}`, title: `Tag ${day}.` }))
  vi.stubGlobal('fetch', async () => Response.json({ publications: [], posts }))
  await render(<PublishedLibrary drafts={[]} onDraft={async () => {}} onResult={() => {}} />)
  await expect.element(page.getByText('Tag 0.')).toBeVisible()
  expect(page.getByRole('listitem').elements().length).toBeLessThan(150)
  wishFor('published-library', { channelPost: '299' })
  await expect.element(page.getByText('Tag 299.')).toBeInViewport()
  vi.unstubAllGlobals()
})
