import { fileURLToPath } from 'node:url'
import type { Plugin } from 'vite'
import { type CodeText, readCodeTexts } from './code-texts.ts'

type Catalogs = typeof import('../src/locales/catalog-order.ts')
type Packing = typeof import('../src/locales/english-pack.ts')

const shortestPart = 8

/** Leaves out the rows that nobody can see, because nothing in the code says their German. */
export function rowsInUse(
  catalog: Readonly<Record<string, string>>,
  codeTexts: readonly CodeText[],
): Record<string, string> {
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

/** Packs the English texts that the product can show into one module while building. */
export function packedEnglish(): Plugin {
  return {
    name: 'packed-english',
    apply: 'build',
    async load(id) {
      if (!id.endsWith('/src/locales/english-texts.ts')) return
      const beside = (path: string) => new URL(path, `file://${id}`)
      const { ENGLISH_CATALOG }: Catalogs = await import(beside('catalog-order.ts').href)
      const { packEnglish }: Packing = await import(beside('english-pack.ts').href)
      const rows = rowsInUse(ENGLISH_CATALOG, readCodeTexts(fileURLToPath(beside('../../'))))
      return `import { learnEnglish } from './translate.ts'
learnEnglish(${JSON.stringify(packEnglish(rows))})`
    },
    transformIndexHtml: {
      order: 'post',
      // The page asks for the texts at once instead of when its script runs.
      handler: (_html, { bundle }) =>
        Object.values(bundle ?? {})
          .filter((file) => file.type === 'chunk' && file.name === 'english-texts')
          .map(({ fileName }) => ({
            tag: 'link',
            attrs: { rel: 'modulepreload', crossorigin: true, href: `/${fileName}` },
            injectTo: 'head',
          })),
    },
  }
}
