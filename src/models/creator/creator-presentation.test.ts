/*
 * Pins the numbers and fallbacks by which a generated slide gets its design, its deck-wide
 * typography, its underline and its icon. The functions are called directly with plain objects,
 * and no case depends on an earlier one. Many inputs are wrong or incomplete on purpose, because
 * most of the rules decide what replaces a value that is out of range or not given. A changed cap,
 * gap or default in creator-presentation.ts therefore shows up here as a different number.
 */
import { describe, expect, test } from 'vitest'
import type { SlideDesign } from '../slide/slide-types.ts'
import { GENERATED_TEXT_AREA } from '../slide/text-placement.ts'
import {
  creatorPresentationAccent,
  creatorPresentationDesign,
  creatorPresentationLineLayer,
  creatorPresentationVisual,
  isFreeformIdea,
  presentationTypography,
  presentationTypographyFor,
  unifyDeckTypography,
} from './creator-presentation.ts'
import { iconLayerFromSpec } from './icon-layers.ts'

describe('the design of a generated slide', () => {
  const { top, bottom } = GENERATED_TEXT_AREA
  // The designs are built while the suite is being collected, before any test runs, so a throw in
  // this table would stop the whole file and not fail a single test. In the first row, title, gap
  // and body add up to 0.2 + 0.025 + 0.2 = 0.425. Centred on 0.45, the block starts at 0.45 -
  // 0.2125 = 0.2375.
  const designs: [name: string, design: SlideDesign, keys: SlideDesign][] = [
    [
      'stands on its own without a base',
      creatorPresentationDesign(),
      {
        titleY: 0.2375,
        titleHeight: 0.2,
        bodyY: 0.4625,
        bodyHeight: 0.2,
        textHeight: 0.425,
        overlay: 'medium',
        titleFontStyle: 'playfair-display',
        titleFontWeight: 600,
      },
    ],
    [
      'darkens no photo on behalf of a base',
      creatorPresentationDesign({}, { titleColor: '#000000' }),
      { overlay: 'none' },
    ],
    [
      'takes sizes and weights only within what reads well',
      creatorPresentationDesign(
        {},
        { titleFontSize: 150, bodyFontSize: 10, titleFontWeight: 800, bodyFontWeight: 300 },
      ),
      { titleFontSize: 140, bodyFontSize: 20, titleFontWeight: 700, bodyFontWeight: 500 },
    ],
    [
      'keeps handwriting light',
      creatorPresentationDesign({ titleFontStyle: 'handwriting' }, { titleFontWeight: 700 }),
      { titleFontWeight: 600 },
    ],
    [
      'pulls a low title up',
      creatorPresentationDesign({}, { titleY: 0.9 }),
      { titleY: Number((bottom - 0.3).toFixed(4)) },
    ],
    [
      'starts an upper block under the edge',
      creatorPresentationDesign({ textPosition: 'upper' }),
      { titleY: Number((top + 0.04).toFixed(4)), titleHeight: 0.18 },
    ],
  ]
  // Only the listed keys are compared, but their numbers must match exactly, hence the edges
  // rounded to four places. A base with a single key, such as titleColor, already turns the
  // default overlay from 'medium' to 'none'.
  for (const [name, design, keys] of designs) {
    test(name, () => expect(design).toMatchObject(keys))
  }

  test('refuses what no slide may hold', () => {
    const base = { glow: true } as SlideDesign
    // The base is spread into the design, so an unknown key reaches the normalizer, and the
    // message must begin with the path of that key.
    expect(() => creatorPresentationDesign({}, base)).toThrow(/^creatorPresentation\.glow /)
  })
})

describe('one typography for a deck', () => {
  test('is what most slides of the template show', () => {
    // Slide 1 alone sets the hook size, 120 capped to 88. The other titles, 60 and 70, give the
    // upper middle value 70, and the bodies 30, 40, 42, 60 give 42. Weights are rounded to
    // hundreds before they are counted, so 560 and 640 both vote for 600.
    const deck = presentationTypography([
      { titleFontStyle: 'editorial', titleFontSize: 120, bodyFontSize: 30, titleFontWeight: 560 },
      { titleFontStyle: 'inter', titleFontSize: 60, bodyFontSize: 60, titleFontWeight: 640 },
      { titleFontStyle: 'editorial', titleFontSize: 70, bodyFontSize: 40 },
      { bodyFontSize: 42 },
      null,
    ])
    expect(deck).toMatchObject({
      titleFontStyle: 'playfair-display',
      titleFontWeight: 600,
      hookSize: 88,
      titleSize: 70,
      bodySize: 42,
    })
    // No slide named a body weight, so the key is left out and can't overwrite a weight when the
    // result is spread over a design.
    expect(presentationTypographyFor(deck, 0)).not.toHaveProperty('bodyFontWeight')
    // On a tie, the font met first wins.
    expect(
      presentationTypography([{ titleFontStyle: 'inter' }, { titleFontStyle: 'oswald' }]).titleFontStyle,
    ).toBe('inter')
    expect(presentationTypographyFor(null, 0)).toMatchObject({ titleFontSize: 72, bodyFontSize: 38 })
  })

  test('repairs slides that differ, but leaves the hook its size', () => {
    // Oswald wins by two to one. The shared title size comes from the designs after the first, 50
    // and 60, whose upper middle value is 60; slide 1 keeps its own 120, cut to the cap of 88. A
    // slide without a design passes through and has no vote.
    const slides = [
      { design: { titleFontSize: 120, titleFontStyle: 'inter', titleTextLook: undefined } },
      { design: { titleFontSize: 50, titleFontStyle: 'oswald' } },
      { title: 'ohne' },
      { design: { titleFontSize: 60, titleFontStyle: 'oswald' } },
    ]
    expect(unifyDeckTypography(slides)).toEqual([
      { design: { titleFontSize: 88, titleFontStyle: 'oswald' } },
      { design: { titleFontSize: 60, titleFontStyle: 'oswald' } },
      { title: 'ohne' },
      { design: { titleFontSize: 60, titleFontStyle: 'oswald' } },
    ])
    // With fewer than two designs there is nothing to unify, so even the 120 stays uncapped.
    expect(unifyDeckTypography(slides.slice(0, 1))).toEqual(slides.slice(0, 1))
  })
})

