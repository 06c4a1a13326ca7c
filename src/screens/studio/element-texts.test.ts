/*
 * Follows texts on a slide as they are typed, resized or rewritten, and checks what happens to the
 * frames around them. Most cases run a series of changes on one small deck, because the rules
 * concern what a later change makes of earlier ones: taking a change back must restore the slide,
 * not merely its words. Both `createTextChanges` and `reword` remember the slide before a series,
 * so each case depends on the order of its calls.
 */
import { expect, test, vi } from 'vitest'
import { setUnderlined } from '../../models/slide/editorial-underline.ts'
import { sizingContext } from '../../models/slide/sizing-context.ts'
import type { Slide, TextRole } from '../../models/slide/slide-types.ts'
import { createTextChanges, reword, rewordWhole, writeElementText } from './element-texts.ts'
import { createOpenDeck, type EditorHost } from './open-deck.ts'

// Frames are fitted by measuring text. Without a context to measure with, the text below a heading
// would not move at all.
vi.mock('../../render/page-fonts.ts', () => ({ measureContext: sizingContext }))

/**
 * A host with nothing but props. They are read anew through the function, so the deck sees the
 * slides that `setSlides` has put in place.
 */
function deckOf(slide: Slide) {
  const props = {
    slides: [slide],
    slideIndex: 0,
    setSlides(change: (slides: Slide[]) => Slide[]) {
      props.slides = change(props.slides)
    },
  }
  return createOpenDeck({ props: () => props } as unknown as EditorHost)
}

test('the frame of a heading stays as high with every letter that is typed', () => {
  const design = { titleHeight: 0.06, titleFontSize: 60 }
  let slide: Slide = { title: 'To', body: '', image: '', imagePrompt: '', design, layers: [] }
  // Each title is written on the result of the one before, so a height that crept up by a little
  // per letter would show as several values.
  const heights = ['Ton', 'Ton w', 'Ton wi', 'Ton wie'].map((title) => {
    slide = writeElementText(slide, 'title', title)
    return slide.design?.titleHeight
  })
  expect(new Set(heights).size).toBe(1)
})

test('a letter that is typed and deleted again leaves the slide as it was', () => {
  // Frames of templates are higher than their texts.
  const slide = {
    title: 'To',
    body: 'Be',
    image: '',
    imagePrompt: '',
    design: { titleHeight: 0.2 },
    layers: [],
  }
  const deck = deckOf(slide)
  const { typeText } = createTextChanges(deck)
  // Each title is applied to the slide from before the first one. The last equals its text, so
  // that slide itself comes back, with its frame of 0.2 unfitted.
  for (const title of ['Ton', 'Tone', 'Ton', 'To']) typeText('title', title)
  expect(deck.slide()).toEqual(slide)
  // With another text in between.
  typeText('title', 'Ton')
  // Going back to 'Be' restores the slide that 'Ton' had made, which is still linked to the one
  // before it. That is why 'To' then leads back to the start.
  for (const body of ['Bee', 'Be']) typeText('body', body)
  typeText('title', 'To')
  expect(deck.slide()).toEqual(slide)

  typeText('title', 'Ton')
  // This change makes a slide that no typing is remembered for, so 'To' is written on the slide as
  // it is now and 'Not be' survives.
  deck.changeSlide((current) => ({ ...current, body: 'Not be' }))
  typeText('title', 'To')
  expect(deck.slide()).toMatchObject({ title: 'To', body: 'Not be' })
})

