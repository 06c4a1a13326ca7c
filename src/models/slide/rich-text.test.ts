import { describe, expect, test } from 'vitest'
import {
  carryColors,
  deleteRange,
  insertText,
  markupFromModel,
  modelFromMarkup,
  type RichText,
  rangeColor,
  replaceRange,
  setRangeColor,
  sliceModel,
  spanSwatches,
} from './rich-text.ts'

const RED = '#ff0000'
const BLUE = '#0000ff'
const red = (words: string) => `[[${RED}|${words}]]`
const blue = (words: string) => `[[${BLUE}|${words}]]`

const edits: [string, string, (model: RichText) => RichText, string][] = [
  [
    'typing behind a coloured word goes on in its colour',
    `${red('rot')} x`,
    (m) => insertText(m, 3, 'e'),
    `${red('rote')} x`,
  ],
  ['typing in front of it does not', `ein ${red('rot')}`, (m) => insertText(m, 4, 'x'), `ein x${red('rot')}`],
  ['typing at the very start takes the first colour', red('rot'), (m) => insertText(m, 0, 'x'), red('xrot')],
  [
    'uncoloured text splits a word',
    red('rot'),
    (m) => insertText(m, 1, 'X', null),
    `${red('r')}X${red('ot')}`,
  ],
  [
    'new text takes the colour it replaces',
    `${red('rot')} und`,
    (m) => replaceRange(m, 1, 6, 'abc'),
    `${red('rabc')}d`,
  ],
  [
    'text never grows over its limit',
    '0123456789',
    (m) => replaceRange(m, 2, 4, 'abcdef', { maxLength: 10 }),
    '01ab456789',
  ],
  [
    'pasted words keep exactly their colours',
    red('rot'),
    (m) => replaceRange(m, 1, 1, '', { insertModel: modelFromMarkup(`a${blue('b')}`) }),
    `${red('r')}a${blue('b')}${red('ot')}`,
  ],
  [
    'words of one colour join when the gap is deleted',
    `${red('a')} ${red('b')}`,
    (m) => deleteRange(m, 2, 1),
    red('ab'),
  ],
  ['a deleted word takes its colour along', `a${red('b')}c`, (m) => deleteRange(m, 1, 2), 'ac'],
  ['a part loses its colour', red('abc'), (m) => setRangeColor(m, 1, 2), `${red('a')}b${red('c')}`],
  [
    'a part takes another colour',
    red('abc'),
    (m) => setRangeColor(m, 1, 9, '#0000FF'),
    `${red('a')}${blue('bc')}`,
  ],
  ['a slice keeps the colours inside it', `ab${red('cdef')}g`, (m) => sliceModel(m, 1, 4), `b${red('cd')}`],
]
for (const [name, markup, edit, expected] of edits) {
  test(name, () => expect(markupFromModel(edit(modelFromMarkup(markup)))).toBe(expected))
}

test('an edit without effect gives back the same model', () => {
  const model = modelFromMarkup(red('rot'))
  expect([deleteRange(model, 2, 2), insertText(model, 1, ''), setRangeColor(model, 3, 3, BLUE)]).toEqual(
    Array(3).fill(expect.toSatisfy((result) => result === model)),
  )
})

describe('the colour of a selection', () => {
  const cases: [string, number, number, string | null][] = [
    [`${red('a')} ${red('b')}`, 0, 3, RED],
    [`${red('a')} b`, 0, 3, 'mixed'],
    [`a   ${red('b')}`, 1, 3, null],
    [red('ab'), 2, 2, RED],
  ]
  for (const [markup, start, end, color] of cases) {
    test(`${markup} from ${start} to ${end} is ${color}`, () => {
      expect(rangeColor(modelFromMarkup(markup), start, end)).toBe(color)
    })
  }
})

test('a rewritten text keeps the colours of phrases that survive', () => {
  const before = `${red('jetzt')} oder ${blue('nie')} und ${red('Nie')}`
  expect(carryColors(before, 'nie, jetzt, nie wieder')).toBe(`nie, ${red('jetzt')}, ${blue('nie')} wieder`)
  expect(carryColors('ohne', 'neu [[')).toBe('neu [[')
})

test('swatches start with the brand and hold no colour twice', () => {
  const swatches = spanSwatches({ brand: ['#FF3B30', 'red', '#94e0ed'], text: '#ffffff' })
  expect(swatches).toEqual([
    '#ff3b30',
    '#94e0ed',
    '#ffffff',
    '#111111',
    '#ffcc00',
    '#34c759',
    '#0a84ff',
    '#af52de',
  ])
})
