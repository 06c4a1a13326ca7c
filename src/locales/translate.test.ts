import { afterEach, describe, expect, test } from 'vitest'
import { ENGLISH_CATALOG } from './catalog-order.ts'
import { packEnglish } from './english-pack.ts'
import './english-texts.ts'
import { getFormattingLocale, learnEnglish, setCurrentLocale, t, translate } from './translate.ts'

describe('translate', () => {
  test('gives English for "en" and the German text for everything else', () => {
    expect(translate('en', 'Vorlagen')).toBe('Templates')
    expect(translate('de', 'Vorlagen')).toBe('Vorlagen')
    expect(translate('fr', 'Vorlagen')).toBe('Vorlagen')
    expect(translate('en', 'Kein Text aus dem Katalog')).toBe('Kein Text aus dem Katalog')
    expect(translate('en', 'constructor')).toBe('constructor')
  })

  const counted: [string, string, Record<string, string | number>, string][] = [
    ['en', '{count} Slides', { count: 1 }, '1 slide'],
    ['de', '{count} Slides', { count: '1' }, '1 Slide'],
    ['en', '{count} Slides', { count: 3 }, '3 slides'],
    ['en', '{n} Themen offen', { count: 0, n: 1 }, '1 topics left'],
    ['en', '{count} Slides · {date}', { count: 1, date: '14 May' }, '1 slide · 14 May'],
  ]
  for (const [locale, german, values, expected] of counted) {
    test(`${locale}: ${german} with ${JSON.stringify(values)} says "${expected}"`, () => {
      expect(translate(locale, german, values)).toBe(expected)
    })
  }

  test('inserts values as they are, dollar signs included', () => {
    expect(translate('de', 'Entwurf {title} von {name}', { title: "$& $' {name}", name: 'Ada' })).toBe(
      "Entwurf $& $' Ada von Ada",
    )
  })
})

describe('messages whose values are filled in already', () => {
  const bench = {
    'Prüfstand sagt: {v0}': 'Test bench says: {v0}',
    'Prüfstand sagt: {v0} ist zu groß (max. {v1} MB).':
      '{v0} is too large (max. {v1} MB), says the test bench.',
    '{v0} sagt: {v1} ist zu groß (max. {v2} MB), leider Gottes.': 'wrong: begins with a gap',
    '{v0}{v1} Prüfstände gezählt': 'Counted [{v0}][{v1}] test benches',
    'Prüfstand {v0} und noch einmal {v0}': 'Test bench {v0}, again {v0}',
    'Der Prüfstand schläft.': 'The test bench is asleep.',
    'Der-Prüfstand-schläft': 'never',
  }
  learnEnglish(packEnglish(bench))
  const messages = {
    'Prüfstand sagt: Bild ist zu groß (max. 8 MB).': 'Bild is too large (max. 8 MB), says the test bench.',
    'Prüfstand sagt: Bild ist zu groß (max. 8 MB), leider Gottes.':
      'Test bench says: Bild ist zu groß (max. 8 MB), leider Gottes.',
    'Prüfstand sagt: Der Prüfstand schläft.': 'Test bench says: The test bench is asleep.',
    'Prüfstand sagt: Prüfstand sagt: Der Prüfstand schläft.':
      'Test bench says: Test bench says: The test bench is asleep.',
    'Prüfstand sagt: Der-Prüfstand-schläft': 'Test bench says: Der-Prüfstand-schläft',
    'Prüfstand sagt: zwei\nZeilen': 'Test bench says: zwei\nZeilen',
    '12 Prüfstände gezählt': 'Counted [][12] test benches',
    'Prüfstand A und noch einmal B': 'Test bench A, again A',
    'Kein Prüfstand sagt: nichts': 'Kein Prüfstand sagt: nichts',
    '5 Slides': '5 Slides',
  }
  for (const [german, english] of Object.entries(messages)) {
    test(JSON.stringify(german), () => expect(translate('en', german)).toBe(english))
  }
})

test('packing loses no row of the catalogs', () => {
  const lost = Object.entries(ENGLISH_CATALOG).filter(
    ([german, english]) => translate('en', german) !== english,
  )
  expect(lost).toEqual([])
})

describe('the current language', () => {
  afterEach(() => setCurrentLocale('en'))

  test('decides what t says and how dates and numbers look', () => {
    setCurrentLocale('de')
    expect([t('Vorlagen'), getFormattingLocale()]).toEqual(['Vorlagen', 'de-DE'])
    setCurrentLocale('fr')
    expect([t('Vorlagen'), getFormattingLocale()]).toEqual(['Templates', 'en-US'])
  })
})
