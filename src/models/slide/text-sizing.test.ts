/*
 * Checks the requested size, font, inset, colours and wrapped lines that text sizing derives from
 * a slide's design, and the x position its lines are anchored at. Sizing runs against a fake
 * measuring context with fixed-width characters, so results don't depend on installed fonts.
 */
import { describe, expect, test } from 'vitest'
import type { SlideDesign } from './slide-types.ts'
import { referenceTextAnchor, referenceTextSizing } from './text-sizing.ts'

/** Every code unit is half as wide as the font is tall. */
const ctx = {
  font: '',
  // Reads the size back from `font`, so a font with a px size must be set first; without one the
  // match is null and this throws. Four characters at 76px measure 152.
  measureText(text: string) {
    return { width: (text.length * Number.parseFloat(/([\d.]+)px/.exec(ctx.font)![1]!)) / 2 }
  },
}

const sizing = (design: SlideDesign, title = 'Ruhe', body = 'Ein Satz') => ({
  title: referenceTextSizing(ctx, { title, body, design }, 'title'),
  body: referenceTextSizing(ctx, { title, body, design }, 'body'),
})

describe('the size and font a text asks for', () => {
  // Zero and negative font sizes count as unset: the title falls back to its scale, the body to
  // 36. A role's own font style wins over the shared one.
  const cases: { design: SlideDesign; title: [size: number, font: string]; body: [number, string] }[] = [
    { design: {}, title: [76, 'classic'], body: [36, 'classic'] },
    {
      design: { titleScale: 'large', fontStyle: 'mono' },
      title: [96, 'typewriter'],
      body: [36, 'typewriter'],
    },
    {
      design: { titleScale: 'compact', titleFontSize: 0, bodyFontStyle: 'caveat', fontStyle: 'sans' },
      title: [58, 'classic'],
      body: [36, 'caveat'],
    },
    { design: { titleFontSize: 120, bodyFontSize: -4 }, title: [120, 'classic'], body: [36, 'classic'] },
  ]
  for (const { design, title, body } of cases) {
    test(JSON.stringify(design), () => {
      const sized = sizing(design)
      expect([sized.title.requestedSize, sized.title.style]).toEqual(title)
      expect([sized.body.requestedSize, sized.body.style]).toEqual(body)
    })
  }
})

test('a look keeps room for its boxes, at most a fifth of the frame', () => {
  const boxed = sizing({ titleTextLook: 'tiktok-box', titleFontSize: 100, titleBoxColor: '#FE2C55' }).title
  expect(boxed).toMatchObject({ look: 'tiktok-box', inset: 30, lookAmount: 1, boxColor: '#fe2c55' })
  // A fifth of the frame is 0.2 * 0.2 * 1080 = 43.2 pixels.
  const narrow = { titleTextLook: 'tiktok-bar', titleFontSize: 160, titleWidth: 0.2 } as const
  expect(sizing(narrow).title.inset).toBeCloseTo(43.2)
  expect(sizing({ titleTextLook: 'tiktok-plain' }).title.boxColor).toBeNull()
})

test('upper case is measured, and colours follow the wrapped lines', () => {
  // Upper-casing turns each ß into SS, so the coloured run must grow with its text from 9 to 11
  // characters.
  const { fit } = sizing({ titleTextTransform: 'uppercase' }, 'Der [[#ff0000|große Fuß]]').title
  expect(fit.lines).toEqual(['DER GROSSE FUSS'])
  expect(fit.runs).toEqual([
    [
      { text: 'DER ', color: null, stroke: null },
      { text: 'GROSSE FUSS', color: '#ff0000', stroke: null },
    ],
  ])
})

test('lines are anchored at the side of their alignment', () => {
  // On a 1080 pixel wide slide the box spans 108 to 648; the inset of 10 moves the side anchors
  // inwards but leaves the centre at 378.
  const box = { x: 0.1, y: 0, width: 0.5, height: 0.2 }
  expect(referenceTextAnchor(box, 'left', 10)).toBe(118)
  expect(referenceTextAnchor(box, 'center', 10)).toBe(378)
  expect(referenceTextAnchor(box, 'right', 10)).toBe(638)
})
