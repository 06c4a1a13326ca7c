import { readdirSync, readFileSync } from 'node:fs'
import { fileURLToPath } from 'node:url'
import { type ESTree, parseSync, Visitor } from 'rolldown/utils'
import { expect, test } from 'vitest'
import { ENGLISH_CATALOG } from './catalog-order.ts'
import './english-texts.ts'
import { translate } from './translate.ts'

// Files and folders whose German nobody is shown as an interface text: word lists, samples, labels of platforms.
const notShown = [
  'src/app/dev/',
  'src/models/language/content-language.ts',
  'src/models/navigation/start-intent.ts',
  'src/models/slide/text-budget.ts',
  'src/models/starter/starter-formats.ts',
  'src/models/workspace/workspaces.ts',
  'desktop/contract/contract.ts',
]

const german =
  /[äöüßÄÖÜ„]|\b(und|oder|nicht|wird|werden|wurde|der|das|dein|deine|bitte|kein|keine|mit|eine|einen|ist|auf|noch|zum|zur|bei|aus)\b/i
const root = fileURLToPath(new URL('../..', import.meta.url))
const knownTexts = Object.keys(ENGLISH_CATALOG).join('\n')

/** Whether the text, with something in its gaps, reaches people in English. */
const isKnown = (pieces: string[]) => {
  const text = pieces.join('a.b')
  return Object.hasOwn(ENGLISH_CATALOG, text) || translate('en', text) !== text
}

/** Texts are also built from parts; every part must then stand in a known text. */
const isPartOfKnown = (pieces: string[]) =>
  pieces.every((piece) => knownTexts.includes(piece.replaceAll('\n', ' ').trim()))

function piecesOf(node: ESTree.Node | undefined): string[] | undefined {
  if (node?.type === 'Literal' && typeof node.value === 'string') return [node.value]
  if (node?.type === 'TemplateLiteral') return node.quasis.map(({ value }) => value.cooked ?? '')
  return undefined
}

function unknownTexts(file: string): string[] {
  const code = readFileSync(root + file, 'utf8')
  const found = new Map<number, string>()
  const check = (node: ESTree.Node | undefined, known: (pieces: string[]) => boolean, always = false) => {
    const pieces = piecesOf(node)
    if (!node || !pieces || !/\p{L}{2}/u.test(pieces.join(''))) return
    if (!always && !german.test(pieces.join(' '))) return
    if (known(pieces)) return
    found.set(node.start, `${file}:${code.slice(0, node.start).split('\n').length}  ${pieces.join('{…}')}`)
  }
  const checkAny = (node: ESTree.Node) => check(node, (pieces) => isKnown(pieces) || isPartOfKnown(pieces))
  new Visitor({
    CallExpression({ callee, arguments: [text] }) {
      if (callee.type === 'Identifier' && callee.name === 't') check(text, isKnown, true)
    },
    NewExpression({ callee, arguments: [text] }) {
      if (callee.type === 'Identifier' && callee.name === 'AppError') check(text, isKnown)
    },
    JSXText(node) {
      if (german.test(node.value)) found.set(node.start, `${file}  not passed to t(): ${node.value.trim()}`)
    },
    Literal: checkAny,
    TemplateLiteral: checkAny,
  }).visit(parseSync(file, code).program)
  return [...found.values()]
}

test('every German text in the code has English (else add a row to a catalog in src/locales)', () => {
  const files = ['src', 'server', 'desktop', 'extension'].flatMap((folder) =>
    readdirSync(root + folder, { recursive: true, encoding: 'utf8' }).map((path) => `${folder}/${path}`),
  )
  const code = files.filter(
    (file) =>
      /\.tsx?$/.test(file) &&
      !/\.test\.tsx?$|^src\/locales\/|node_modules/.test(file) &&
      !notShown.some((path) => file.startsWith(path)),
  )
  expect(code.flatMap(unknownTexts)).toEqual([])
})
