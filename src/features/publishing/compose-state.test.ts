import { expect, test } from 'vitest'
import { captionLayout } from './compose-state.ts'

const live = { status: 'published' } as const
const onInstagram = { channels: { instagram: live } }
const onBoth = { channels: { tiktok: live, instagram: live } }
const short = { channels: {}, youtubeEnabled: true }
const alone = [
  { after: 'no post', posts: [], main: 'tiktok' },
  { after: 'a post on Instagram alone', posts: [onInstagram], main: 'instagram' },
  // There, Instagram may have had a description of its own.
  { after: 'one that went to TikTok, too', posts: [onInstagram, onBoth], main: 'tiktok' },
  { after: 'one with a Short', posts: [short], main: 'tiktok' },
]
for (const { after, posts, main } of alone) {
  test(`further channels alone get the text of ${main} after ${after}`, () => {
    const layout = captionLayout({ channels: [], youtubeEnabled: false, hasTiktok: true, posts })
    expect(layout.main).toBe(main)
  })
}
