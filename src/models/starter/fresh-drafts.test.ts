import { beforeAll, expect, test } from 'vitest'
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
  const background = { hideText: true, hideLayers: true, scale: WIDTH / 1080 }
  await drawSlide(drawing, slide, 0, 2, 'photo', '', '', 'en', background)
  const { data } = drawing.getContext('2d')!.getImageData(0, 0, WIDTH, HEIGHT)
  backgrounds.set(key, data)
  return data
}

const languages = ['en', 'de'] as const

test.each(languages)('the design check finds nothing on any platform (%s)', async (language) => {
  const findings: object[] = []
  for (const template of STARTER_TEMPLATES) {
    const slides = starterSlides(template, language, {
      imageFor: (file) => starterImageUrl(file, { thumb: true }),
    })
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

test('texts are drawn at the size they were designed with', () => {
  const shrunk = STARTER_TEMPLATES.flatMap((template) =>
    languages.flatMap((language) =>
      starterSlides(template, language).flatMap((slide, index) =>
        slideTextItems(slide).flatMap((item) => {
          if (!item.base) return []
          const { fit, requestedSize } = drawnTextSizing(ctx, slide, item.kind)
          const place = `${template.id} ${language} ${index + 1} ${item.kind}`
          return fit.size < requestedSize - 4 ? [`${place}: ${fit.size}`] : []
        }),
      ),
    ),
  )
  expect(shrunk).toEqual([])
})