test('a heading that grows moves the text below it, and lets it back as it gets shorter or smaller', () => {
  const design = { titleY: 0.1, titleWidth: 0.5, titleHeight: 0.08, bodyY: 0.19, bodyHeight: 0.1 }
  const texts = { title: 'Savings', body: 'Move 20 over', image: '', imagePrompt: '', layers: [] }
  // Types the titles one after the other into the same deck and gives the body's place after each.
  const places = (own: Slide['design'], titles: string[], words = texts) => {
    const deck = deckOf({ ...words, design: { ...design, ...own } })
    const { typeText } = createTextChanges(deck)
    return titles.map((title) => {
      typeText('title', title)
      return deck.slide()?.design?.bodyY
    })
  }
  const long = 'Savings come first, every single day'
  // 'Saving' is applied to the slide from before the long title, where the body stood at 0.19, not
  // to the one it was pushed down on.
  const [moved, back] = places({}, [long, 'Saving'])
  expect([moved! > 0.3, back]).toEqual([true, 0.19])
  // On a new slide, the heading is mostly written first.
  expect(places({}, [long], { ...texts, title: '', body: '' })).toEqual([moved])
  // A locked body keeps its place, however long the heading gets.
  expect(places({ bodyLocked: true }, [long])).toEqual([0.19])
  const deck = deckOf({ ...texts, title: long, design: { ...design, titleHeight: 0.3, bodyY: 0.42 } })
  const { sizeText } = createTextChanges(deck)
  sizeText('title', 120)
  expect(deck.slide()?.design?.bodyY).toBeGreaterThan(0.5)
  // The heading was drawn at 76 to begin with, so this counts as taking the change back. That is
  // why the design ends without any `titleFontSize`.
  sizeText('title', 76)
  expect(deck.slide()?.design).toEqual({ ...design, titleHeight: 0.3, bodyY: 0.42 })
  // Somebody wrote the text, too, before they shortened the heading.
  const written = deckOf({ ...texts, design })
  // Typing in the body ends the heading's series, so the old slide can't simply be restored. The
  // body finds its way back through the remembered home instead: it was moved from 0.19, and
  // returns there once the heading is shorter.
  const { typeText } = createTextChanges(written)
  typeText('title', long)
  typeText('body', 'Move 30 over')
  typeText('title', texts.title)
  expect(written.slide()?.design?.bodyY).toBe(0.19)
  // It lay over it before, or stood above it.
  expect([places({ bodyY: 0.12 }, [long]), places({ bodyY: 0.05 }, [long])]).toEqual([[0.12], [0.05]])
})

test('of several headings that AI writes, the last one leaves the slide as if it were the only one', () => {
  const design = { titleY: 0.1, titleHeight: 0.1, bodyY: 0.22, bodyHeight: 0.05, titleVisible: false }
  const title = '[[#ffd84d|Tea]] time'
  const slide: Slide = { title, body: 'For two', image: '', imagePrompt: '', design, layers: [] }
  // Each call gets the slide that the one before has left, as when somebody asks for new words
  // repeatedly.
  const written = (...texts: Partial<Record<TextRole, string>>[]) => {
    const deck = deckOf(slide)
    for (const text of texts) deck.changeSlide((shown) => reword(shown, text))
    return deck.slide()
  }
  const long = { title: 'Why does everybody else brew their tea for so much longer than you do?' }
  const short = { title: 'Tea first' }
  expect(written(long)?.design?.bodyY).toBeGreaterThan(0.3)
  // The second call finds the first result among the remembered ones and starts from the slide
  // before it, so nothing of the long heading's layout is left.
  expect(written(long, short)).toEqual(written(short))
  const visible: Slide = { ...slide, design: { ...design, titleVisible: true } }
  // Only the title is new; `from` lets a second rewrite start at the result of the first.
  const whole = ({ title }: typeof long, from = visible) => rewordWhole(from, { ...from, title })
  expect(whole(long).design?.bodyY).toBeGreaterThan(0.3)
  expect(whole(short, whole(long))).toEqual(whole(short))
  const alone = { ...visible, design: { ...visible.design, bodyVisible: false } }
  expect(reword(rewordWhole(alone, { ...alone, ...long, body: 'For three' }), short)).toMatchObject({
    body: 'For three',
    design: { bodyVisible: false },
  })
  const underlined = setUnderlined(visible, true)
  expect(whole(short, whole(long, underlined))).toEqual(whole(short, underlined))
  expect(written(short)).toMatchObject({
    title: '[[#ffd84d|Tea]] first',
    design: { titleVisible: true, bodyY: 0.22 },
  })
  // Texts add up over the calls: the new body is kept although the last call names just the title.
  expect(written(long, { body: 'For three' }, short)).toMatchObject({ body: 'For three' })
  // The heading was hidden at first, so an empty title counts as its old state. With the old body
  // as well, the slide from before returns whole, its hidden words included.
  expect(written(long, { body: 'For three' }, { title: '', body: 'For two' })).toEqual(slide)
  // Of a short one, only the frame changes.
  expect(written(short, { title: '' })).toEqual(slide)
})

test('a text below a heading that stood alone is as readable as that', () => {
  // `ink` differs from the heading's colour, so the test can tell which of the two the new body
  // takes.
  const design = { titleColor: '#1a1a1a', ink: '#ffffff', bodyVisible: false }
  const slide: Slide = { title: 'Carrots', body: '', image: '', imagePrompt: '', design, layers: [] }
  expect(writeElementText(slide, 'body', 'And hummus').design).toMatchObject({
    bodyVisible: true,
    bodyColor: '#1a1a1a',
  })
  // A body colour that the design sets itself is kept when the text is first shown.
  const styled = { ...slide, design: { ...design, bodyColor: '#5f6368' } }
  expect(writeElementText(styled, 'body', 'And hummus').design?.bodyColor).toBe('#5f6368')
})
