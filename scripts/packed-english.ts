import type { Plugin } from 'vite'

type Catalogs = typeof import('../src/locales/catalog-order.ts')
type Packing = typeof import('../src/locales/english-pack.ts')

/** Packs the English catalogs into one module while building, without the rows that a later catalog overrules. */
export function packedEnglish(): Plugin {
  return {
    name: 'packed-english',
    apply: 'build',
    async load(id) {
      if (!id.endsWith('/src/locales/english-texts.ts')) return
      const beside = (name: string) => import(new URL(name, `file://${id}`).href)
      const { ENGLISH_CATALOG }: Catalogs = await beside('catalog-order.ts')
      const { packEnglish }: Packing = await beside('english-pack.ts')
      return `import { learnEnglish } from './translate.ts'
learnEnglish(${JSON.stringify(packEnglish(ENGLISH_CATALOG))})`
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
