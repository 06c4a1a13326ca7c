import { describe, expect, test } from 'vitest'
import { extractUrl, looksLikeLink, parsePostLink, resolvedTikTokPost } from './post-link.ts'

const id = '7301234567890123456'
const photo = `https://www.tiktok.com/@Some.One/photo/${id}`

describe('a pasted link', () => {
  const links: { pasted: string; leadsTo: string | undefined }[] = [
    { pasted: `Look at this (${photo}?lang=en&x=1).`, leadsTo: photo },
    { pasted: `m.tiktok.com/@Some.One/photo/${id}//`, leadsTo: photo },
    { pasted: `https://TikTok.com:443/@Some.One/video/${id}#top`, leadsTo: photo.replace('photo', 'video') },
    { pasted: `\u2068${photo}\u2069\u200b`, leadsTo: photo },
    { pasted: photo.replace('@', '%40'), leadsTo: photo },
    { pasted: 'vm.tiktok.com/ZMabc123', leadsTo: 'https://vm.tiktok.com/ZMabc123/' },
    {
      pasted: 'Schau dir Kims Beitrag an! https://tt.site/t/ZMabc123/?_r=1',
      leadsTo: 'https://www.tt.site/t/ZMabc123/',
    },
    { pasted: 'https://www.tt.site/about', leadsTo: undefined },
    { pasted: 'http://tiktok.com/t/ZMabc123', leadsTo: 'https://www.tiktok.com/t/ZMabc123/' },
    { pasted: 'instagram.com/someone/p/Cabc12/?img=2', leadsTo: 'https://www.instagram.com/p/Cabc12/' },
    { pasted: 'https://instagram.com/reels/Cabc12', leadsTo: 'https://www.instagram.com/reel/Cabc12/' },
    { pasted: 'https://www.tiktok.com/@Some.One', leadsTo: undefined },
    { pasted: 'https://www.tiktok.com/@Some.One/photo/1234567', leadsTo: undefined },
    { pasted: `https://name:word@www.tiktok.com/@Some.One/photo/${id}`, leadsTo: undefined },
    { pasted: `https://www.tiktok.com:8443/@Some.One/photo/${id}`, leadsTo: undefined },
    { pasted: `https://www.tiktok.com.example.org/@Some.One/photo/${id}`, leadsTo: undefined },
    { pasted: `https://example.org then ${photo}`, leadsTo: undefined },
  ]
  for (const { pasted, leadsTo } of links) {
    test(`${pasted} leads to ${leadsTo ?? 'no post'}`, () => expect(parsePostLink(pasted)?.url).toBe(leadsTo))
  }
})

test('a video link knows the address of the slides', () => {
  expect(parsePostLink(photo.replace('photo', 'video'))).toMatchObject({
    mediaType: 'video',
    canonicalUrl: photo,
  })
})

test('only a post counts as the end of a short link', () => {
  expect(resolvedTikTokPost(photo)?.url).toBe(photo)
  expect(resolvedTikTokPost('https://vm.tiktok.com/ZMabc123')).toBeNull()
  expect(resolvedTikTokPost('https://instagram.com/p/Cabc12')).toBeNull()
})

test('a long text and plain words hold no link', () => {
  expect(looksLikeLink(`${photo} ${'x'.repeat(4000)}`)).toBe(false)
  expect(looksLikeLink('morning routine')).toBe(false)
  expect(extractUrl(null)).toBe('')
})
