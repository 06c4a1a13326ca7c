/*
 * Runs the whole design check on small slides with one planted fault and on many random ones. The
 * planted cases start from a slide that passes, so whatever is found comes from what the case
 * changed. The random ones test promises that hold for any slide: the check doesn't throw,
 * contrast repairs remove their finding, and repeated repairs come to rest in a form that can be
 * stored.
 */
import { describe, expect, test } from 'vitest'
import { anySlide, randomNumbers } from '../../../tests/support/any-slide.ts'
import { slideFontContext } from '../../../tests/support/slide-fonts.ts'
import { normalizeLayers, normalizeReferenceDesign } from '../slide/design-contract.ts'
import type { Slide, SlideDesign, SlideLayer } from '../slide/slide-types.ts'
import { openStoredSlide } from '../slide/stored-slide.ts'
import { findPlaceholder } from './content-rules.ts'
import { designCheckBadges, designCheckItems, lintSlide, lintSlideshow } from './design-check.ts'
import type { LintOptions } from './issues.ts'
import { applyLintFix } from './repairs.ts'

const ctx = slideFontContext()

/** A slide without a fault, into which each case puts one. */
function aSlide({ design, ...fields }: Partial<Slide> & { sourceWords?: number } = {}): Partial<Slide> {
  // The fields of a case replace the texts, but its design is merged in last, field by field. A
  // case that sets only bodyY therefore keeps the other positions. Title and body are 0.2 apart
  // and 0.1 high, which leaves a gap between them.
  return {
    title: 'Ruhe',
    body: 'Ein kurzer Satz.',
    image: '',
    ...fields,
    design: {
      titleY: 0.2,
      titleHeight: 0.1,
      bodyY: 0.4,
      bodyHeight: 0.1,
      titleWidth: 0.6,
      bodyWidth: 0.6,
      ...design,
    },
  }
}
/**
 * Stands lower than title and body of the sound slide, so it adds no finding until a case changes
 * it.
 */
const textLayer = (fields: object) =>
  ({ id: 'a', type: 'text', text: 'Hallo', x: 0.1, y: 0.6, width: 0.5, height: 0.1, ...fields }) as SlideLayer
/**
 * Numbered words, as in "Wort0 Wort1", make the length of a text exact.
 */
const words = (count: number) => Array.from({ length: count }, (_, index) => `Wort${index}`).join(' ')
/**
 * The slide is checked at index 0, which is the 0 in expected ids such as "contrast:0:title".
 */
const found = (slide: Partial<Slide>, options: LintOptions = {}) => lintSlide(slide, 0, { ctx, ...options })

test('a sound slide has no findings', () => {
  expect(found(aSlide({ layers: [textLayer({})] }))).toEqual([])
  expect(lintSlideshow([])).toMatchObject({ ok: true, counts: { total: 0 }, slides: [], issues: [] })
})

describe('placeholders', () => {
  const cases: [string, string | null][] = [
    ['[Produkt] im Test', '[Produkt]'],
    ['Dein Text hier', 'Dein Text hier'],
    ['Hallo {{name}}', '{{name}}'],
    ['Mehr dazu: TODO', 'TODO'],
    ['Lorem ipsum dolor sit amet, consetetur sadipscing', 'Lorem ipsum dolor sit amet, consetetur s'],
    ['[[#ff0000|Rot]] ist schön', null],
    ['Todo-Listen helfen, XXL auch', null],
  ]
  for (const [text, placeholder] of cases) {
    test(text, () => expect(findPlaceholder(text)).toBe(placeholder))
  }
})

