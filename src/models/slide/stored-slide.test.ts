import { describe, expect, test } from 'vitest'
import { anySlide, randomNumbers } from '../../../tests/support/any-slide.ts'
import { normalizeLayers, normalizeNativeTypography, normalizeReferenceDesign } from './design-contract.ts'
import type { Slide } from './slide-types.ts'
import { openStoredSlide, openStoredSlides, storedSlideText } from './stored-slide.ts'

/** What the service stores of a slide's drawn parts. */
function stored({ design, layers, nativeTypography }: Slide) {
  return {
    design: normalizeReferenceDesign(design),
    layers: normalizeLayers(layers),
    nativeTypography: normalizeNativeTypography(nativeTypography),
  }
}

test('whatever was stored opens, and is stored again exactly as it was opened', () => {
  const random = randomNumbers(7)
  let layerCount = 0
  for (let round = 0; round < 1000; round++) {
    const source = anySlide(random)
    const slide = openStoredSlide(source)
    if (!slide) continue
    layerCount += slide.layers.length
    const { design, layers, nativeTypography } = slide
    expect(stored(slide), JSON.stringify(source)).toEqual({ design, layers, nativeTypography })
    const reloaded = JSON.parse(JSON.stringify(slide))
    expect(openStoredSlide(reloaded)).toEqual({ ...reloaded })
  }
  expect(layerCount).toBeGreaterThan(3000)
})

describe('a damaged slide', () => {
  test('keeps what can be read and loses what can not', () => {
    const slide = openStoredSlide({
      title: 42,
      body: null,
      design: { titleFontSize: 400, titleColor: 'red', bodyColor: '#FFFFFF', later: true },
      layers: [
        null,
        { text: 'Hallo', x: 0.95, width: 0.2 },
        { type: 'image', src: 'https://example.org/a.png' },
      ],
      videoDurationSeconds: 99,
      imagePending: 'job:1',
    })
    expect(slide).toMatchObject({
      schemaVersion: 2,
      title: '42',
      body: '',
      design: { titleFontSize: 160, bodyColor: '#FFFFFF' },
      layers: [{ id: 'layer-2', type: 'text', text: 'Hallo', x: 0.8, size: 36 }],
      imagePending: 'job:1',
    })
    expect(slide).not.toHaveProperty('videoDurationSeconds')
    expect(slide?.design).not.toHaveProperty('later')
  })

  test('that is no slide at all is left out, unless it holds words', () => {
    const slides = openStoredSlides([null, 'Nur Text', 7, { title: 'A' }])
    expect(slides.map((slide) => slide.title)).toEqual(['Nur Text', 'A'])
    expect(openStoredSlides('kaputt')).toEqual([])
  })
})

test('a long title is cut at its visible length and keeps its colours', () => {
  const title = `${'a'.repeat(140)}[[#ff0000|rot]]`
  expect(storedSlideText(title, 'title')).toBe(title)
  expect(storedSlideText('x'.repeat(200), 'title')).toHaveLength(150)
})
