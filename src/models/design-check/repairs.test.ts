import { expect, test } from 'vitest'
import {
  applyLintFix,
  BASE_LIMITS,
  grownFrame,
  LAYER_LIMITS,
  type LintFix,
  splitBodyInTwo,
} from './repairs.ts'

test('a fix changes what it names and nothing else', () => {
  const slide = { title: 'A', body: 'B', design: { overlay: 'none' }, layers: [{ id: 'a' }, { id: 'b' }] }
  const text = { title: 7, body: 'C' } as unknown as { body: string }
  const patch = { text, design: { titleColor: null }, layer: { id: 'b', changes: { size: 28 } } }
  expect(applyLintFix(slide, { fix: { label: '', patch } })).toEqual({
    title: 'A',
    body: 'C',
    design: { overlay: 'none', titleColor: null },
    layers: [{ id: 'a' }, { id: 'b', size: 28 }],
  })
  const select: LintFix = { label: '', select: 'title' }
  expect(applyLintFix(slide, { fix: select })).toBe(slide)
})

const growths = [
  {
    name: 'downwards',
    box: { x: 0.08, y: 0.1, width: 0.84, height: 0.2 },
    limits: BASE_LIMITS.title,
    gives: [0.08, 0.1, 0.89, 0.29],
  },
  {
    name: 'upwards',
    box: { x: 0.08, y: 0.8, width: 0.84, height: 0.15 },
    limits: BASE_LIMITS.body,
    gives: [0.08, 0.72, 0.89, 0.23],
  },
  {
    name: 'to the right',
    box: { x: 0.1, y: 0.5, width: 0.5, height: 0.1 },
    limits: LAYER_LIMITS,
    gives: [0.1, 0.5, 0.9, 0.18],
  },
  {
    name: 'not at all',
    box: { x: 0.08, y: 0.3, width: 0.89, height: 0.58 },
    limits: BASE_LIMITS.title,
    gives: null,
  },
]
for (const { name, box, limits, gives } of growths) {
  test(`a frame grows ${name}`, () => {
    const grown = grownFrame(box, limits)
    expect(grown && Object.values(grown)).toEqual(gives?.map((value) => expect.closeTo(value)) ?? null)
  })
}

const splits: [string, [string, string] | null][] = [
  ['Eins. Zwei.  Drei.', ['Eins. Zwei.', 'Drei.']],
  ['Nur ein Satz', null],
  ['Mehl wiegen.\nKneten.\nFalten.\nBacken.', ['Mehl wiegen.\nKneten.', 'Falten.\nBacken.']],
  ['1. Wiegen\n2. Kneten\n3. Falten\n4. Backen', ['1. Wiegen\n2. Kneten', '3. Falten\n4. Backen']],
  ['Mango 2.50 €. On shop.example. Today.', ['Mango 2.50 €. On shop.example.', 'Today.']],
  ['Mango 2.50 €\nLemon 2.00 €', null],
  ['1. Wiegen und kneten', null],
  ['Wir öffnen am 24. Dezember wieder für euch', null],
  ['Lass den Tee max. 5 Minuten ziehen', null],
  ['Eins. [[#ff0000|Zwei. Drei]] und vier.', ['Eins. [[#ff0000|Zwei. ]]', '[[#ff0000|Drei]] und vier.']],
  [
    'Der Kurs mit Dr. Meier dauert ca. 60 Minuten. Iss vorher z. B. Obst.',
    ['Der Kurs mit Dr. Meier dauert ca. 60 Minuten.', 'Iss vorher z. B. Obst.'],
  ],
  ['Am 3. und 4. Mai ist zu. Komm am 5. Mai.', ['Am 3. und 4. Mai ist zu.', 'Komm am 5. Mai.']],
  ['Zum 10. Jubiläum ist Mo.–Fr. auf. Komm!', ['Zum 10. Jubiläum ist Mo.–Fr. auf.', 'Komm!']],
  ['Wir sagen: »Das geht.« Und (meist) geht es.', ['Wir sagen: »Das geht.«', 'Und (meist) geht es.']],
  ['Ja. Ja. [[#ff0000|Ja.]] Nein.', ['Ja. Ja.', '[[#ff0000|Ja.]] Nein.']],
]
for (const [body, parts] of splits) {
  test(`"${body}" becomes ${JSON.stringify(parts)}`, () => expect(splitBodyInTwo(body)).toEqual(parts))
}
