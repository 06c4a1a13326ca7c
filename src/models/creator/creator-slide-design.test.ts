/*
 * Checks the look that each slide of a deck gets from its position, the deck's options and its
 * topic. Most cases run one and the same slide through creatorSlideLook at different indexes, so
 * differences in anchor, size or layers come from the deck and not from the words. The results
 * also go through the slide normalizers and the text sizing, which ties a look to what can be
 * stored and drawn.
 */
import { describe, expect, test } from 'vitest'
import { normalizeLayers, normalizeReferenceDesign } from '../slide/design-contract.ts'
import { sizingContext } from '../slide/sizing-context.ts'
import { GENERATED_TEXT_AREA } from '../slide/text-placement.ts'
import { drawnTextSizing } from '../slide/text-sizing.ts'
import { CREATOR_STYLES } from './creator-looks.ts'
import { creatorDeckAccent, creatorSlideLook, type DeckContext } from './creator-slide-design.ts'

const icon = { name: 'sparkles', placement: 'top-right' }
/**
 * The slide asks for an icon at every index, so a slide without one shows that the rhythm of the
 * deck left it out.
 */
const slide = { title: 'Ein ruhiger Abend', body: 'Zehn Minuten ohne Handy reichen schon.', icon }
/**
 * The deck is spread last, so a total of its own would win over the one passed in.
 */
const looks = (deck: DeckContext, total = 6) =>
  Array.from({ length: total }, (_, index) => creatorSlideLook(slide, index, { total, ...deck }))

describe('a list in the editorial look', () => {
  const deck = looks({ creatorOptions: { style: 'editorial', mood: 'warm' }, format: 'Tipp-Liste' })

  test('places its texts by the role of each slide', () => {
    // The closing slide has an anchor of its own but no larger title; only the hook gets 72.
    expect(deck.map(({ anchor }) => anchor)).toEqual(['hook', 'upper', 'upper', 'upper', 'upper', 'cta'])
    expect(deck.map(({ design }) => design.titleFontSize)).toEqual([72, 60, 60, 60, 60, 60])
  })

  test('accents every second slide and underlines every third, all in one colour', () => {
    // Icons fall on indexes 0, 2 and 4, lines on 0 and 3, so only the first slide carries both.
    expect(deck.map(({ layers }) => layers.map(({ type }) => type).join())).toEqual([
      'icon,line',
      '',
      'icon',
      'line',
      'icon',
      '',
    ])
    // A layer without a colour would add false to the set and fail the comparison.
    const colours = deck.flatMap(({ layers }) => layers.map((layer) => 'color' in layer && layer.color))
    expect(new Set(colours)).toEqual(new Set(['#e6be8a']))
  })

  test('keeps its texts below an icon in an upper corner', () => {
    expect(deck[2]!.design.titleY).toBeGreaterThanOrEqual(0.2)
  })
})

describe('every look', () => {
  for (const { id, noImages } of CREATOR_STYLES) {
    test(`${id} gives slides that can be stored, with texts where no platform covers them`, () => {
      for (const { design, layers } of looks({ creatorOptions: { style: id } })) {
        // Normalizing a finished design again must change nothing, and no layer may be dropped on
        // the way.
        expect(normalizeReferenceDesign(design)).toEqual(design)
        expect(normalizeLayers(layers)).toHaveLength(layers.length)
        expect(design.titleY).toBeGreaterThanOrEqual(GENERATED_TEXT_AREA.top)
        // Adding two decimal fractions can land a hair over the edge, hence the small tolerance.
        expect(design.bodyY! + design.bodyHeight!).toBeLessThanOrEqual(GENERATED_TEXT_AREA.bottom + 0.0001)
        expect(design.imagePlacement).toBe(noImages ? 'none' : 'full')
      }
    })
  }
})

const notes = [
  { language: 'de-AT', header: '‹ Notizen' },
  { language: 'fr', header: '‹ Notes' },
  { language: 'pl', header: '‹ Notatki' },
  { language: '', header: '‹ Notes' },
]
for (const { language, header } of notes) {
  test(`a notes page in "${language}" is headed "${header}"`, () => {
    // The heading is expected as the first layer, and its id counts slides from 1, so index 5
    // gives 6.
    const { layers } = creatorSlideLook(slide, 5, { creatorOptions: { style: 'notes' }, total: 6, language })
    expect(layers[0]).toMatchObject({ id: 'creator-notes-head-6', text: header })
  })
}

test('on a notes page, the number of a ranked title stays in it: above is the heading', () => {
  const ranked = { title: '#5 Eiscafé', body: 'Ab 8 Uhr.' }
  const drawn = (style: string) => {
    const { design, layers } = creatorSlideLook(ranked, 2, { creatorOptions: { style } })
    // The layers go into the sizing together with the design, since the drawn lines are expected
    // to differ by look: one keeps "#5" in the title, the other draws the title without it. Equal
    // sizes mean that the text did not have to shrink.
    const { fit, requestedSize } = drawnTextSizing(sizingContext(), { ...ranked, design, layers }, 'title')
    return { lines: fit.lines, isWhole: fit.size === requestedSize }
  }
  expect(drawn('notes')).toEqual({ lines: ['#5 Eiscafé'], isWhole: true })
  expect(drawn('minimal')).toEqual({ lines: ['Eiscafé'], isWhole: true })
})

test('a heart needs words about love', () => {
  const heart = { ...slide, icon: { name: 'heart', placement: 'top-left' } }
  const creatorOptions = { style: 'journal' }
  // Slide and index are the same in both calls, so the topic alone decides whether the heart
  // appears.
  expect(creatorSlideLook(heart, 2, { creatorOptions }).layers).toEqual([])
  expect(creatorSlideLook(heart, 2, { creatorOptions, topic: 'Beziehungen' }).layers).toHaveLength(1)
})

test('the plan may ask for a place, and for nobody in the picture', () => {
  const visual = { motif: 'everyday-person', textPosition: 'lower' }
  // The place asked for in the plan becomes the anchor even at index 0, while the motif with a
  // person is replaced because the options rule people out.
  const look = creatorSlideLook({ ...slide, visual }, 0, { creatorOptions: { people: 'none' } })
  expect(look).toMatchObject({ anchor: 'lower', visual: { motif: 'object-detail', textPosition: 'lower' } })
})

test('a deck of open length has no closing slide, and neither has one of two', () => {
  // Without a total, no index can count as the last. In a deck of two, the second slide is the
  // last one and still gets the ordinary centre.
  expect(creatorSlideLook(slide, 5).anchor).toBe('center')
  expect(creatorSlideLook(slide, 1, { total: 2 }).anchor).toBe('center')
})

test('the accent follows mood, then topic', () => {
  // The first case gives both a mood and a topic, so the order between them matters; the last
  // gives neither and gets the fallback.
  const accents = [
    creatorDeckAccent({ mood: 'mystic' }, 'Natur'),
    creatorDeckAccent({ mood: 'moody' }, 'Ruhepause'),
    creatorDeckAccent(),
  ]
  expect(accents).toEqual(['#d4c28d', '#a7c9b1', '#b8d5e6'])
})
