/*
 * Checks the sample decks, covers, tiles and photo choices of the preview code, together with the
 * rules that the copy table has to keep. Most cases build slides through the public functions and
 * compare titles, images or backgrounds. The last ones read the tables and the disk directly, so
 * that a new text or photo is checked without a new test.
 */
import { existsSync } from 'node:fs'
import { describe, expect, test } from 'vitest'
import { budgetSlideText } from '../slide/text-budget.ts'
import { KINDS } from './preview-copy.ts'
import {
  createPreviewDeck,
  formatCoverSlide,
  lookSampleSlide,
  moodSwatch,
  PREVIEW_PHOTOS,
  peopleChoicePhotos,
  previewPositions,
  roleStripSlides,
  styleCoverSlide,
} from './preview-deck.ts'
import { topicTitle } from './topic-title.ts'

/**
 * Zero still shows a cover, 2.4 is rounded to 2, and 35 skips from the third slide to the last
 * one, at index 34.
 */
const counts = [
  { slides: 0, shows: [0] },
  { slides: 2.4, shows: [0, 1] },
  { slides: 4, shows: [0, 1, 2, 3] },
  { slides: 35, shows: [0, 1, 2, 34] },
]
for (const { slides, shows } of counts) {
  test(`a preview of ${slides} slides shows ${shows.length}`, () =>
    expect(previewPositions(slides)).toEqual(shows))
}

test('a title ends at a word, unless that hides too much', () => {
  // Always 100 characters with a single space, for example 50 + 1 + 49, so that the place of the
  // space is all that differs.
  const withSpaceAt = (position: number) => `${'x'.repeat(position)} ${'y'.repeat(99 - position)}`
  expect(topicTitle(withSpaceAt(50))).toBe(`${'x'.repeat(50)}…`)
  expect(topicTitle(withSpaceAt(40))).toHaveLength(73)
  // Blank lines at the start are skipped and later lines dropped; exactly 72 characters pass
  // without an ellipsis.
  expect(topicTitle(`\n  \n${'x'.repeat(72)}\nmehr`)).toBe('x'.repeat(72))
  expect(topicTitle('Eins, zwei und drei', 6)).toBe('Eins…')
})

describe('a sample deck', () => {
  test('numbers its items and ends with its own closing slide', () => {
    const deck = createPreviewDeck({ format: 'Tipp-Liste' })
    expect(deck.map(({ title }) => title)).toEqual([
      'Top 4: weniger Chaos in der Küche',
      '1. Eine Schublade ausmisten',
      '2. Gläser beschriften',
      'Womit fängst du an?',
    ])
  })

  test('puts no invented statements under a topic of the user', () => {
    // `$&` has a special meaning in a replacement string, so it shows that the brand is put in
    // literally. The `{brand}` in the topic must survive, as the words of the user are no
    // template.
    const deck = createPreviewDeck({
      format: 'App-Promo',
      topic: 'Nie mehr {brand} suchen',
      brand: '$&',
      language: 'en',
    })
    expect(deck.map(({ title }) => title)).toEqual([
      'Nie mehr {brand} suchen',
      'The problem',
      'The solution',
      '$& makes it easier',
    ])
  })

  test('shows one recurring person, and none on the closing slide', () => {
    // Objects are counted apart from persons, so the closing slide gets the first object photo,
    // not the fourth.
    const images = createPreviewDeck({ creatorOptions: { people: 'people' } }).map(({ image }) => image)
    expect(images).toEqual([...Array(3).fill('/ui/starter/fitness-2.jpg'), '/ui/starter/outdoor-1.jpg'])
  })

  test('takes the photos of the user by the place of each slide', () => {
    // The shown positions are 0, 1, 2 and 5, and 5 % 3 is 2: the last slide repeats `c`.
    const images = createPreviewDeck({ photos: ['a', 'b', 'c'] }).map(({ image }) => image)
    expect(images).toEqual(['a', 'b', 'c', 'c'])
  })

  test('opens each format on its own photo', () => {
    const covers = ['Alltagsszene', 'Mini-Story'].map((format) => formatCoverSlide(format).image)
    expect(covers).toEqual(['/ui/starter/thumbs/travel-1.jpg', '/ui/starter/thumbs/home-2a.jpg'])
  })
})

