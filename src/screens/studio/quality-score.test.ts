/*
 * Checks the ratings and the list of points on small decks, with the real design check in between.
 * The helper rate lints the slides, scores them with neutral input that a test can override, and
 * derives the post status from both results. Each test then looks only at the part that it is
 * about.
 */
import { expect, test } from 'vitest'
import { lintSlideshow } from '../../models/design-check/design-check.ts'
import { createManualSlide } from '../../models/editor/slide-list.ts'
import type { Slide } from '../../models/slide/slide-types.ts'
import { starterSlides } from '../../models/starter/starter-slides.ts'
import { starterTemplateById } from '../../models/starter/starter-templates.ts'
import { postStatus, type QualityInput, qualityScore } from './quality-score.ts'

const slide = (title: string, extra: Partial<Slide> = {}): Slide => ({
  ...createManualSlide(),
  title,
  ...extra,
})
const rate = (slides: Slide[], input: Partial<QualityInput> = {}) => {
  const lint = lintSlideshow(slides, {})
  const quality = qualityScore({
    slides,
    lint,
    language: '',
    format: '',
    video: false,
    hasMusic: false,
    ...input,
  })
  return { lint, quality, status: postStatus(quality, lint) }
}
const words = (count: number) => Array.from({ length: count }, (_, index) => `wort${index}`).join(' ')

// The rows pin the limit and its cap: 11 words cost 1 point, 14 cost 4, and 16 cost no more than
// that. However long the hook is, it stays a single finding.
test.each([
  [10, 10, 0],
  [11, 9, 1],
  [14, 6, 1],
  [16, 6, 1],
])('a hook of %i words gets %i', (count, score, findings) => {
  const { hook } = rate([slide(words(count))]).quality.scores
  expect([hook.score, hook.findings.length]).toEqual([score, findings])
})

test('without a hook text nothing else of the first slide counts', () => {
  const { hook } = rate([slide('')]).quality.scores
  expect(hook).toMatchObject({
    score: 0,
    status: 'fix',
    findings: [{ label: 'Slide 1 hat keinen Hook-Text.' }],
  })
  // With an empty heading, the added text serves as the hook, so the rating doesn't end early with
  // a score of 0.
  const layers = [{ id: 'text-1', type: 'text', text: 'Tomaten ziehen' }] as Slide['layers']
  expect(rate([slide('', { layers })]).quality.scores.hook.findings).toEqual([])
})

// The first slide gets an added text of 12 words in each row, which is over the limit. The fix is
// of type 'hook' only where the heading itself shows; otherwise it leads to the slide.
test.each([
  ['a long heading', { title: words(12) }, 'hook'],
  ['a long added text', { design: { titleVisible: false } }, 'slide'],
  ['a long added text over a hidden heading', { title: words(12), design: { titleVisible: false } }, 'slide'],
])('other first lines are offered only for a heading that shows: %s', (_, cover, type) => {
  const layers = [{ id: 'text-1', type: 'text', text: words(12) }] as Slide['layers']
  const { lint, status } = rate([slide('', { layers, ...cover }), slide('Zwei')])
  expect(status.points.find(({ label }) => label.startsWith('Der Hook'))?.fix).toMatchObject({ type })
  expect(lint.slides[0]?.tips.map(({ rule }) => rule)).toEqual(type === 'hook' ? ['hook-length'] : [])
})

test('pictures and first words that repeat are named once', () => {
  const deck = ['Eins', 'Dann a', 'dann b', 'Dann c'].map((title) => slide(title, { image: '/media/a.png' }))
  const { variety } = rate(deck).quality.scores
  // All four slides share one picture, but only the first repeat is named, on slides 1 and 2. The
  // cover's first word doesn't count, which leaves 'dann' three times: 1 distinct of 3 is below
  // 0.6. The finding shows the word as it is first written, 'Dann'.
  expect(variety.findings.map(({ values }) => values)).toEqual([{ a: 1, b: 2 }, { word: 'Dann' }])
  // Two slides are too few for a score of variety.
  expect(rate(deck.slice(0, 2)).quality.scores.variety.status).toBe('na')
})

test('a starter template that repeats no picture gets no word about it', () => {
  const slides = starterSlides(starterTemplateById('gym-cheat-sheets')!, 'en')
  expect(rate(slides).quality.scores.variety.findings).toEqual([])
})

test('photos that are missing or still on their way are a point, not those of a slideshow of words', () => {
  const missing = (deck: Slide[]) =>
    rate(deck).status.points.filter(({ label }) => label.includes('kein Foto'))
  const full = slide('Eins', { image: '/media/a.png' })
  // Two gaps make one point with a count of 2, not two points.
  expect(missing([full, slide('Zwei'), slide('Drei')])).toMatchObject([{ values: { count: 2 } }])
  expect(missing([full, slide('Zwei')])).toHaveLength(1)
  // No slide has a photo here, which would pass for a slideshow of words if none were pending.
  expect(
    missing([slide('Eins', { imagePending: 'c:0' }), slide('Zwei', { imagePending: 'c:1' })]),
  ).toHaveLength(1)
  expect(missing([slide('Eins'), slide('Zwei')])).toEqual([])
})

test('a video without music is a point without a slide', () => {
  const deck = [slide('Eins')]
  const { status, quality } = rate(deck, { video: true })
  expect(quality.scores.sound.score).toBe(4)
  expect(status.points).toContainEqual(expect.objectContaining({ slideIndex: null, fix: { type: 'video' } }))
  expect(rate(deck).quality.scores.sound.score).toBeNull()
})

test('what the design check found is listed once, though several categories count it', () => {
  // The placeholder is on the cover, so the ratings of hook and readability both have it as a
  // finding. postStatus leaves those out, as they have a rule, and lists the issue itself.
  const { status } = rate([slide('[Hook]'), slide('Zwei'), slide('Drei')])
  expect(status.points.filter(({ rule }) => rule === 'placeholder')).toHaveLength(1)
})

test('two findings of one rule on a slide each name their text', () => {
  const { status } = rate([slide('[Hook]', { body: '[Text]' }), slide('Zwei'), slide('Drei')])
  // Two entries in the set mean that the points of heading and body carry different keys.
  const elements = status.points.flatMap(({ rule, element }) => (rule === 'placeholder' ? element?.key : []))
  expect(new Set(elements).size).toBe(2)
})
