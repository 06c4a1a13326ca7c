import { expect, test } from 'vitest'
import { detectStartIntent, parseSocialLink } from './start-intent.ts'

const post = 'https://www.tiktok.com/@loma.tea/photo/7300000000000000001'

const links = [
  {
    text: `Look (${post}?is_from=1).`,
    gives: { url: post, kind: 'photo', supported: true, handle: 'loma.tea' },
  },
  { text: 'tiktok.com/@a/photo/73000000/more', gives: { url: 'https://www.tiktok.com/@a/photo/73000000' } },
  { text: `\u2068${post.replace('@', '%40')}\u2069`, gives: { url: post, supported: true } },
  { text: 'm.tiktok.com/@a/video/73000000', gives: { kind: 'video', supported: false, reason: 'video' } },
  { text: 'https://www.tiktok.com/@a/', gives: { kind: 'profile', reason: 'not-a-post' } },
  { text: 'https://www.tiktok.com/@a/photo/7300000', gives: { kind: 'other', reason: 'not-a-post' } },
  {
    text: 'https://www.tiktok.com/t/ZTabc/?x=1',
    gives: { kind: 'short', url: 'https://www.tiktok.com/t/ZTabc/' },
  },
  { text: 'https://vm.tiktok.com/ZTabc', gives: { kind: 'short', reason: 'short-link' } },
  {
    text: 'Schau dir Loma an! https://www.tt.site/t/ZTabc/',
    gives: { kind: 'short', reason: 'short-link' },
  },
  {
    text: 'instagram.com/reels/Cx_1-a/',
    gives: {
      kind: 'reel',
      postId: 'Cx_1-a',
      url: 'https://www.instagram.com/reels/Cx_1-a',
      reason: 'instagram',
    },
  },
]
for (const { text, gives } of links) {
  test(`the link in "${text}" is understood`, () => expect(parseSocialLink(text)).toMatchObject(gives))
}

const intents = {
  empty: ['', '  \n '],
  link: [post, 'https://example.com/a', 'www.example.com'],
  niche: ['morning routine', 'Kaffee 2024', 'a'.repeat(48), '  slow   living at home '],
  idea: [
    'Warum Kaffee schadet',
    'five things that changed every morning',
    'coffee!',
    'top 5 cafés',
    'a'.repeat(49),
    'see https://example.com/a',
    'Tea vs. coffee',
  ],
}
for (const [kind, texts] of Object.entries(intents)) {
  for (const text of texts)
    test(`"${text}" is "${kind}"`, () => expect(detectStartIntent(text).kind).toBe(kind))
}
