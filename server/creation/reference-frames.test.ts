/*
 * Builds two frames from a template whose title font style is unknown to the design rules and
 * checks, with and without remix, that both keep the template's background.
 */
import { expect, test } from 'vitest'
import type { SlideDesign } from '../../src/models/slide/slide-types.ts'
import { referenceSlideFrames } from './reference-frames.ts'

test('a post that was read with a font that an update has dropped still makes slideshows', () => {
  // The cast gets a font style past the type that the type doesn't list.
  const visual = { background: '#102030', titleFontStyle: 'dropped' } as unknown as SlideDesign
  const blueprint = { slides: [{ visual }, { visual }] } as Parameters<
    typeof referenceSlideFrames
  >[0]['blueprint']
  for (const remix of [true, false]) {
    const slides = referenceSlideFrames({ count: 2, indices: [0, 1], blueprint, remix })
    expect(slides.map(({ design }) => design?.background)).toEqual(['#102030', '#102030'])
  }
})
