import { expect, test } from 'vitest'
import { catalogs } from './catalog-order.ts'

const rows = catalogs.flatMap((catalog) => Object.entries(catalog))

/** Rows that break a rule, as lines to act on. */
const broken = (breaks: (german: string, english: string) => boolean) =>
  rows.filter(([german, english]) => breaks(german, english)).map((row) => row.join('  →  '))

test('a German text that stands in several catalogs has the same English in all of them', () => {
  const known = new Map<string, string>()
  expect(
    broken((german, english) => {
      const other = known.get(german) ?? english
      known.set(german, english)
      return other !== english
    }),
  ).toEqual([])
})

test('every text has English that keeps its placeholders, its edges and its calm', () => {
  const placeholders = (text: string) => (text.match(/\{\w+\}/g) ?? []).sort().join()
  const edges = (text: string) => [/^\s/.test(text), /\s$/.test(text)].join()
  expect(broken((_, english) => english === '')).toEqual([])
  expect(broken((german, english) => placeholders(german) !== placeholders(english))).toEqual([])
  expect(broken((german, english) => edges(german) !== edges(english))).toEqual([])
  expect(broken((_, english) => /!|\.\.\./.test(english))).toEqual([])
})

test('no German is left in the English', () => {
  const german =
    /[äöüß„]|\b(und|oder|nicht|wird|werden|der|das|deine?|bitte|keine?|wurde|mit|eine[nmr]?|ist|auf|noch|zum|zur|von|bei|aus)\b/i
  const names = /Musterstraße/
  expect(broken((_, english) => german.test(english) && !names.test(english))).toEqual([])
})

// What a German word is called in English, wherever it stands.
const glossary: [german: RegExp, english: RegExp][] = [
  [/Entw[uü]rf/, /draft/i],
  [/\bMarken?\b/, /brand/i],
  [/Kan[aä]l/, /channel/i],
  [/Nische/, /niche/i],
  [/Sammlung/, /collection/i],
  [/Papierkorb/, /trash/i],
  [/Schlüsselbund/, /keychain/i],
  [/Einstellungen/, /settings/i],
  [/\bKI\b/, /\bAI\b/],
  [/Anbieter/, /provider/i],
  [/Automation/, /automation/i],
  [/Postingzeiten|Planzeiten/, /posting times/i],
  [/Nachweis/, /evidence|receipt|proof|credit/i],
  [/Handy/, /phone|mobile/i],
  [/WLAN/, /Wi-Fi/],
  [/Hashtag/, /hashtag/i],
  [/Storyboard/, /storyboard/i],
  [/Sticker/, /sticker/i],
]
for (const [word, rendering] of glossary) {
  test(`${word.source} is called ${rendering.source}`, () => {
    expect(broken((german, english) => word.test(german) && !rendering.test(english))).toEqual([])
  })
}
