import { expect, test } from 'vitest'
import { isUntouchedBundledExample } from './example-drafts.ts'

const slide = { title: '', body: '', imagePrompt: '', layers: [], image: '/media/example-1b2c.jpg' }
const example = {
  id: 'example-fitness-story-1a2b3c4d',
  example: true,
  exampleKey: 'fitness-story',
  slides: [slide, { ...slide, image: '' }],
  source: { id: null },
  sourceImageRightsConfirmed: false,
  createdAt: '2026-10-20T10:00:01.000Z',
  updatedAt: '2026-10-20T10:00:00.000Z',
}

test('an example as it was delivered is recognised', () => {
  expect(isUntouchedBundledExample(example)).toBe(true)
})

const touched = {
  'saved again': { updatedAt: '2026-10-20T10:00:02.000Z' },
  'saved through the editor, which keeps no creation time': { createdAt: undefined },
  'with a title': { slides: [slide, { ...slide, title: 'Neu' }] },
  'with another picture': { slides: [slide, { ...slide, image: '/media/1.jpg' }] },
  'with a slide less': { slides: [slide] },
  'under another id': { id: 'fitness-story-1' },
  'of an unknown kind': { exampleKey: 'holiday', id: 'example-holiday-1' },
  'made from a captured post': { source: { id: '7123456789' } },
}
for (const [how, change] of Object.entries(touched)) {
  test(`a draft ${how} is the person's own`, () => {
    expect(isUntouchedBundledExample({ ...example, ...change })).toBe(false)
  })
}
