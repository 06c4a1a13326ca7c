import { describe, expect, test } from 'vitest'
import {
  brandContentLanguageSetting,
  contentLanguageFromName,
  contentLanguageInstruction,
  formatContentDate,
  formatContentNumber,
  normalizeContentLanguage,
  resolveContentLanguage,
} from './content-language.ts'
import {
  contentLanguageCheck,
  detectContentLanguage,
  templateLanguage,
  writtenLanguage,
} from './detect-language.ts'

test('only known codes and their listed regional forms are languages', () => {
  const given = ['DE', ' de ', 'pt-BR', 'nn', 'de-AT', 'auto', 7]
  expect(given.map(normalizeContentLanguage)).toEqual(['de', 'de', 'pt', 'no', null, null, null])
})

const choices = [
  { choice: { requested: 'pt-BR', setting: 'fr' }, gives: 'pt' },
  { choice: { requested: 'xx', setting: 'fr' }, gives: 'fr' },
  { choice: { setting: 'auto', uiLocale: 'de' }, gives: 'de' },
  { choice: { setting: 'AUTO', uiLocale: 'fr' }, gives: 'en' },
  { choice: {}, gives: 'en' },
]
for (const { choice, gives } of choices) {
  test(`${JSON.stringify(choice)} is written in ${gives}`, () => {
    expect(resolveContentLanguage(choice)).toBe(gives)
  })
}

const brands = [
  { brand: { contentLanguage: 'xx', language: 'fr' }, uiLocale: 'de', setting: 'auto' },
  { brand: { contentLanguage: '' }, uiLocale: 'de', setting: 'auto' },
  { brand: { language: 'de' }, uiLocale: 'en', setting: 'de' },
  { brand: { language: 'de' }, uiLocale: 'de', setting: 'auto' },
  { brand: undefined, uiLocale: 'de', setting: 'auto' },
]
for (const { brand, uiLocale, setting } of brands) {
  test(`the brand ${JSON.stringify(brand)} is set to ${setting} under ${uiLocale}`, () => {
    expect(brandContentLanguageSetting(brand, uiLocale)).toBe(setting)
  })
}

test('prompts name the language, its locale and its spelling', () => {
  expect(contentLanguageInstruction('nb')).toBe(
    'Write in Norwegian (Bokmål) (no). Every user-visible text field, caption and hashtag must be in Norwegian (Bokmål); keep JSON keys and enum values in English. Write dates and numbers the nb-NO way. Use Bokmål.',
  )
  expect(contentLanguageInstruction('xx')).toContain('Write in English (en).')
})

test('numbers and dates follow the content and not the interface', () => {
  expect(formatContentNumber('1234567.5', 'de')).toBe('1.234.567,5')
  expect(formatContentNumber('viele', 'de')).toBe('')
  expect(formatContentDate('2026-10-05T12:00:00Z', 'de')).toBe('5. Oktober 2026')
  expect(formatContentDate('gestern', 'de')).toBe('')
})

describe('the check of an answer', () => {
  const german = 'Das ist nicht der Weg, wie du und ich Ruhe finden'
  const danish = 'Det er ikke let at finde ro og det er for dig'
  const answers = [
    { text: german, target: 'en', ok: false, detected: 'de' },
    { text: german, target: 'de', ok: true, detected: 'de' },
    { text: danish, target: 'no', ok: true, detected: 'da' },
    { text: 'Das ist nicht gut', target: 'en', ok: true, detected: null },
    { text: 'Only Latin letters here', target: 'ja', ok: false, detected: null },
    { text: '毎日を静かに過ごすための小さな習慣', target: 'ja', ok: true, detected: 'ja' },
    { text: '#das #ist #nicht #der #weg #und #die #eine #ruhe', target: 'en', ok: true, detected: null },
    { text: [german.replace('Weg', '[[#ff0000|Weg]]'), 7], target: 'en', ok: false, detected: 'de' },
  ]
  for (const { text, target, ...result } of answers) {
    test(`${JSON.stringify(text)} for ${target}`, () => {
      expect(contentLanguageCheck(text, target)).toEqual(result)
    })
  }
})

test('a language is only named when the words decide for one', () => {
  expect(detectContentLanguage('Le chat est avec vous et les enfants')).toBe('fr')
  expect(detectContentLanguage('og er ikke med din for som det')).toBeNull()
  expect(detectContentLanguage('6 things I do before I open my inbox')).toBeNull()
  expect(detectContentLanguage('집에서 조용히 쉬는 방법을 알아보세요')).toBe('ko')
})

test('languages are found by their names, also inside a phrase', () => {
  const names = [
    'English',
    'Englisch',
    'Brazilian Portuguese',
    'auf Portugiesisch bitte',
    'portug',
    'eng',
    '',
  ]
  expect(names.map(contentLanguageFromName)).toEqual(['en', 'en', 'pt', 'pt', 'pt', null, null])
})

test('a template speaks the language of most of its slides, else of its caption, else of its texts', () => {
  const slide = (sourceLanguage?: string, visibleText?: string) => ({
    content: { sourceLanguage, visibleText },
  })
  const french = 'Le chat est avec vous et les enfants'
  expect(
    templateLanguage({ slides: [slide('Deutsch'), slide('English'), slide('en')], caption: french }),
  ).toBe('en')
  expect(templateLanguage({ slides: [slide()], caption: french })).toBe('fr')
  expect(templateLanguage({ slides: [slide(undefined, french), null], caption: '#das #ist #nicht' })).toBe(
    'fr',
  )
  expect(templateLanguage()).toBeNull()
})

test.each([
  ['fr', 'Carte de saison, soupe de poisson, filet de rouget, tarte de Céret', 'fr'],
  ['es', 'Tapas de Girona, crema de almendras, arroz de montaña, tortilla de patatas', 'es'],
  ['it', 'La torta di mele, la crema di zucca, la pasta fatta a mano', 'it'],
  ['tr', 'En iyi kahvaltı, en güzel simit, en sıcak çay, en tatlı reçel', 'tr'],
  ['fr', 'Why we close early: this is how it works for your table and for the kitchen', 'en'],
  ['fr', 'Cinco platos para la semana: pide el pan por la mañana, con tu voz y con calma', 'es'],
  ['fr', 'Cinque parole per il mercato: il pane è più economico la mattina, con la tua voce', 'it'],
  ['de', 'Vijf routes voor wie van het bos houdt, met je hond en een lunch', 'nl'],
  ['es', 'Los geht’s: fünf Wege für dich und deinen Hund, und wie du das Wetter liest', 'de'],
  ['tr', 'Ich war da: fünf Wege für dich und deinen Hund, und wie du das Wetter liest', 'de'],
  ['it', 'Pourquoi il faut partir tôt: cinq randonnées pour vous et votre chien, avec une carte', 'fr'],
  ['en', 'Fem ture på to timer, og det er ikke langt for dig og din hund', 'da'],
] as const)('slides asked for in "%s" that say "%s" are in "%s"', (asked, title, written) => {
  expect(writtenLanguage([{ title }], asked)).toBe(written)
  const layers = [{ type: 'text', text: title }]
  expect(writtenLanguage([{ title: '', body: '', layers }], asked)).toBe(written)
})
