import { expect, test } from 'vitest'
import { inspectSlideReadability } from '../slide/readability.ts'
import { sizingContext } from '../slide/sizing-context.ts'
import type { SlideDesign } from '../slide/slide-types.ts'
import { placeGeneratedText } from '../slide/text-placement.ts'
import { drawnTextSizing } from '../slide/text-sizing.ts'
import { starterSlides } from '../starter/starter-slides.ts'
import { STARTER_TEMPLATES } from '../starter/starter-templates.ts'
import { SMALLEST_NEW_TEXT } from './room-for-words.ts'
import { formatFromSlides } from './slide-format.ts'
import { lookOfFormat, lookOfSlides, templateSlides } from './template-slides.ts'

test('every template keeps the titles of a new idea, whole, readable and in line with their sentences', () => {
  const titles = [
    'So wird dein Frühstück endlich fertig, bevor der Bus kommt',
    'Abends schon zum Frühstücksgeschirr greifen',
    'Und welches Frühstück schaffst du morgen?',
  ]
  const texts = titles.map((title) => ({ title, body: 'Morgens nur noch toasten.' }))
  const faults = STARTER_TEMPLATES.flatMap((template) => {
    const look = lookOfSlides(starterSlides(template, 'de', { fitText: false, stickersAvailable: [] }))
    return templateSlides({ look, texts, photos: ['/media/a.jpg'], language: 'de' }).flatMap(
      (slide, index) => {
        const { fit } = drawnTextSizing(sizingContext(), slide, 'title')
        const { titleAlign, bodyAlign, titleX = 0, bodyX = 0 } = slide.design ?? {}
        const isBesideEdge = index > 0 && slide.body !== '' && bodyAlign === 'left'
        const isFine =
          slide.title === titles[index] &&
          slide.design?.titleVisible !== false &&
          fit.size >= SMALLEST_NEW_TEXT &&
          !inspectSlideReadability(sizingContext(), slide).some(({ overlap }) => overlap) &&
          (!isBesideEdge || (titleAlign === 'left' && Math.abs(titleX - bodyX) < 0.001))
        return isFine ? [] : [`${template.id} ${index + 1}: ${slide.title} (${fit.size})`]
      },
    )
  })
  expect(faults).toEqual([])
})

test('a template made of slides without frames of their own keeps titles and sentences in line', () => {
  const text = { title: 'Brot am Vorabend schneiden', body: 'Morgens nur noch toasten.' }
  const slide = { ...text, image: '', imagePrompt: '', design: { titleFontSize: 68 }, layers: [] }
  const { fillsCover: _, ...look } = lookOfSlides([slide, slide])
  const slides = templateSlides({ look, texts: [text, text], photos: [], language: 'de' })
  for (const { design } of slides) expect(design?.bodyX).toBe(design?.titleX)
})

test('a template made of an idea’s slideshow keeps headings above the middle of their sentences', () => {
  const text = { title: 'Ton abwiegen', body: 'Handgriff 3 von 35' }
  const design = { titleAlign: 'center', bodyAlign: 'center' } as const
  const slide = placeGeneratedText({ ...text, image: '', imagePrompt: '', design, layers: [] })
  const stored = { id: 'sf-1', workspaceId: 'main', createdAt: '1', updatedAt: '1' }
  const look = lookOfFormat({
    ...stored,
    ...formatFromSlides([slide, slide], { source: { kind: 'draft', id: 'd' } }),
  })
  const middlesOf = ({ titleX = 0, titleWidth = 0, bodyX = 0, bodyWidth = 0 }: SlideDesign) =>
    [titleX + titleWidth / 2, bodyX + bodyWidth / 2].map((middle) => middle.toFixed(2))
  for (const made of templateSlides({ look, texts: [text, text], photos: [], language: 'de' })) {
    expect(middlesOf(made.design ?? {})).toEqual(middlesOf(slide.design))
  }
})

test('a cover whose second line was given no place has it right below its heading, also in an own template', () => {
  const texts = [{ title: 'Mittagessen für volle Wochen', body: 'einmal kochen, viermal essen' }]
  const cover: SlideDesign = { titleX: 0.07, titleY: 0.09, titleWidth: 0.86, titleHeight: 0.26 }
  const slide = { ...texts[0]!, image: '/media/a.jpg', imagePrompt: '', design: cover, layers: [] }
  const { fillsCover: _, ...look } = lookOfSlides([slide, slide])
  const [made] = templateSlides({ look, texts, photos: ['/media/a.jpg'], language: 'de' })
  const { titleY = 0, titleHeight = 0, bodyY = 0 } = made?.design ?? {}
  expect(bodyY - titleY - titleHeight).toBeLessThan(0.05)
})
