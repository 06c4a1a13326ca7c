import { expect, test } from 'vitest'
import { sizingContext } from '../slide/sizing-context.ts'
import type { Slide } from '../slide/slide-types.ts'
import { fitDesignToSafeArea } from '../slide/text-placement.ts'
import { drawnTextSizing } from '../slide/text-sizing.ts'
import { withVariant } from './deck-texts.ts'

const short = { title: 'Die Ecke, die keiner sieht', body: 'Eine Lampe genügt.' }
const long = {
  title: 'Warum niemand die kleine Ecke hinter der Tür nutzt',
  body: 'Eine einzige warme Lampe genügt, jeden Abend.',
}
const sizesOf = (slide: Slide) =>
  (['title', 'body'] as const).map((role) => drawnTextSizing(sizingContext(), slide, role).fit.size)

test.each([
  { layout: 'editorial', titleFontSize: 72, bodyFontSize: 36 },
  { layout: 'centered', titleFontSize: 64, bodyFontSize: 40, titleTextLook: 'tiktok-classic' },
] as const)('the longer words of the other text are as large as the first ones: $layout', (design) => {
  const made = fitDesignToSafeArea({ ...short, image: '', design, layers: [] } as unknown as Slide, {
    hug: true,
  })
  const job = { language: 'de', preparation: { slides: [{ design }] } } as never
  const choose = (slide: Slide, words: object) =>
    withVariant([slide], job, { slides: [words] } as never)[0] as Slide
  const other = choose(made, long)
  expect(other).toMatchObject(long)
  expect(sizesOf(other)).toEqual(sizesOf(made))
  expect(sizesOf(choose(other, short))).toEqual(sizesOf(made))
})
