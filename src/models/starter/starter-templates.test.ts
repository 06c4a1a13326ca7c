import { readdirSync } from 'node:fs'
import { describe, expect, test } from 'vitest'
import type { TextLayer } from '../slide/slide-types.ts'
import { STARTER_PHOTOS_AVAILABLE, STARTER_STICKERS_AVAILABLE } from './available-pictures.ts'
import { starterCatalog } from './starter-gallery.ts'
import { STARTER_NICHES } from './starter-niches.ts'
import { starterImageFile, starterPhotos } from './starter-pictures.ts'
import { starterSlides } from './starter-slides.ts'
import {
  STARTER_TEMPLATES,
  starterPhotoFiles,
  starterStickerFiles,
  starterTemplateById,
} from './starter-templates.ts'

const template = (id: string) => starterTemplateById(id)!
const both = ['en', 'de'] as const

describe('the catalogue', () => {
  test('holds 63 templates in gallery order, at least one for each niche', () => {
    const cards = starterCatalog()
    expect([cards.length, cards[0]!.id, cards.at(-1)!.id]).toEqual([63, 'learned-too-late', 'shy-cat-pov'])
    expect(cards.filter(({ premium }) => premium)).toHaveLength(45)
    expect(new Set(cards.map(({ id }) => id)).size).toBe(63)
    expect(new Set(cards.map(({ niche }) => niche))).toEqual(new Set(Object.keys(STARTER_NICHES)))
  })

  test('names texts in the content language and labels in that of the interface', () => {
    const [, , card] = starterCatalog({ contentLanguage: 'de', uiLanguage: 'en' })
    expect(card).toMatchObject({ title: 'Red Flags, die grün waren', nicheLabel: 'Relationships' })
    expect(starterCatalog({ contentLanguage: 'fr' })[2]!.title).toBe('Red flags that turned green')
    const coloured = starterCatalog().find(({ id }) => id === 'new-parent-tips')!
    expect(coloured.hook).toBe('6 things that helped us in the first weeks')
    expect(starterCatalog().find(({ id }) => id === 'stopped-buying')).toMatchObject({
      cover: '',
      coverFull: '',
    })
  })

  test('finds a template by its id only', () => {
    for (const id of ['', null, 7, 'sf-12345678', 'constructor']) expect(starterTemplateById(id)).toBeNull()
  })
})

test('the lists of pictures are those of the folders, and every template finds its own there', () => {
  const files = (folder: string, ending: string) =>
    readdirSync(`public/ui/starter/${folder}`)
      .filter((name) => name.endsWith(ending))
      .sort()
  expect(STARTER_PHOTOS_AVAILABLE).toEqual(files('', '.jpg'))
  expect(files('thumbs', '.jpg')).toEqual(STARTER_PHOTOS_AVAILABLE)
  expect(STARTER_STICKERS_AVAILABLE).toEqual(files('stickers', '.png'))
  expect(starterPhotoFiles().filter((name) => !STARTER_PHOTOS_AVAILABLE.includes(name))).toEqual([])
  expect(starterStickerFiles()).toEqual(STARTER_STICKERS_AVAILABLE)
})

test('newer photos take over only once all of them are there', () => {
  const { photos, next } = template('slow-mornings')
  expect(starterPhotos(template('slow-mornings'), next!.slice(1))).toEqual(photos)
  expect(starterPhotos(template('slow-mornings'), next)).toEqual(next)
})

test('photo positions go round the list', () => {
  const slide = (photo: number) => ({ ...template('desk-reset').slides[0]!, photo })
  const files = { ...template('desk-reset'), slides: [slide(3), slide(-1), slide(0)] }
  expect([0, 1, 2].map((index) => starterImageFile(files, index))).toEqual([
    'home-2b.jpg',
    'home-2b.jpg',
    'home-2a.jpg',
  ])
})

describe('the brand name', () => {
  const brandLine = (language: string, brand?: string) =>
    starterSlides(template('plan-my-week'), language, { brand })[1]!.title
  const names = [
    { language: 'en', brand: undefined, line: 'Sunday, 6 pm: I open my app' },
    { language: 'de', brand: ' MEINE MARKE ', line: 'Sonntag, 18 Uhr: Ich öffne meine App' },
    { language: 'fr', brand: 'My Brand', line: 'Sunday, 6 pm: I open my app' },
    { language: 'en', brand: '$& $1', line: 'Sunday, 6 pm: I open $& $1' },
    { language: 'en', brand: 'x'.repeat(70), line: `Sunday, 6 pm: I open ${'x'.repeat(60)}` },
  ]
  for (const { language, brand, line } of names) {
    test(`${brand?.slice(0, 12) ?? 'no name'} in ${language}`, () =>
      expect(brandLine(language, brand)).toBe(line))
  }
})

describe('stickers', () => {
  const star = (available: string[]) =>
    starterSlides(template('rabbit-holes'), 'en', { stickersAvailable: available })[1]!.layers.map(
      ({ type }) => type,
    )

  test('show all together or not at all', () => {
    const stars = ['rabbit-sketch-star.png', 'rabbit-sketch-star-dark.png']
    expect(star(stars)).toEqual(['image'])
    expect(star(stars.slice(1))).toEqual(['icon'])
  })

  test('bring their own design', () => {
    const note = (available?: string[]) =>
      starterSlides(template('torn-paper-note'), 'en', { stickersAvailable: available, fitText: false })[1]!
        .design!
    expect(note()).toMatchObject({ titleTextLook: 'tiktok-plain' })
    expect(note([])).toMatchObject({ titleTextLook: 'tiktok-bar' })
  })
})

test('an emoji keeps its size while the texts around it are enlarged', () => {
  const savings = template('stop-raiding-savings')
  const sizes = [1, 1.5].map((textScale) => {
    const { design, layers } = starterSlides({ ...savings, textScale }, 'en', { fitText: false })[3]!
    return [design!.titleFontSize, (layers[0] as TextLayer).size]
  })
  expect(sizes).toEqual([
    [76, 84],
    [114, 84],
  ])
})

describe('the texts', () => {
  test('a hook that promises a number is followed by as many numbered slides', () => {
    const wrong = STARTER_TEMPLATES.flatMap(({ id, slides }) =>
      both.flatMap((language) => {
        const promised = /^(\d+) (?!days)/.exec(slides[0]![language][0])?.[1]
        const texts = slides
          .slice(1)
          .map((slide) => slide[language].join('\n'))
          .join('\n')
        const numbered = texts.match(/^\d(?:\d?[.)]|️⃣) /gm) ?? []
        return promised && Number(promised) !== numbered.length
          ? [`${id} ${language}: ${numbered.length}`]
          : []
      }),
    )
    expect(wrong).toEqual([])
  })

  test('captions end with their hashtags, as many in German as in English', () => {
    const counts = STARTER_TEMPLATES.map(({ id, caption, premium }) => ({
      id,
      counts: both.map(
        (language) => /^[^#]+[.!?] ((?:#[\p{L}\d]+ ?)+)$/u.exec(caption[language])?.[1]?.split(' ').length,
      ),
      wanted: id === 'learned-too-late' ? 5 : premium ? 4 : 3,
    }))
    expect(counts.filter(({ counts, wanted }) => counts.some((count) => count !== wanted))).toEqual([])
  })
})
