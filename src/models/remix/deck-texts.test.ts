/*
 * Checks that a finished slide can swap its words for those of a variant and back without losing
 * text size or position. Each test builds a slide with `slideWith`, passes it through
 * `withVariant` by way of `choose`, and compares the design or the drawn sizes.
 */
import { expect, test } from 'vitest'
import { sizingContext } from '../slide/sizing-context.ts'
import type { Slide, SlideDesign } from '../slide/slide-types.ts'
import { fitDesignToSafeArea } from '../slide/text-placement.ts'
import { drawnTextSizing } from '../slide/text-sizing.ts'
import { withVariant } from './deck-texts.ts'

const short = { title: 'Die Ecke, die keiner sieht', body: 'Eine Lampe genügt.' }
const long = {
  title: 'Warum niemand die kleine Ecke hinter der Tür nutzt',
  body: 'Eine einzige warme Lampe genügt, jeden Abend.',
}
/**
 * Measures the size that is really drawn, since fitting may differ from the font size in the
 * design.
 */
const sizesOf = (slide: Slide) =>
  (['title', 'body'] as const).map((role) => drawnTextSizing(sizingContext(), slide, role).fit.size)
const slideWith = (words: typeof short, design: SlideDesign): Slide =>
  fitDesignToSafeArea({ ...words, image: '', imagePrompt: '', design, layers: [] }, { hug: true })
/**
 * The job has no preparation, so `textIndexAt` falls back to the position and slide 0 takes text
 * 0.
 */
const choose = (slide: Slide, words: typeof short): Slide =>
  withVariant([slide], { language: 'de' }, { slides: [words] } as never)[0]!

test.each([
  { layout: 'editorial', titleFontSize: 72, bodyFontSize: 36 },
  { layout: 'centered', titleFontSize: 64, bodyFontSize: 40, titleTextLook: 'tiktok-classic' },
] as const)('the longer words of the other text are as large as the first ones: $layout', (design) => {
  const made = slideWith(short, design)
  const other = choose(made, long)
  expect(other).toMatchObject(long)
  expect(sizesOf(other)).toEqual(sizesOf(made))
  // Whoever only had a look at the other text finds the first one where it was.
  const { titleY, bodyY } = made.design!
  const back = choose(other, short)
  expect(back.design).toMatchObject({ titleY, bodyY })
  expect(sizesOf(back)).toEqual(sizesOf(made))
})

// `corner` must survive both swaps exactly, while `others` only sets the scene. In the second case
// the gap between title and body is far above 0.06, so the body isn't pulled up below the title.
test.each([
  ['further to the right', { titleX: 0.3, bodyX: 0.3 }, {}],
  ['apart', { titleY: 0.06 }, { bodyY: 0.8 }],
  ['in a narrow column', { titleX: 0.5, titleY: 0.1 }, { titleWidth: 0.35, titleHeight: 0.3 }],
])('texts that were placed by hand stay there with other words: %s', (_place, corner, others) => {
  const made = slideWith(short, { layout: 'editorial', titleFontSize: 72, bodyFontSize: 36 })
  const placed = { ...made, design: { ...made.design, ...corner, ...others } }
  const other = choose(placed, long)
  expect(other.design).toMatchObject(corner)
  expect(choose(other, short).design).toMatchObject(corner)
})

test('a text follows a title that takes fewer lines', () => {
  const made = slideWith(long, { layout: 'editorial', titleFontSize: 72, bodyFontSize: 36 })
  // From the bottom of the title to the top of the body, in slide heights. `withOtherWords`
  // carries a gap of up to 0.06 over to the new title height.
  const gapOf = ({ design }: Slide) => design!.bodyY! - design!.titleY! - design!.titleHeight!
  expect(gapOf(choose(made, short))).toBeCloseTo(gapOf(made), 2)
})
