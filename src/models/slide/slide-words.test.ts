import { expect, test } from 'vitest'
import { describeSlide } from '../assistant/describe-slide.ts'
import type { Slide } from './slide-types.ts'
import { mainWords } from './slide-words.ts'

const added = (...texts: string[]) => texts.map((text) => ({ type: 'text', text }))

test.each([
  ['title and text', { title: 'Balkon', body: 'im Mai', layers: added('Neu') }, 'Balkon', 'im Mai'],
  ['a new text that nobody has written on', { layers: added('Neue Textebene') }, '', ''],
  ['added texts alone', { layers: added('Warte...was', 'ab Mai') }, 'Warte...was', 'ab Mai'],
  [
    'words in place of those that were hidden or faded out',
    {
      title: 'Red Flags',
      body: 'Drei',
      design: { titleVisible: false, bodyOpacity: 0 },
      layers: added('Neu'),
    },
    'Neu',
    '',
  ],
  [
    'a handle, an address and the name that stands on each',
    { layers: added('@fina', 'https://fina.de/tips', 'Fina') },
    '',
    '',
  ],
])('a slide with %s is about what it says', (_case, slide, title, body) => {
  expect(mainWords(slide, [slide, { title: 'Ende', layers: added('Fina') }])).toEqual({ title, body })
})

test('what several slides say is a name only beside different words', () => {
  const say = (...texts: string[]) => ({ layers: added(...texts) })
  const slides = [say('Fina', 'Steh auf'), say('Fina', 'Steh auf'), say('Fina', 'Trink Wasser'), say('Fina')]
  expect(slides.map((slide) => mainWords(slide, slides).title)).toEqual([
    'Steh auf',
    'Steh auf',
    'Trink Wasser',
    '',
  ])
  const alike = [say('Guten Morgen'), say('Guten Morgen')]
  expect(mainWords(alike[0]!, alike).title).toBe('Guten Morgen')
})

test('the assistant reads of a slide what it shows: what it writes anew, it brings to light', () => {
  const slide = { title: 'The letter', body: 'Dear Ms Keller', design: { titleVisible: false }, layers: [] }
  expect(describeSlide(slide as unknown as Slide, 0)).toMatchObject({ title: '', body: 'Dear Ms Keller' })
})