describe('every rule finds its fault', () => {
  const long = words(60)
  const photo = { image: '/media/a.png', layers: [] }
  // White is brighter than the mean, so it is measured against the high value: 1.05 / 0.85 is
  // about 1.2, far below the 3 that is needed.
  const bright: LintOptions = { luminance: () => ({ mean: 0.6, low: 0.4, high: 0.8 }) }
  // The ids list all findings of a slide in order, while fix describes the first one only.
  const cases: { name: string; slide: Partial<Slide>; options?: LintOptions; ids: string[]; fix: object }[] =
    [
      {
        name: 'a forgotten text is opened',
        slide: aSlide({ title: '[Produkt]' }),
        ids: ['placeholder:0:title'],
        fix: { label: 'Text bearbeiten', select: 'title' },
      },
      {
        name: 'a text under the buttons moves up',
        slide: aSlide({ design: { bodyY: 0.9, bodyHeight: 0.05 } }),
        ids: ['safe-zone:0:body'],
        fix: { label: 'In Sicherheitszone schieben', patch: { design: { bodyY: 0.8352 } } },
      },
      {
        name: 'white on grey gets a box',
        slide: aSlide({ body: '', design: { background: '#999999' } }),
        ids: ['contrast:0:title'],
        fix: { label: 'Textbox hinzufügen', patch: { design: { titleHighlight: 'dark' } } },
      },
      {
        name: 'white on a bright photo darkens the photo',
        slide: aSlide({ title: '', ...photo }),
        options: bright,
        ids: ['contrast:0:body'],
        fix: { label: 'Bild abdunkeln', patch: { design: { overlay: 'strong' } } },
      },
      {
        name: 'a small title grows',
        slide: aSlide({ design: { titleFontSize: 20 } }),
        ids: ['tiny-text:0:title'],
        fix: { label: 'Text vergrößern', patch: { design: { titleFontSize: 40 } } },
      },
      {
        name: 'overlapping texts move apart, reported once',
        slide: aSlide({ design: { bodyY: 0.25 } }),
        ids: ['overlap:0:title:body'],
        fix: { label: 'Titel und Text anordnen', patch: { design: { bodyY: 0.325 } } },
      },
      {
        name: 'too many words are shortened where most of them are',
        slide: aSlide({ body: `${words(10)}. ${words(10)}.`, design: { bodyHeight: 0.3 } }),
        ids: ['too-many-words:0:slide'],
        fix: { label: 'Mit KI kürzen', ai: 'shorter', target: 'body' },
      },
      {
        name: 'an empty slide is filled',
        slide: { title: ' ', body: '', layers: [textLayer({ visible: false })] },
        ids: ['empty-slide:0:slide'],
        fix: { label: 'Text bearbeiten', select: 'title' },
      },
      {
        name: 'errors come first',
        slide: aSlide({ title: 'TODO', body: long, design: { bodyFontSize: 90, bodyHeight: 0.035 } }),
        ids: ['placeholder:0:title', 'tiny-text:0:body', 'too-many-words:0:slide'],
        fix: { select: 'title' },
      },
    ]
  for (const { name, slide, options, ids, fix } of cases) {
    test(name, () => {
      const issues = found(slide, options)
      // Comparing the full list also proves that no other rule reports the planted fault a second
      // time.
      expect(issues.map((issue) => issue.id)).toEqual(ids)
      // A partial match, so a case names just the parts of the repair that matter to it.
      expect(issues[0]!.fix).toMatchObject(fix)
    })
  }
})

describe('contrast', () => {
  const onGrey = aSlide({ body: '', design: { background: '#999999' } })
  // The same grey as above, on which white reaches about 2.8. A shadow lowers the threshold from 3
  // to 2.4, so this title passes.
  const shadowed = aSlide({ body: '', design: { background: '#999999', titleShadow: true } })

  test('offers other ways out', () => {
    const [issue] = found(onGrey)
    expect(issue).toMatchObject({ values: { ratio: 2.8 }, label: { key: 'Überschrift' } })
    // Both the best ink and the dark ink lead to #111118 here, and ways with the same label are
    // offered once. A shadow is missing because it is offered only on photos.
    expect(issue!.alternatives).toEqual([
      { label: 'Farbe umkehren', patch: { design: { titleColor: '#111118' } } },
    ])
    expect(found(shadowed)).toEqual([])
  })

  const white = '#ffffff'
  // A box is measured by its own colour, not by the slide's background. On a photo without
  // measurements a faded title is still found: white at 0.05 reaches at best (0.05 + 0.05) / 0.05
  // = 2, even on black. The coloured word equals the default background, and its repair drops the
  // colour of that word alone.
  const unreadable: [string, Partial<Slide>, string][] = [
    [
      'white letters in a white box',
      { design: { titleTextLook: 'tiktok-box', titleBoxColor: white, titleColor: white } },
      'Farbe umkehren',
    ],
    ['a title that has almost faded away', { design: { titleOpacity: 0.05 } }, 'Deckkraft auf 100 %'],
    [
      'a faded title on a photo, whatever that shows',
      { image: '/media/a.png', design: { titleOpacity: 0.05 } },
      'Deckkraft auf 100 %',
    ],
    [
      'a word in the colour of the background',
      { title: 'Mehr [[#192922|Ruhe]] am Morgen', design: {} },
      'Textfarbe übernehmen',
    ],
  ]
  for (const [name, slide, label] of unreadable) {
    test(`finds ${name}`, () => {
      const [issue, ...more] = found(aSlide({ body: '', ...slide }))
      expect(issue).toMatchObject({ id: 'contrast:0:title', fix: { label } })
      // Nothing else may be reported, so the planted fault is the only one on the slide.
      expect(more).toEqual([])
    })
  }

  test('every repair that is offered removes the finding', () => {
    const random = randomNumbers(7)
    // Answers the same for any box, whatever the repair has changed. Letters at 0.6 or brighter
    // are held against 0.9, darker ones against 0.2.
    const luminance = () => ({ mean: 0.6, low: 0.2, high: 0.9 })
    const tried = new Set<string>()
    for (let round = 0; round < 300; round++) {
      const slide = openStoredSlide(anySlide(random))
      if (!slide) continue
      // Other rules may report what they like on a random slide; only contrast is followed here.
      for (const issue of found(slide, { luminance }).filter(({ rule }) => rule === 'contrast')) {
        // Alternatives are held to the same promise as the main repair. Each one is applied to the
        // slide as it was found, so none profits from the one before.
        for (const fix of [issue.fix!, ...issue.alternatives]) {
          // The photo is measured anew when it is darker.
          if (!('patch' in fix) || fix.label === 'Bild abdunkeln') continue
          tried.add(fix.label)
          const left = found(applyLintFix(slide, issue, fix), { luminance })
          // The id names rule, slide and text. Contrast of another text may remain, but not of
          // this one.
          expect(left.map(({ id }) => id)).not.toContain(issue.id)
        }
      }
    }
    // Without this the test would also pass if the random slides never led to a repair.
    expect([...tried]).toEqual(expect.arrayContaining(['Farbe umkehren', 'Textbox hinzufügen']))
  })

  test('is never guessed on a photo that was not measured', () => {
    const design: SlideDesign = { bodyHighlight: 'light', bodyColor: '#eeeeee' }
    const onPhoto = aSlide({ image: '/media/a.png', design })
    // The body brings its own white ground, on which #eeeeee is known to be unreadable. The title
    // stands on the unmeasured photo and must not be reported.
    expect(found(onPhoto, { luminance: () => null }).map((issue) => issue.id)).toEqual(['contrast:0:body'])
  })
})