test('no sample text is too long for a slide', () => {
  // Texts are measured with their placeholders unfilled. Index 0 is the cover, which has the
  // budget of a hook.
  const tooLong = Object.values(KINDS).flatMap(({ de, en }) =>
    Object.entries({ de, en }).flatMap(([language, { cover, items, end, role, roleEnd }]) =>
      [cover, ...items, end, ...role, roleEnd].filter(
        ([title, body], index) => budgetSlideText({ title, body }, { hook: index === 0, language }).trimmed,
      ),
    ),
  )
  expect(tooLong).toEqual([])
})

test('both languages of a kind have the same slides', () => {
  for (const { de, en } of Object.values(KINDS)) {
    // Reduces each text to its placeholders, so translations may differ in wording but not in the
    // number of pairs or in what gets filled in.
    const form = ({ cover, items, end, role, roleEnd }: typeof de) =>
      [[cover], items, [end], role, [roleEnd]].map((pairs) =>
        pairs.map((pair) => pair.map((text) => (text === '' ? '' : (text.match(/\{\w+\}/g) ?? []).join()))),
      )
    expect(form(en)).toEqual(form(de))
  }
})

describe('a cover', () => {
  test('keeps a POV a POV', () => {
    const title = (hook: string) => styleCoverSlide({ format: 'POV-Story', hook }).title
    expect(title('pov: erster Tag')).toBe('pov: erster Tag')
    // "Povera" begins with the same letters, but the prefix counts only as a whole word.
    expect(title('Povera und ich')).toBe('POV: Povera und ich')
  })

  test('stands on the colour of its mood until there is a photo, a note always on white', () => {
    const background = (creatorOptions: object, photo = '') =>
      styleCoverSlide({ creatorOptions, photo }).design.background
    expect(background({ mood: 'warm' })).toBe('#33271f')
    expect(background({ mood: 'warm' }, '/a.jpg')).toBeUndefined()
    expect(background({ style: 'notes' }, '/a.jpg')).toBe('#ffffff')
  })
})

test('a look without photos shows none', () => {
  expect(lookSampleSlide('notes', { photo: '/a.jpg' }).image).toBe('')
  expect(lookSampleSlide('bold').image).toBe('/ui/starter/thumbs/fitness-2.jpg')
  expect(lookSampleSlide('bold', { withImages: false }).image).toBe('')
})

test('each slide after the cover gets a tile with its role in large type', () => {
  // The cover's role is skipped and four slides leave room for three tiles, so the last two roles
  // are dropped.
  const roles = ['Hook', 'Tipp 1', 'Tipp 2', 'Fazit', 'zu viel', 'zu viel']
  const tiles = roleStripSlides({ roles, slideCount: 4 })
  expect(tiles.map(({ title, position }) => `${position} ${title}`)).toEqual([
    '1 Tipp 1',
    '2 Tipp 2',
    '3 Fazit',
  ])
  // 56 × 2.6 is 145.6, rounded to 146.
  expect(tiles[0]!.design.titleFontSize).toBe(146)
})

test('a mood nobody knows looks natural', () => {
  expect(moodSwatch('neon').image).toBe('/ui/starter/thumbs/fitness-2.jpg')
  // This mood has a single object photo, which therefore appears twice.
  expect(peopleChoicePhotos('none', 'moody')).toEqual(Array(2).fill('/ui/starter/thumbs/night-1.jpg'))
})

test('every photo that a preview can show is there, in both sizes', () => {
  // The paths are relative, so the tests have to run from the project root.
  const files = PREVIEW_PHOTOS.flatMap((name) => [
    `public/ui/starter/${name}`,
    `public/ui/starter/thumbs/${name}`,
  ])
  expect(files.filter((file) => !existsSync(file))).toEqual([])
  expect(PREVIEW_PHOTOS).toHaveLength(18)
})
