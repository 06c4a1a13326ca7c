import { expect, test } from 'vitest'
import { applySourceTextLook, sourceTextLook } from './source-text-look.ts'

const visuals = (fonts: string[], highlights: string[] = []) =>
  fonts.map((titleFontStyle, index) => ({ titleFontStyle, titleHighlight: highlights[index] }))
const plainFonts = ['classic', 'bold', 'classic']

const cases = [
  { records: visuals(['serif', 'serif', 'editorial']), gives: { font: 'libre-baskerville', look: null } },
  {
    records: visuals(plainFonts, ['dark', 'dark', 'light']),
    gives: { font: 'tiktok-sans', look: 'tiktok-box', boxColor: '#000000' },
  },
  {
    records: visuals(plainFonts, ['none', 'none', 'light']),
    gives: { font: 'tiktok-sans', look: 'tiktok-classic' },
  },
  { records: [null, 'x'], gives: { font: 'tiktok-sans', look: 'tiktok-classic' } },
]
for (const { records, gives } of cases) {
  test(`a template of ${JSON.stringify(records)} gives ${gives.font}, ${gives.look}`, () => {
    expect(sourceTextLook(records)).toEqual(gives)
  })
}

test('a family without a look keeps the colours of the design', () => {
  const design = { titleColor: '#123456', titleFontWeight: 400 }
  expect(applySourceTextLook(design, { font: 'script', look: null })).toEqual({
    ...design,
    titleFontStyle: 'script',
    bodyFontStyle: 'script',
  })
  const look = sourceTextLook([])
  expect(applySourceTextLook(design, look)).toMatchObject({
    titleColor: '#ffffff',
    bodyFontStyle: 'tiktok-sans',
  })
})
