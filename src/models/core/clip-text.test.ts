import { expect, test } from 'vitest'
import { clipAtSentence } from './clip-at-sentence.ts'
import { clipText } from './clip-text.ts'
import { firstSentence } from './sentence-ends.ts'

const family = '👩‍👩‍👧'

const cases = [
  { text: 'kurz', limit: 4, gives: 'kurz' },
  { text: 'zu lang', limit: 4, gives: 'zu l' },
  { text: 'abc😀', limit: 4, gives: 'abc' },
  { text: `ab${family}`, limit: 6, gives: 'ab' },
  { text: `ab${family}c`, limit: 2 + family.length, gives: `ab${family}` },
  { text: family, limit: 3, gives: '' },
]
for (const { text, limit, gives } of cases) {
  test(`"${text}" cut to ${limit} gives "${gives}"`, () => expect(clipText(text, limit)).toBe(gives))
}

test('a text is named by its whole sentences, or by words', () => {
  const named = (text: string) => clipAtSentence(text, 30)
  expect(named('Wir backen heute Brot. Und morgen gibt es Kuchen')).toBe('Wir backen heute Brot.')
  expect(named('Wir schließen am 24. Dezember um zwei')).toBe('Wir schließen am 24. Dezember…')
  expect(firstSentence('Zahnarzt Dr. Klein in Köln. Auch samstags.')).toBe('Zahnarzt Dr. Klein in Köln.')
})

test.each([
  'Wir zahlen gem. § 35a Abs. 3 EStG weniger.',
  'Das kostet 89 € zzgl. MwSt. und Anfahrt.',
  'Geöffnet ist tägl. 7–18 Uhr, Sa. nur vorm. bis zwölf.',
  'Fa. Klein und Hr. Groß bauen um.',
  'This café is a hidden gem.',
  'Monday: Abs.',
])('"%s" is one sentence', (sentence) => {
  expect(firstSentence(`${sentence} Legs follow.`)).toBe(sentence)
})
