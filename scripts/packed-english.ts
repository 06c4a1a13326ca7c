import type { Plugin } from 'vite'
import { type CodeText, readCodeTexts } from './code-texts.ts'
import { importsOf, root, START, withTheirImports } from './import-graph.ts'

type Rows = Readonly<Record<string, string>>
type Catalogs = typeof import('../src/locales/catalog-order.ts')
type Packing = typeof import('../src/locales/english-pack.ts')

const shortestPart = 8

type PartsOf = (german: string) => readonly string[]

/** Finds the beginnings and ends of a text that the code says somewhere, and looks for them once. */
function findParts(codeTexts: readonly CodeText[]): PartsOf {
  const pieces = new Set(codeTexts.flatMap((text) => text.pieces))
  const found = new Map<string, string[]>()
  return (german) => {
    const before = found.get(german)
    if (before) return before
    const parts: string[] = []
    for (let length = shortestPart; length < german.length; length++) {
      parts.push(...[german.slice(0, length), german.slice(-length)].filter((part) => pieces.has(part)))
    }
    found.set(german, parts)
    return parts
  }
}

/** Tells whether people can see a row: something in this code says its German. */
function usageBy(codeTexts: readonly CodeText[], partsOf: PartsOf): (german: string) => boolean {
  const pieces = new Set(codeTexts.flatMap((text) => text.pieces))
  const templateParts = codeTexts
    .filter((text) => text.pieces.length > 1)
    .flatMap((text) => text.pieces.filter((piece) => piece.length >= shortestPart))
  // Texts are also put together: from a sentence and its neighbour, or around a name.
  const isPutTogether = (german: string) =>
    partsOf(german).some((part) => pieces.has(part)) || templateParts.some((part) => german.includes(part))
  return (german) =>
    pieces.has(german) ||
    german.split(/\{\w+\}/).every((piece) => pieces.has(piece) || !/\p{L}/u.test(piece)) ||
    isPutTogether(german)
}

const rowsWhere = (rows: Rows, isWanted: (german: string) => boolean): Record<string, string> =>
  Object.fromEntries(Object.entries(rows).filter(([german]) => isWanted(german)))

/** Leaves out the rows that nobody can see, because nothing in the code says their German. */
export function rowsInUse(catalog: Rows, codeTexts: readonly CodeText[]): Record<string, string> {
  return rowsWhere(catalog, usageBy(codeTexts, findParts(codeTexts)))
}

/** Divides the English texts by the code that says their German. */
export function divideEnglish(catalog: Rows, codeTexts: readonly CodeText[]) {
  const partsOf = findParts(codeTexts)
  const byFile = Map.groupBy(codeTexts, ({ place }) => root + place.replace(/:\d+$/, ''))
  const saidBy = (isFrom: (file: string) => boolean) =>
    usageBy(
      [...byFile].flatMap(([file, texts]) => (isFrom(file) ? texts : [])),
      partsOf,
    )
  const startFiles = withTheirImports(START)
  const start = rowsWhere(
    catalog,
    saidBy((file) => startFiles.has(file)),
  )
  const others = rowsWhere(catalog, (german) => !Object.hasOwn(start, german))
  return {
    start,
    /** Whether a file that loads later says more than that, with all that loads together with it. */
    isNeededFor(file: string): boolean {
      const files = withTheirImports([file])
      return Object.keys(others).some(saidBy((other) => files.has(other)))
    },
    /** What all files add to it that load later: one file of texts is there sooner than one beside each of them. */
    later: (): Rows =>
      rowsWhere(
        others,
        saidBy((file) => file.startsWith(`${root}src/`)),
      ),
    /** What reaches the interface as data: from the service, the shell and the files beside them. */
    ofData: (): Rows =>
      rowsWhere(
        others,
        saidBy((file) => !file.startsWith(`${root}src/`) || file.startsWith(`${root}src/models/`)),
      ),
  }
}

type Divided = ReturnType<typeof divideEnglish>

/** The texts that stand in a module of this name, if it is one for texts. */
function rowsOfModule(id: string): ((english: Divided) => Rows) | undefined {
  if (id === `${root}src/locales/english-texts.ts`) return ({ start }) => start
  if (id === `${root}src/locales/english-of-data.ts`) return ({ ofData }) => ofData()
  if (id === `${root}src/locales/english-of-later.ts`) return ({ later }) => later()
  return undefined
}

/**
 * Packs the English texts while building: those of the frame and the start page in one file, those of
 * whatever loads later in another. Which text belongs where follows from the code alone.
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
      for (const { file: later, start, end } of importsOf(file).later.toReversed()) {
        if (!(await divided()).isNeededFor(later)) continue
        changed = `${changed.slice(0, start)}withEnglish(${changed.slice(start, end)})${changed.slice(end)}`
      }
      if (changed === code) return
      return `import { withEnglish } from '${root}src/clients/load-english.ts'\n${changed}`
    },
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
