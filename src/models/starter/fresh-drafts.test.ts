/*
 * Runs each starter template in English and German through the design check, the contrast
 * measurement and the text sizing. The tests collect readable entries for whatever falls short and
 * compare the list with an empty one, so a single failure names all the places at once. The canvas
 * and the font context are set up before the first test, and drawn backgrounds are kept for reuse
 * between runs.
 */
import { beforeAll, expect, test } from 'vitest'
import { drawnContrasts } from '../../../tests/support/drawn-contrast.ts'
import { installNodeCanvas } from '../../../tests/support/node-canvas.ts'
import { slideFontContext } from '../../../tests/support/slide-fonts.ts'
import { drawSlide } from '../../render/slide-renderer.ts'
import { lintSlideshow } from '../design-check/design-check.ts'
import { slideTextItems } from '../design-check/text-items.ts'
import { backgroundSignature, regionLuminance } from '../slide/contrast-sampling.ts'
import { SAFE_ZONE_PLATFORMS } from '../slide/safe-zones.ts'
import type { Slide } from '../slide/slide-types.ts'
import type { MeasureContext } from '../slide/text-measure.ts'
import { drawnTextSizing } from '../slide/text-sizing.ts'
import { starterImageUrl } from './starter-pictures.ts'
import { starterSlides } from './starter-slides.ts'
import { STARTER_TEMPLATES } from './starter-templates.ts'

// Every template as its user first sees it, measured with the real fonts on the real photos.

const [WIDTH, HEIGHT] = [270, 338]
/**
 * Pixels by background signature, so slides with the same ground can share one drawing. The entry
 * is stored only after drawing, so slides started together may still draw the same ground twice.
 */
const backgrounds = new Map<string, ArrayLike<number>>()
let ctx: MeasureContext

beforeAll(() => {
  installNodeCanvas()
  ctx = slideFontContext()
})

async function backgroundOf(slide: Slide): Promise<ArrayLike<number>> {
  const key = backgroundSignature(slide)
  const known = backgrounds.get(key)
  if (known) return known
  const drawing = new OffscreenCanvas(1, 1)
  // Text and layers are left out because brightness is sampled behind them. The scale is 270 /
  // 1080 = 0.25, and the pixels read below have to match it.
  const background = { hideText: true, hideLayers: true, scale: WIDTH / 1080 }
  await drawSlide(drawing, slide, 0, 2, 'photo', '', '', 'en', background)
  const { data } = drawing.getContext('2d')!.getImageData(0, 0, WIDTH, HEIGHT)
  backgrounds.set(key, data)
  return data
}

const languages = ['en', 'de'] as const
const thumbnail = (file: string) => starterImageUrl(file, { thumb: true })

test.each(languages)('the design check finds nothing on any platform (%s)', async (language) => {
  const findings: object[] = []
  for (const template of STARTER_TEMPLATES) {
    const slides = starterSlides(template, language, { imageFor: thumbnail })
    // Results keep the order of the slides, so the index that the check passes to the luminance
    // callback finds the right pixels.
    const samples = await Promise.all(slides.map(backgroundOf))
    for (const platform of SAFE_ZONE_PLATFORMS) {
      const { issues } = lintSlideshow(slides, {
        platform,
        ctx,
        luminance: (index, box) => regionLuminance(samples[index], WIDTH, HEIGHT, box),
      })
      findings.push(...issues.map(({ id, values }) => ({ template: template.id, platform, id, values })))
    }
  }
  expect(findings).toEqual([])
})

test.each(languages)('every text stands out from what is drawn around it (%s)', async (language) => {
  const faint: string[] = []
  for (const template of STARTER_TEMPLATES) {
    const slides = starterSlides(template, language, { imageFor: thumbnail })
    for (const [index, slide] of slides.entries()) {
      for (const { text, ratio } of await drawnContrasts(slide)) {
        // A ratio of exactly 4.5 passes. The message is rounded, so a failing 4.46 is reported as
        // 4.5.
        if (ratio < 4.5) faint.push(`${template.id} ${index + 1}: ${text} (${ratio.toFixed(1)})`)
      }
    }
  }
  expect(faint).toEqual([])
})

test('a cover can be read on a card', () => {
  const small = STARTER_TEMPLATES.flatMap((template) =>
    languages.flatMap((language) => {
      // The first slide is taken as the cover. A title size of 72 passes and 71 is reported.
      const { titleFontSize } = starterSlides(template, language)[0]!.design!
      return titleFontSize! < 72 ? [`${template.id} ${language}: ${titleFontSize}`] : []
    }),
  )
  expect(small).toEqual([])
})

test('texts are drawn at the size they were designed with', () => {
  const shrunk = STARTER_TEMPLATES.flatMap((template) =>
    languages.flatMap((language) =>
      starterSlides(template, language).flatMap((slide, index) =>
        slideTextItems(slide).flatMap((item) => {
          if (!item.base) return []
          const { fit, requestedSize } = drawnTextSizing(ctx, slide, item.kind)
          const place = `${template.id} ${language} ${index + 1} ${item.kind}`
          // Fitting may take up to 4 off the requested size: a title designed at 79 passes at 75
          // and is reported at 74.
          return fit.size < requestedSize - 4 ? [`${place}: ${fit.size}`] : []
        }),
      ),
    ),
  )
  expect(shrunk).toEqual([])
})
