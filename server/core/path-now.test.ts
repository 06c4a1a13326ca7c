import { expect, test } from 'vitest'
import { pathNow } from './path-now.ts'

const data = '/Users/new/data'
const folder = `${data}/publications/a`

test.each([
  ['/Users/old/data/publications/a/uploads/tiktok/slide-1.jpg', `${folder}/uploads/tiktok/slide-1.jpg`],
  [`${folder}/slide-1.png`, `${folder}/slide-1.png`],
  // Files of others are nobody's to find, and no way leads out of the folder.
  ['/Users/old/data/publications/b/slide-1.png', '/Users/old/data/publications/b/slide-1.png'],
  ['/Users/old/data/publications/a/../b/slide-1.png', '/Users/old/data/publications/a/../b/slide-1.png'],
  ['https://old.test/publications/a/1.png', 'https://old.test/publications/a/1.png'],
])('%s is looked for at %s', (path, expected) => {
  expect(pathNow(path, data, 'publications/a')).toBe(expected)
})