test('the underline follows the title and stays on the slide', () => {
  expect(creatorPresentationLineLayer({ titleUnderline: true }, 0)).toBeNull()
  expect(creatorPresentationLineLayer({ titleVisible: false }, 0)).toBeNull()
  expect(creatorPresentationLineLayer({}, 0)).toMatchObject({ id: 'generated-underline-1', x: 0.34, y: 0.52 })
  // The default line is 0.32 wide, so a title of 0.52 leaves 0.1 on each side and x becomes 0.1 +
  // 0.1. The lower edge would be 0.8 + 0.2 + 0.018 = 1.018, which is held at 0.94.
  expect(
    creatorPresentationLineLayer({ titleX: 0.1, titleWidth: 0.52, titleY: 0.8, titleHeight: 0.2 }, 2),
  ).toMatchObject({ x: 0.2, y: 0.94 })
  // This title is narrower than the line, so the indent is (0.2 - 0.32) / 2 = -0.06. Only a
  // centred title lets the line start further left, at 0.29; otherwise it starts with the title.
  const short = { titleX: 0.35, titleWidth: 0.2, titleY: 0.4 }
  expect(creatorPresentationLineLayer({ ...short, align: 'center' }, 0)!.x).toBeCloseTo(0.29)
  expect(creatorPresentationLineLayer(short, 0)!.x).toBeCloseTo(0.35)
})

/**
 * The first title also contains "morgen", which would give the sun, but the row with "gebet" comes
 * earlier. Index 1 has remainder 1 when divided by 3 and goes without an icon; an odd index puts
 * the icon on the right.
 */
const accents = [
  { title: 'Gebet am Morgen', index: 0, accent: { name: 'heart', placement: 'top-left' } },
  { title: 'Gebet am Morgen', index: 1, accent: null },
  { title: 'Gebet am Morgen', index: 3, accent: { name: 'heart', placement: 'top-right' } },
  { title: 'Checkliste', index: 0, accent: { name: 'shieldCheck' } },
  { title: 'Kaffee', index: 0, accent: null },
]
for (const { title, index, accent } of accents) {
  test(`"${title}" on slide ${index + 1} gets ${accent?.name ?? 'no icon'}`, () => {
    const spec = creatorPresentationAccent({ title }, index)
    if (accent) expect(spec).toMatchObject(accent)
    else expect(spec).toBeNull()
  })
}

test('a wrong icon or corner gives no icon', () => {
  const spec = { name: 'leaf', placement: 'bottom-right', purpose: 'x'.repeat(200) }
  const layer = iconLayerFromSpec(spec, 4, { color: '#A7C9B1' })
  expect(layer).toMatchObject({
    id: 'generated-icon-5',
    x: 0.82,
    y: 0.82,
    color: '#A7C9B1',
    purpose: 'x'.repeat(120),
  })
  // The short colour form is expected to give way to the default colour, and a missing purpose to
  // become an empty text.
  expect(iconLayerFromSpec({ ...spec, purpose: undefined }, 0, { color: '#fff' })).toMatchObject({
    color: '#202923',
    purpose: '',
  })
  for (const wrong of [{ ...spec, name: 'star' }, { ...spec, placement: 'center' }, null]) {
    expect(iconLayerFromSpec(wrong)).toBeNull()
  }
})

test('only what a slide can show survives in its visual plan', () => {
  // 'playfair-display' is a font of finished slides but not one a generator may choose, so the key
  // is dropped. The same serif is asked for as 'editorial'.
  expect(
    creatorPresentationVisual({ motif: 7, textPosition: 'middle', titleFontStyle: 'playfair-display' }),
  ).toEqual({
    motif: 'object-detail',
    shot: 'medium',
    textPosition: 'center',
  })
})

test('a creation from a captured post is no free idea', () => {
  const jobs = [{ idea: 'a' }, { idea: ' ' }, { idea: 'a', sourceId: '73' }, null]
  expect(jobs.map(isFreeformIdea)).toEqual([true, false, false, false])
})
