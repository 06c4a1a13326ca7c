import { describe, expect, test } from 'vitest'
import {
  applyTikTokLookToDesign,
  applyTikTokLookToLayer,
  applyTikTokLookToSlide,
  inkForBox,
  normalizeLookAmount,
  slideHasLookText,
  slideTikTokBoxColor,
  slideTikTokLook,
  tiktokBarRect,
  tiktokLineBoxes,
  tiktokLookMetrics,
} from './text-looks.ts'

describe('metrics', () => {
  const cases: [string, number, number, object][] = [
    ['tiktok-classic', 76, 1, { strokeWidth: 12.16, inset: 6.08, shadow: { blur: 6.84, offsetY: 2.66 } }],
    ['tiktok-classic', 20, 0.3, { strokeWidth: 1.2, inset: 2 }],
    ['tiktok-classic', 10, 1, { strokeWidth: 4 }],
    ['tiktok-plain', 48, 0.3, { shadow: { color: 'rgba(0,0,0,0.274)', blur: 3 } }],
    ['tiktok-plain', 48, 1, { shadow: { color: 'rgba(0,0,0,0.500)' } }],
    ['tiktok-bar', 40, 0.3, { opacity: 0.3, radius: 4 }],
    ['tiktok-bar', 40, 2, { opacity: 1, radius: 4 }],
    ['unknown', 40, 1, { look: null, strokeWidth: 0, inset: 0, shadow: null }],
  ]
  const close = (value: unknown): unknown =>
    typeof value === 'number'
      ? expect.closeTo(value, 6)
      : value && typeof value === 'object'
        ? expect.objectContaining(Object.fromEntries(Object.entries(value).map(([k, v]) => [k, close(v)])))
        : value
  for (const [look, size, amount, expected] of cases) {
    test(`${look} at ${size} px and strength ${amount}`, () => {
      expect(tiktokLookMetrics(look, size, amount)).toEqual(close(expected))
    })
  }

  test('the normal strength is never stored', () => {
    expect([0.295, 2.5, 0.995, 1.004, '1.5'].map(normalizeLookAmount)).toEqual([0.3, 2, null, null, null])
  })

  test('ink stays readable on every box', () => {
    const inks = ['#999999', '#9a9a9a', '#FE2C55', 'red'].map(inkForBox)
    expect(inks).toEqual(['#ffffff', '#000000', '#ffffff', '#000000'])
  })
})

test('every line of text gets a box, an empty line none', () => {
  const boxes = tiktokLineBoxes({ widths: [200, 0, 150], size: 40, x: 50, top: 100 })
  expect(boxes).toEqual([
    { x: 38, y: 100, width: 224, height: 53, radius: expect.closeTo(9.6) },
    null,
    { x: 38, y: 203.5, width: 174, height: 53, radius: expect.closeTo(9.6) },
  ])
  expect(tiktokLineBoxes({ widths: [100], size: 40, x: 500, align: 'right' })[0]).toMatchObject({ x: 388 })
  expect(tiktokBarRect({ lines: 2, size: 40, frameX: 10, frameWidth: 300 })).toMatchObject({
    x: 10,
    height: 104,
  })
  expect(tiktokBarRect({ lines: 0, size: 40, frameWidth: 300 })).toBeNull()
})

describe('applying a look', () => {
  const design = { background: '#101010', titleFontStyle: 'serif' }

  test('a boxed look brings its colour and ink, a plain one takes the box away', () => {
    const boxed = applyTikTokLookToDesign(design, 'tiktok-box', { boxColor: '#25F4EE' })
    expect(boxed).toMatchObject({ titleBoxColor: '#25f4ee', titleColor: '#000000', titleFontStyle: 'inter' })
    const plain = applyTikTokLookToDesign(boxed, 'tiktok-plain')
    expect(plain).toMatchObject({ bodyTextLook: 'tiktok-plain', bodyColor: '#ffffff' })
    expect(plain).not.toHaveProperty('titleBoxColor')
  })

  test('no look takes only the look away', () => {
    const looked = { ...design, titleTextLook: 'tiktok-box', titleBoxColor: '#000000', titleLookAmount: 2 }
    expect(applyTikTokLookToDesign(looked, null)).toEqual(design)
    const layer = { type: 'text', text: 'A', look: 'tiktok-bar', boxColor: '#000000', size: 40 }
    expect(applyTikTokLookToLayer(layer, 'none')).toEqual({ type: 'text', text: 'A', size: 40 })
    const icon = { type: 'icon', name: 'heart' }
    expect(applyTikTokLookToLayer(icon, 'tiktok-bar')).toBe(icon)
  })
})

describe('the look of a slide', () => {
  const layer = { type: 'text', text: 'Mehr', look: 'tiktok-bar', boxColor: '#FE2C55' }

  test('is shared by all visible texts, or mixed', () => {
    const slide = {
      title: 'Titel',
      body: '',
      design: {},
      layers: [layer, { ...layer, visible: false, look: 'x' }],
    }
    expect(slideTikTokLook(slide)).toBe('mixed')
    expect(slideTikTokBoxColor(slide)).toBe('#fe2c55')
    expect(slideTikTokLook(applyTikTokLookToSlide(slide, 'tiktok-plain'))).toBe('tiktok-plain')
    expect(slideTikTokLook({ layers: [layer] })).toBe('tiktok-bar')
  })

  test('of a slide without texts comes from its design', () => {
    const design = { titleTextLook: 'tiktok-box', bodyTextLook: 'tiktok-box' }
    expect(slideTikTokLook({ title: ' ', design })).toBe('tiktok-box')
    expect(slideTikTokLook({ title: '', design: { titleTextLook: 'tiktok-box' } })).toBeNull()
    expect([slideHasLookText({ design }), slideHasLookText({ title: 'Alt' })]).toEqual([true, false])
  })
})
