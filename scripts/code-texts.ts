import { createHash, randomUUID } from 'node:crypto'
import { existsSync, mkdirSync, readdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs'
import { type ESTree, parseSync, Visitor } from 'rolldown/utils'
import { SHELL_ENGLISH } from '../desktop/ui-locale.ts'

/** A text as it stands in the code. */
export type CodeText = {
  /** `src/app/App.tsx:12` */
  place: string
  /** The fixed parts: a template has one more than it has gaps. */
  pieces: string[]
  /**
   * What it is handed to, where that says how people see it; `page` is bare text on a page, `label` names a thing,
   * and a `table` is read from there.
   */
  usedBy?: 't' | 'AppError' | 'page' | 'label' | 'table'
}

/** "z. B. 5" has words, too. */
const isWorded = (pieces: string[]) => /\p{L}(?:\p{L}|\. \p{L})/u.test(pieces.join(''))

function piecesOf(node: ESTree.Node | undefined): string[] | undefined {
  if (node?.type === 'Literal' && typeof node.value === 'string') return [node.value]
  if (node?.type === 'TemplateLiteral') return node.quasis.map(({ value }) => value.cooked ?? '')
  return undefined
}

/** All that an expression may come to: both sides of a choice, the other word for a missing one. */
function outcomesOf(node: ESTree.Node | undefined): ESTree.Node[] {
  switch (node?.type) {
    case 'ConditionalExpression':
      return [...outcomesOf(node.consequent), ...outcomesOf(node.alternate)]
    case 'LogicalExpression':
      return [...outcomesOf(node.left), ...outcomesOf(node.right)]
    case 'ParenthesizedExpression':
    case 'TSAsExpression':
    case 'JSXExpressionContainer':
      return outcomesOf(node.expression)
    default:
      return node ? [node] : []
  }
}

const NAMES_A_THING = /^(aria-label|placeholder|alt|title|description|hint|(\w*L|l)abel)$/

/** The texts of a table such as `{ open: 'Offen' }`, however it is wrapped; of pairs, those at one place. */
function textsOfTable(node: ESTree.Node | null | undefined, place?: number): ESTree.Node[] {
  switch (node?.type) {
    case 'TSAsExpression':
    case 'TSSatisfiesExpression':
      return textsOfTable(node.expression, place)
    case 'CallExpression':
      return node.arguments.flatMap((argument) => textsOfTable(argument, place))
    case 'ObjectExpression':
      return place === undefined
        ? node.properties.flatMap((property) => ('value' in property ? outcomesOf(property.value) : []))
        : []
    case 'ArrayExpression':
      return node.elements.flatMap((row) => {
        if (place === undefined) return row ? outcomesOf(row) : []
        return row?.type === 'ArrayExpression' ? outcomesOf(row.elements[place] ?? undefined) : []
      })
    default:
      return []
  }
}

/** Names of tables that are read where a text is shown: `t(LABELS[state])`. */
function shownTables(code: string): string[] {
  return [...code.matchAll(/\bt\(\s*(\w+)(?:\[|\.\w+[,)])/g)].map(([, name]) => name!)
}

/** Tells the line of a place in the code, counting on from the last one asked for: most are just below it. */
function linesOf(code: string): (place: number) => number {
  let line = 1
  let begin = 0
  return (place) => {
    if (place < begin) [line, begin] = [1, 0]
    for (let end = code.indexOf('\n', begin); end >= 0 && end < place; end = code.indexOf('\n', begin)) {
      line++
      begin = end + 1
    }
    return line
  }
}

function textsOfFile(file: string, code: string, shownElsewhere: ReadonlySet<string>): CodeText[] {
  const shownHere = new Set(shownTables(code))
  const tables = new Map<string, ESTree.Node | null>()
  const found = new Map<number, CodeText>()
  const bilingual: ESTree.ObjectExpression[] = []
  const lineOf = linesOf(code)
  const add = (node: ESTree.Node | undefined, usedBy?: CodeText['usedBy']) => {
    const pieces = node?.type === 'JSXText' ? [node.value.trim()] : piecesOf(node)
    if (!node || !pieces || !isWorded(pieces) || found.has(node.start)) return
    found.set(node.start, {
      place: `${file}:${lineOf(node.start)}`,
      pieces,
      usedBy,
    })
  }
  const addAll = (node: ESTree.Node | undefined, usedBy: CodeText['usedBy']) => {
    for (const outcome of outcomesOf(node)) add(outcome, usedBy)
  }
  // Calls are met before the texts inside them.
  new Visitor({
    VariableDeclarator({ id, init }) {
      if (id.type !== 'Identifier') return
      tables.set(id.name, init)
      const isShown =
        shownHere.has(id.name) ||
        (shownElsewhere.has(id.name) && new RegExp(`^export const ${id.name}\\b`, 'm').test(code))
      if (isShown) for (const text of textsOfTable(init)) add(text, 'table')
    },
    CallExpression({ callee, arguments: [text] }) {
      // Pairs such as `[['open', 'Offen']].map(([state, label]) => t(label))`.
      if (callee.type === 'MemberExpression' && text?.type === 'ArrowFunctionExpression') {
        const { object } = callee
        const rows = object.type === 'Identifier' ? tables.get(object.name) : object
        const [row] = text.params
        const names = row?.type === 'ArrayPattern' ? row.elements : []
        const body = code.slice(text.body.start, text.body.end)
        names.forEach((name, place) => {
          if (name?.type !== 'Identifier' || !new RegExp(`\\bt\\(${name.name}\\b`).test(body)) return
          for (const shown of textsOfTable(rows, place)) add(shown, 'table')
        })
      }
      if (callee.type === 'Identifier' && callee.name === 't') addAll(text, 't')
    },
    NewExpression({ callee, arguments: [text] }) {
      if (callee.type === 'Identifier' && callee.name === 'AppError') add(text, 'AppError')
    },
    ObjectExpression(node) {
      const keys = node.properties.map(
        (property) => 'key' in property && 'name' in property.key && property.key.name,
      )
      if (keys.includes('de') && keys.length > 1) bilingual.push(node)
    },
    JSXText: (node) => add(node, 'page'),
    JSXAttribute({ name, value }) {
      if (value && NAMES_A_THING.test(String(name.name))) addAll(value, 'label')
    },
    Property({ key, value }) {
      if ('name' in key && NAMES_A_THING.test(String(key.name))) addAll(value, 'label')
    },
    Literal: (node) => add(node),
    TemplateLiteral: (node) => add(node),
  }).visit(parseSync(file, code, { astType: 'js' }).program)
  // German that stands beside other languages needs nothing from the catalogs.
  return [...found]
    .filter(([start]) => !bilingual.some((node) => node.start < start && start < node.end))
    .map(([, text]) => text)
}

/** The desktop program translates its own texts, so they need nothing from the catalogs. */
function isShellText({ place, pieces }: CodeText): boolean {
  return place.startsWith('desktop/') && Object.hasOwn(SHELL_ENGLISH, pieces.join('…'))
}

/** Reads the same code once: two builds and two tests of a run ask for its texts, which takes seconds. */
function readOnce(root: string, name: string, code: readonly string[], read: () => CodeText[]): CodeText[] {
  const hash = createHash('sha256').update(readFileSync(import.meta.filename))
  for (const part of [JSON.stringify(SHELL_ENGLISH), ...code]) hash.update(`${part.length}:${part}`)
  const key = hash.digest('hex')
  const folder = `${root}node_modules/.cache/radarez`
  const file = `${folder}/texts-${name}.json`
  const known = existsSync(file) && JSON.parse(readFileSync(file, 'utf8'))
  if (known && known.key === key) return known.texts
  const texts = read()
  mkdirSync(folder, { recursive: true })
  // Another one may read it meanwhile.
  const pending = `${file}.${randomUUID()}`
  writeFileSync(pending, JSON.stringify({ key, texts }))
  renameSync(pending, file)
  return texts
}

/** Every text in the code of the product and in the data that ships with it, tests and catalogs aside. */
export function readCodeTexts(
  root: string,
  folders = ['src', 'server', 'desktop', 'extension', 'resources', 'public'],
): CodeText[] {
  const files = folders
    .filter((folder) => existsSync(root + folder))
    .flatMap((folder) =>
      readdirSync(root + folder, { recursive: true, encoding: 'utf8' }).map((path) => `${folder}/${path}`),
    )
    .filter((file) => /\.(tsx?|json)$/.test(file) && !/\.test\.tsx?$|^src\/locales\/|node_modules/.test(file))
    .map((file) => ({ file, code: readFileSync(root + file, 'utf8') }))
  const everything = files.flatMap(({ file, code }) => [file, code])
  return readOnce(root, folders.join('-'), everything, () => {
    const shown = new Set(files.flatMap(({ code }) => shownTables(code)))
    return files.flatMap(({ file, code }) => {
      if (!file.endsWith('.json')) {
        return textsOfFile(file, code, shown).filter((text) => !isShellText(text))
      }
      const strings = code.match(/"(?:[^"\\]|\\.)*"/g) ?? []
      return strings.map((text) => ({ place: file, pieces: [JSON.parse(text)] }))
    })
  })
}
