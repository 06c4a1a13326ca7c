/*
 * Runs slideshowTips on small decks of plain objects and pins which slide gets which tip. Most
 * checks go through the helper below, which reduces the result to rule names per slide, so an
 * empty string stands for a slide without tips. The others look into the fix of a tip, and the
 * last test applies that fix and lints the repaired slide.
 */
import { describe, expect, test } from 'vitest'
import type { SlideDesign } from '../slide/slide-types.ts'
import { lintSlide } from './design-check.ts'
import { applyLintFix } from './repairs.ts'
import { slideshowTips } from './tips.ts'

const rules = (slides: unknown[], language?: string) =>
  slideshowTips(slides, { language }).map((tips) => tips.map((tip) => tip.rule).join())

test('a long hook gets a tip', () => {
  const title = 'Elf Wörter sind für einen Hook leider immer schon eins zu viel'
  // With two slides the deck is too short for the call to action check, and without designs there
  // is no style to compare, so only the hook rule can answer.
  expect(rules([{ title }, {}])).toEqual(['hook-length', ''])
})

describe('the last slide', () => {
  const deck = (body: string) => [{ title: 'A' }, { title: 'B' }, { title: 'Ende', body }]

  test('should ask for something, in its language', () => {
    expect(rules(deck('Folge mir für mehr'))).toEqual(['', '', ''])
    // The spaces around "Danke" show that the text is trimmed before the sentence goes on a new
    // line.
    const fixes = ['de', 'en'].map((language) => slideshowTips(deck(' Danke '), { language })[2]![0]!.fix)
    expect(fixes).toMatchObject([
      { patch: { text: { body: 'Danke\nSpeicher dir das für später.' } } },
      { patch: { text: { body: 'Danke\nSave this for later.' } } },
    ])
    // Whoever had the assistant translate them goes on in the new language.
    const translated = [
      'What the morning is like',
      'You only need the time and a cup',
      'And that is all of it',
    ]
    // No language is passed, so German is the default, yet the English titles decide. The empty
    // body must not leave a line break before the sentence.
    const [tip] = slideshowTips(translated.map((title) => ({ title, body: '' })))[2]!
    expect(tip?.fix).toMatchObject({ patch: { text: { body: 'Save this for later.' } } })
    // Cutting the first slide leaves two, one below the minimum of three.
    expect(rules(deck('Danke').slice(1))).toEqual(['', ''])
    // Its template may show a heading alone, which has no style for a text below it.
    const ask = 'Save this for later.'
    // 35 times "End " without the last space is 139 characters. With a line break and the 20
    // characters of the sentence it makes 160, too long for a title.
    const heading = 'End '.repeat(35).trim()
    const asked = (title: string) =>
      slideshowTips([{}, {}, { title, design: { bodyVisible: false } }], { language: 'en' })[2]![0]!.fix
    // Only the short title takes the sentence itself. The long and the empty one send it to the
    // body, which then has to be switched on.
    expect(['End', heading, ''].map(asked)).toMatchObject([
      { patch: { text: { title: `End\n${ask}` } } },
      ...Array(2).fill({ patch: { text: { body: ask }, design: { bodyVisible: true } } }),
    ])
    expect(rules(deck('Réservez votre table'), 'fr')).toEqual(['', '', ''])
  })
})

test('a slide that leaves the style of the deck gets a tip, a cover of its own does not', () => {
  const styled = (titleFontStyle?: SlideDesign['titleFontStyle']) => ({
    title: 'Folge mir',
    design: { titleFontStyle },
  })
  // Among the later slides "inter" occurs twice and is the shared style, so only "bold" strays,
  // although "inter" differs from the cover too.
  expect(rules([styled('serif'), styled('inter'), styled('inter'), styled('bold')])).toEqual([
    '',
    '',
    '',
    'style-drift',
  ])
  // A single later slide can't form a shared style, and a missing font style counts as different
  // from "serif".
  expect(rules([styled('serif'), styled()])).toEqual(['', 'style-drift'])
})

test('the style of the first slide comes with its colours', () => {
  const boxed = { titleTextLook: 'tiktok-box', titleColor: '#000000', titleHighlight: 'none' }
  const plain = { titleColor: '#ffffff', titleHighlight: 'dark' }
  const restyled = (first: object, last: object) => {
    // Three equal slides make the last one the only stray, and "Follow me" keeps the call to
    // action tip away, so the first tip is the style tip.
    const slides = [first, first, first, last].map((design) => ({ title: 'Follow me', design }))
    return applyLintFix(slides[3]!, slideshowTips(slides)[3]![0])
  }
  expect(restyled(boxed, plain).design).toMatchObject(boxed)
  expect(lintSlide(restyled(boxed, plain)).filter(({ rule }) => rule === 'contrast')).toEqual([])
  expect(restyled(plain, boxed).design).toMatchObject(plain)
})