test('a faithful remake and words in the picture change what is too much', () => {
  // Title and body have 11 + 10 = 21 words, just enough to be over the normal limit.
  const slide = aSlide({
    title: words(11),
    body: words(10),
    design: { titleHeight: 0.18, bodyHeight: 0.2, titleFontSize: 40 },
  })
  const ids = (fields: object, options = {}) =>
    found({ ...slide, ...fields }, options).map((issue) => issue.rule)
  expect(ids({})).toEqual(['too-many-words'])
  // A source of 14 words raises the limit far enough for these 21.
  expect(ids({ sourceWords: 14 })).toEqual([])
  const imageWords = { '/media/a.png': 3 }
  // The 3 words in the picture count as well, and 24 is too much even for the remake.
  expect(ids({ sourceWords: 14, image: '/media/a.png' }, { imageWords })).toEqual(['too-many-words'])
})

test('findings reach the publishing checklist and the slide badges', () => {
  // The first slide is sound, so counts and badges have to tell the two apart. The platform comes
  // back under the name "shorts".
  const result = lintSlideshow([aSlide(), aSlide({ title: 'TODO' })], { ctx, platform: 'youtube' })
  expect(result).toMatchObject({ platform: 'shorts', counts: { errors: 1, slidesWithIssues: 1 } })
  // The id and slideIndex count from 0, but slide is counted from 1. An error shows up in the
  // checklist with the tone of a warning.
  expect(designCheckItems(result)).toEqual([
    expect.objectContaining({
      id: 'design:placeholder:1:title',
      slide: 2,
      tone: 'warning',
      fix: { action: 'open-slide', slideIndex: 1, target: 'title' },
    }),
  ])
  // There is one badge for each slide, and null stands for a slide without findings.
  expect(designCheckBadges(result).map((badge) => badge.severity)).toEqual([null, 'error'])
})

describe('over many slides', () => {
  test('the check survives whatever is stored', () => {
    const random = randomNumbers(11)
    const slides = Array.from({ length: 400 }, () => anySlide(random))
    // The slides go in as they are drawn, without being opened first. An exception in any rule
    // would fail the test.
    const { issues } = lintSlideshow(slides, { luminance: () => ({ mean: random(), low: 0, high: 1 }) })
    // Guards against a check that survives only because it finds nothing.
    expect(issues.length).toBeGreaterThan(200)
  })

  test('repairs can be stored, and none undoes another', () => {
    const random = randomNumbers(3)
    // Only findings whose main repair is a patch count; those that open an editor or ask the AI
    // can't be settled here.
    const repairable = (slide: Slide) => lintSlide(slide).filter((issue) => issue.fix && 'patch' in issue.fix)
    let repaired = 0
    for (let round = 0; round < 250; round++) {
      const opened = openStoredSlide(anySlide(random))
      if (!opened) continue
      let slide = opened
      // One repair may bring up another finding, so the slide gets several passes to settle.
      for (let pass = 0; pass < 8; pass++) {
        // The findings are collected once per pass. Later repairs therefore meet a slide that
        // earlier ones have already changed, and must still work on it.
        for (const issue of repairable(slide)) {
          slide = applyLintFix(slide, issue)
          repaired++
        }
      }
      const { design, layers } = slide
      // Normalizing must change nothing, which shows that the repairs wrote only values that the
      // stored form accepts.
      expect(normalizeReferenceDesign(design)).toEqual(design)
      expect(normalizeLayers(layers)).toEqual(layers)
      // Two repairs that undo each other would still leave a finding after the last pass. The
      // message prints the slide as it was before any repair.
      expect(repairable(slide), JSON.stringify(opened)).toEqual([])
    }
    expect(repaired).toBeGreaterThan(100)
  })
})
