/*
 * Checks which pictures of a slideshow are considered and how their word counts are requested,
 * with a fake request function in place of the network. The fake notes the addresses of each
 * request in `asked`, so the tests can tell how many requests went out and how large they were.
 */
import { beforeEach, expect, test, vi } from 'vitest'

let words: typeof import('./image-words.ts')
let asked: string[][]

beforeEach(async () => {
  // Known counts live in module variables; without a fresh module, an earlier test's pictures
  // would no longer be asked for.
  vi.resetModules()
  words = await import('./image-words.ts')
  asked = []
})

/** Stands in for the text recognition on the Mac. */
function recognition(answer: (media: string[]) => object, status = 200) {
  return async (_input: unknown, options: RequestInit = {}) => {
    const { media } = JSON.parse(String(options.body))
    asked.push(media)
    return new Response(JSON.stringify(answer(media)), { status })
  }
}

const threeWordsEach = recognition((media) => ({
  available: true,
  slides: media.map((address) => ({ media: address, ok: true, overlayWords: 3 })),
}))

test('a designed slide shows only its own picture, an older one the picture of the deck', () => {
  const slides = [
    { design: {}, image: '' },
    { image: '' },
    { image: '/media/a.png' },
    { design: {}, image: '/media/a.png' },
    { image: 'https://cdn.example/b.png' },
  ]
  expect(words.slideImageUrls(slides, '/media/deck.png')).toEqual(['/media/deck.png', '/media/a.png'])
  expect(words.slideImageUrls(null)).toEqual([])
})

test('every picture is measured once, at most 35 at a time', async () => {
  const addresses = Array.from({ length: 40 }, (_, n) => `/media/${n}.png`)
  expect(await words.measureImageWords(addresses, threeWordsEach)).toBe(true)
  expect(await words.measureImageWords(addresses, threeWordsEach)).toBe(true)
  // Of 40 addresses the first call sends 35 and the second the other 5, so the third has nothing
  // left to ask.
  expect(await words.measureImageWords(addresses, threeWordsEach)).toBe(false)
  expect(asked.map((media) => media.length)).toEqual([35, 5])
})

test('without text recognition the page asks once and stays quiet', async () => {
  const failing = recognition(() => ({ error: 'Bild nicht gefunden.' }), 400)
  expect(await words.measureImageWords(['/media/a.png'], failing)).toBe(false)
  const unavailable = recognition(() => ({ available: false, slides: [] }))
  // The refusal before left the picture unknown, so it is asked about again. Only `available:
  // false` stops the third call.
  expect(await words.measureImageWords(['/media/a.png'], unavailable)).toBe(false)
  expect(await words.measureImageWords(['/media/b.png'], threeWordsEach)).toBe(false)
  expect(asked).toHaveLength(2)
})
