import { existsSync, readdirSync, readFileSync } from 'node:fs'
import { type ESTree, parseSync, Visitor } from 'rolldown/utils'
import { SHELL_ENGLISH } from '../desktop/ui-locale.ts'

/** A text as it stands in the code. */
export type CodeText = {
  /** `src/app/App.tsx:12` */
  place: string
  /** The fixed parts: a template has one more than it has gaps. */
  pieces: string[]
  /** What it is handed to, where that says how people see it; `page` is bare text on a page, `label` names a thing. */
  usedBy?: 't' | 'AppError' | 'page' | 'label'
}

/** "z. B. 5" has words, too. */
const isWorded = (pieces: string[]) => /\p{L}(?:\p{L}|\. \p{L})/u.test(pieces.join(''))

function piecesOf(node: ESTree.Node | undefined): string[] | undefined {
  if (node?.type === 'Literal' && typeof node.value === 'string') return [node.value]
  if (node?.type === 'TemplateLiteral') return node.quasis.map(({ value }) => value.cooked ?? '')
  return undefined
}

const NAMES_A_THING = /^(aria-label|placeholder|alt|title|description|hint|(\w*L|l)abel)$/

function textsOfFile(file: string, code: string): CodeText[] {
  const found = new Map<number, CodeText>()
  const bilingual: ESTree.ObjectExpression[] = []
  const add = (node: ESTree.Node | undefined, usedBy?: CodeText['usedBy']) => {
    const pieces = node?.type === 'JSXText' ? [node.value.trim()] : piecesOf(node)
    if (!node || !pieces || !isWorded(pieces) || found.has(node.start)) return
    found.set(node.start, {
      place: `${file}:${code.slice(0, node.start).split('\n').length}`,
      pieces,
      usedBy,
    })
  }
  // Calls are met before the texts inside them.
  new Visitor({
    CallExpression({ callee, arguments: [text] }) {
      if (callee.type === 'Identifier' && callee.name === 't') add(text, 't')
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
      if (value && NAMES_A_THING.test(String(name.name))) add(value, 'label')
    },
    Property({ key, value }) {
      if ('name' in key && NAMES_A_THING.test(String(key.name))) add(value, 'label')
    },
    Literal: (node) => add(node),
    TemplateLiteral: (node) => add(node),
  }).visit(parseSync(file, code).program)
  // German that stands beside other languages needs nothing from the catalogs.
  return [...found]
    .filter(([start]) => !bilingual.some((node) => node.start < start && start < node.end))
    .map(([, text]) => text)
}

/** The desktop program translates its own texts, so they need nothing from the catalogs. */
function isShellText({ place, pieces }: CodeText): boolean {
  return place.startsWith('desktop/') && Object.hasOwn(SHELL_ENGLISH, pieces.join('…'))
}

/** Every text in the code of the product and in the data that ships with it, tests and catalogs aside. */
export function readCodeTexts(
  root: string,
  folders = ['src', 'server', 'desktop', 'extension', 'resources', 'public'],
): CodeText[] {
  const present = folders.filter((folder) => existsSync(root + folder))
  return present.flatMap((folder) => {
    const files = readdirSync(root + folder, { recursive: true, encoding: 'utf8' }).map(
      (path) => `${folder}/${path}`,
    )
    return files.flatMap((file) => {
      if (/\.test\.tsx?$|^src\/locales\/|node_modules/.test(file)) return []
      if (/\.tsx?$/.test(file)) {
        return textsOfFile(file, readFileSync(root + file, 'utf8')).filter((text) => !isShellText(text))
      }
      if (!file.endsWith('.json')) return []
      const strings = readFileSync(root + file, 'utf8').match(/"(?:[^"\\]|\\.)*"/g) ?? []
      return strings.map((text) => ({ place: file, pieces: [JSON.parse(text)] }))
    })
  })
}
