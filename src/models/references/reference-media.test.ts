/*
 * Runs a table of posts through `slidePreviews` and compares the resulting addresses, in slide
 * order, with the expected ones. A separate test covers the slide count.
 */
import { expect, test } from 'vitest'
import type { JsonRecord } from '../core/json.ts'
import { previewSlideCount, slidePreviews } from './reference-media.ts'

/**
 * Has 19 digits, within the 8 to 25 that `slidePreviews` demands before it builds service
 * addresses; `mine` below fails that.
 */
const id = '7301234567890123456'
const file = (index: number) => ({ index, url: `/media/${id}-${index}.jpg` })
/**
 * Not under `/media/`, so it is replaced once the slide count exceeds the pictures at hand.
 */
const cover = { index: 1, url: 'data:image/jpeg;base64,AAAA' }

const posts: [string, JsonRecord | null, (string | undefined)[]][] = [
  ['saved originals stand for themselves', { id, files: [file(2), file(1)] }, [file(1).url, file(2).url]],
  [
    'slides that are not saved come through the service',
    { id, files: [file(1)], slideCount: 3 },
    [file(1).url, `/discover-slide/${id}/2`, `/discover-slide/${id}/3`],
  ],
  ['a small cover is shown only where it is all there is', { id, discoveryPreview: cover }, [cover.url]],
  [
    'and gives way to the slide itself',
    { id, discoveryPreview: cover, slideCount: 2 },
    [`/discover-slide/${id}/1`, `/discover-slide/${id}/2`],
  ],
  [
    'pictures from elsewhere are never shown',
    { id, previewFiles: [{ index: 1, url: 'https://x.example/a.jpg' }] },
    [],
  ],
  ['a post typed in by hand has no address', { id: 'mine', slideCount: 4 }, []],
  ['a missing post has none', null, []],
]
for (const [name, post, urls] of posts) {
  test(name, () => expect(slidePreviews(post).map(({ url }) => url)).toEqual(urls))
}

test('an impossible slide count is no count', () => {
  // 36 exceeds the limit of 35, so the larger of 0 saved originals and 2 captured slides counts.
  expect(previewSlideCount({ slideCount: 36, slides: [{}, {}] })).toBe(2)
})
