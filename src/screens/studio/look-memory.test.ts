import { expect, test } from 'vitest'
import { setSlideLook } from '../../models/editor/slide-look.ts'
import type { Slide } from '../../models/slide/slide-types.ts'
import { changeFont, setElementLook } from './deck-operations.ts'
import { createLookMemory } from './look-memory.ts'
import type { OpenDeck } from './open-deck.ts'

const inBox = (titleLineHeight: number) => {
  const design = {
    titleTextLook: 'tiktok-box',
    titleFontStyle: 'inter',
    titleFontWeight: 700,
    titleLineHeight,
  }
  return { title: 'Title', body: '', design, layers: [], image: '' } as unknown as Slide
}

test.each([
  [
    'taken off',
    inBox(1.3),
    (slide: Slide) => setElementLook(slide, 'title', { look: null }, null),
    undefined,
  ],
  ['taken off the slide', inBox(1.3), (slide: Slide) => setSlideLook(slide, { look: null }), undefined],
  ['taken off lines of their own', inBox(1.1), (slide: Slide) => setSlideLook(slide, { look: null }), 1.1],
  ['taken off by a font', inBox(1.3), (slide: Slide) => changeFont(slide, 'oswald', 700, null), 1.3],
])('a look that came with the slideshow, %s: the lines of its text', (_, slide, change, lineHeight) => {
  const deck = { follow: () => {} } as unknown as OpenDeck
  const looks = createLookMemory(deck, () => ({ theme: 'paper', lightBehind: () => null }))
  const [plain] = looks.settle([slide], [change(slide)])
  expect(plain?.design?.titleTextLook).toBeUndefined()
  expect(plain?.design?.titleLineHeight).toBe(lineHeight)
  // Whoever returns to the look has the text as it was.
  const again = setElementLook(plain!, 'title', { look: 'tiktok-box' }, null)
  if (lineHeight !== 1.3) expect(looks.settle([plain!], [again])[0]?.design).toMatchObject(slide.design!)
})
