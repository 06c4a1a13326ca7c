import { expect, test } from 'vitest'
import { renderGeometry } from './render-formats.ts'

test('a tall picture holds the composition in its middle', () => {
  const short = renderGeometry('youtube')
  expect(short).toEqual({
    id: 'youtubeShort',
    width: 1080,
    height: 1920,
    safe: { x: 0, y: 285, width: 1080, height: 1350 },
  })
  short.safe.y = 0
  expect(renderGeometry('youtubeShort').safe.y, 'callers get copies').toBe(285)
})

test('unknown formats are drawn as drafts', () => {
  for (const name of [undefined, 'square', 'toString']) expect(renderGeometry(name).id).toBe('draft')
})
