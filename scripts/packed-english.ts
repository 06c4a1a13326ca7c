import type { Plugin } from 'vite'
import { type CodeText, readCodeTexts } from './code-texts.ts'
import { importsOf, root, START, withTheirImports } from './import-graph.ts'

type Rows = Readonly<Record<string, string>>
type Catalogs = typeof import('../src/locales/catalog-order.ts')
type Packing = typeof import('../src/locales/english-pack.ts')

const shortestPart = 8

/** Leaves out the rows that nobody can see, because nothing in the code says their German. */
export function rowsInUse(catalog: Rows, codeTexts: readonly CodeText[]): Record<string, string> {
  const pieces = new Set(codeTexts.flatMap((text) => text.pieces))
  const templateParts = codeTexts
    .filter((text) => text.pieces.length > 1)
    .flatMap((text) => text.pieces.filter((piece) => piece.length >= shortestPart))
  // Texts are also put together: from a sentence and its neighbour, or around a name.
  const isPutTogether = (german: string) => {
    for (let length = shortestPart; length < german.length; length++) {
      if (pieces.has(german.slice(0, length)) || pieces.has(german.slice(-length))) return true
    }
    return templateParts.some((part) => german.includes(part))
  }
  const isInUse = (german: string) =>
    pieces.has(german) ||
    german.split(/\{\w+\}/).every((piece) => pieces.has(piece) || !/\p{L}/u.test(piece)) ||
    isPutTogether(german)
  return Object.fromEntries(Object.entries(catalog).filter(([german]) => isInUse(german)))
}

/** Divides the English texts by the code that says their German. */
export function divideEnglish(catalog: Rows, codeTexts: readonly CodeText[]) {
  const rowsOf = (isFrom: (file: string) => boolean) =>
    rowsInUse(
      catalog,
      codeTexts.filter(({ place }) => isFrom(root + place.replace(/:\d+$/, ''))),
    )
  const startFiles = withTheirImports(START)
  const start = rowsOf((file) => startFiles.has(file))
  const added = (rows: Rows): Rows =>
    Object.fromEntries(Object.entries(rows).filter(([german]) => !Object.hasOwn(start, german)))
  const parts = new Map<string, Rows>()
  return {
    start,
    /** What a file that loads later adds to that, with all that loads together with it. */
    of(file: string): Rows {
      const files = withTheirImports([file])
      const rows = parts.get(file) ?? added(rowsOf((other) => files.has(other)))
      parts.set(file, rows)
      return rows
    },
    /** What reaches the interface as data: from the service, the shell and the files beside them. */
    ofData: (): Rows =>
      added(rowsOf((file) => !file.startsWith(`${root}src/`) || file.startsWith(`${root}src/models/`))),
  }
}

type Divided = ReturnType<typeof divideEnglish>

const PART = 'english-of:'

/** The texts that stand in a module of this name, if it is one for texts. */
function rowsOfModule(id: string): ((english: Divided) => Rows) | undefined {
  if (id === `${root}src/locales/english-texts.ts`) return ({ start }) => start
  if (id === `${root}src/locales/english-of-data.ts`) return ({ ofData }) => ofData()
  if (id.startsWith(PART)) return ({ of }) => of(id.slice(PART.length))
  return undefined
}

/**
 * Packs the English texts while building: those of the frame and the start page in one file, those of
 * whatever loads later beside it. Which text belongs where follows from the code alone.
 */
export function packedEnglish(): Plugin {
  let english: Promise<Divided> | undefined
  const divided = () => {
    english ??= import(`${root}src/locales/catalog-order.ts`).then(({ ENGLISH_CATALOG }: Catalogs) =>
      divideEnglish(ENGLISH_CATALOG, readCodeTexts(root)),
    )
    return english
  }
  return {
    name: 'packed-english',
    apply: 'build',
    enforce: 'pre',
    buildStart() {
      english = undefined
    },
    async transform(code, file) {
      if (!file.startsWith(`${root}src/`) || file.startsWith(`${root}src/clients/load-english`)) return
      if (!/\bimport\(/.test(code)) return
      let changed = code
      const parts: string[] = []
      for (const { file: later, start, end } of importsOf(file).later.toReversed()) {
        if (Object.keys((await divided()).of(later)).length === 0) continue
        const name = `english${parts.length}`
        parts.push(`const ${name} = () => import(${JSON.stringify(PART + later)})`)
        changed = `${changed.slice(0, start)}withEnglish(${name}, ${changed.slice(start, end)})${changed.slice(end)}`
      }
      if (parts.length === 0) return
      return [`import { withEnglish } from '${root}src/clients/load-english.ts'`, ...parts, changed].join(
        '\n',
      )
    },
    resolveId: (id) => (id.startsWith(PART) ? id : undefined),
    async load(id) {
      const rowsOf = rowsOfModule(id)
      if (!rowsOf) return
      const { packEnglish }: Packing = await import(`${root}src/locales/english-pack.ts`)
      const pack = packEnglish(rowsOf(await divided()))
      return `import { learnEnglish } from '${root}src/locales/translate.ts'
learnEnglish(${JSON.stringify(pack)})`
    },
  }
}
