import { describe, expect, test } from 'vitest'
import {
  budgetDeckText,
  budgetSlideText,
  countWords,
  faithfulTextBudget,
  shortenToWords,
  textBudgetInstruction,
} from './text-budget.ts'

test('markup, dashes and emoji are no words', () => {
  expect(countWords('5 Fehler – beim [[#e0a94d|Joggen]] 🏃')).toBe(4)
})

describe('shortening keeps', () => {
  const cases: [string, string, number, string, string][] = [
    ['a text that fits, with its colours', ' [[#ff0000|Zwei]] Worte ', 2, 'de', '[[#ff0000|Zwei]] Worte'],
    [
      'whole sentences',
      'Sleep matters. Your body repairs itself at night and more.',
      5,
      'en',
      'Sleep matters.',
    ],
    ['a clause', 'Why your plants droop even though you water them daily', 5, 'en', 'Why your plants droop'],
    [
      'its question mark',
      'Why your plants droop even though you water them daily?',
      5,
      'en',
      'Why your plants droop?',
    ],
    [
      'words, but none that dangles',
      'Eine Routine für mehr Energie am Morgen ohne Kaffee und ohne Stress',
      6,
      'de',
      'Eine Routine für mehr Energie…',
    ],
    ['more than the number of a tip', '1. Leg das Handy in ein anderes Zimmer', 5, 'de', '1. Leg das Handy…'],
    ['a date', 'Am 24. Dezember schließen wir um 14 Uhr', 5, 'de', 'Am 24. Dezember schließen wir…'],
    ['a day', 'Am 1. Advent backen wir. Komm vorbei!', 6, 'de', 'Am 1. Advent backen wir.'],
    ['a name', 'Dr. Meier hilft dir, wenn der Rücken schmerzt', 5, 'de', 'Dr. Meier hilft dir'],
    ['a title', 'Prof. Dr. med. Anna Meier hilft dir heute', 5, 'de', 'Prof. Dr. med. Anna Meier…'],
    ['an example', 'Z. B. Äpfel und Birnen schmecken dir immer', 4, 'de', 'Z. B. Äpfel…'],
    ['a saint', "St. Patrick's Day is No. 1 for every pub", 6, 'en', "St. Patrick's Day is No. 1…"],
    ['a company', 'AT&T, Google & Co. all use it, and so do you', 6, 'en', 'AT&T, Google & Co. all use it'],
    [
      'a short month',
      'We’re closed Dec. 24 and 25, but open on the 27th',
      6,
      'en',
      'We’re closed Dec. 24 and 25',
    ],
    ['rupees', 'The fine is Rs. 5,000 if you file late', 5, 'en', 'The fine is Rs. 5,000…'],
    ['an ounce', 'Mix 8 oz. flour with water. Then let it rest', 7, 'en', 'Mix 8 oz. flour with water.'],
    ['opening hours', 'Mo. bis Fr. 8 Uhr, Sa. und So. ab 9 Uhr', 6, 'de', 'Mo. bis Fr. 8 Uhr'],
    [
      'what ends with a time',
      'Doors open at 6:30. Bring friends and a drink',
      6,
      'en',
      'Doors open at 6:30.',
    ],
    ['what ends with an hour', 'Wir öffnen um 9. Komm vorbei und iss mit', 6, 'de', 'Wir öffnen um 9.'],
    ['what ends in the evening', 'We close at 6 p.m. Come by before that', 6, 'en', 'We close at 6 p.m.'],
    ['what ends with an address', 'Hauptstraße 12. Wir freuen uns sehr auf dich', 5, 'de', 'Hauptstraße 12.'],
    ['what ends with Max', 'Er heißt Max. Wir lieben ihn alle sehr', 5, 'de', 'Er heißt Max.'],
    [
      'one mark at its end',
      'Die Antwort ist 42. Aber wie war die Frage noch einmal?',
      8,
      'de',
      'Die Antwort ist 42.',
    ],
    ['no half parenthesis', 'Drei Dinge (und ein viertes dazu) helfen dir heute sehr', 4, 'de', 'Drei Dinge'],
    ['the first word at least', 'Donaudampfschifffahrt und mehr', 0, 'de', 'Donaudampfschifffahrt…'],
  ]
  for (const [name, text, words, language, expected] of cases) {
    test(name, () => expect(shortenToWords(text, words, { language })).toBe(expected))
  }
})

describe('a slide', () => {
  const words = (count: number) => Array.from({ length: count }, (_, index) => `Wort${index}`).join(' ')

  test('has fewer words in its first title, more where it is the only text', () => {
    const title = words(30)
    const titleWords = (options: object) => countWords(budgetSlideText({ title, body: '' }, options).title)
    expect([titleWords({ hook: true }), titleWords({}), titleWords({ titleOnly: true })]).toEqual([9, 10, 16])
    expect(titleWords({ limits: { titleWords: 4, slideWords: 0 } })).toBe(4)
    expect(titleWords({ base: faithfulTextBudget(20) })).toBe(29)
  })

  test('shares its words between title and body', () => {
    const slide = budgetSlideText({ title: words(8), body: words(20) })
    expect(slide.trimmed).toBe(true)
    expect(countWords(slide.title) + countWords(slide.body)).toBe(16)
  })

  test('shortens the title so that the body can end its sentence', () => {
    const title = 'So schläfst du besser, wenn der Tag lang war'
    const body = 'Leg das Handy eine Stunde vorher weg und lies ein Buch. Danach wird alles leichter.'
    expect(budgetSlideText({ title, body }, { language: 'de' })).toEqual({
      title: 'So schläfst du besser',
      body: 'Leg das Handy eine Stunde vorher weg und lies ein Buch.',
      trimmed: true,
    })
  })

  test('that fits stays the same object in its deck', () => {
    const [short, long] = [
      { title: 'Kurz', body: '' },
      { title: words(12), body: '', image: 'a' },
    ]
    const [first, second, third] = budgetDeckText([short, long, null] as unknown[])
    expect([first, third]).toEqual([expect.toSatisfy((slide) => slide === short), null])
    expect(second).toMatchObject({ title: `${words(10)}…`, image: 'a' })
  })
})

test('a faithful remake may be as long as its original', () => {
  const budgets = [0, 10, 20, 70, 'x'].map((count) => Object.values(faithfulTextBudget(count)))
  expect(budgets).toEqual([
    [16, 9, 10],
    [16, 16, 16],
    [29, 29, 29],
    [90, 90, 90],
    [16, 9, 10],
  ])
})

test('prompts ask for less than is allowed', () => {
  expect(textBudgetInstruction({ titleOnly: true })).toBe(
    'TEXT BUDGET (hard limit, longer text is cut automatically): slide 1 title max 8 words; every other slide one line of max 14 words; body must be an empty string.',
  )
})
