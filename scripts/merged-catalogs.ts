import type { Plugin } from 'vite'

type Catalogs = typeof import('../src/locales/catalog-order.ts')

/** Packs the English catalogs into one module, without the rows that a later catalog overrules. */
export function mergedCatalogs(): Plugin {
  return {
    name: 'merged-catalogs',
    apply: 'build',
    async load(id) {
      if (!id.endsWith('/src/locales/catalog-order.ts')) return
      const { catalogs }: Catalogs = await import(id)
      const merged = Object.assign({}, ...catalogs)
      // German beside German compresses better than German beside English.
      return `const english = ${JSON.stringify(Object.values(merged))}
export const catalogs = [Object.fromEntries(${JSON.stringify(Object.keys(merged))}.map((german, row) => [german, english[row]]))]`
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
