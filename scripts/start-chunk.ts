import type { Plugin } from 'vite'
import { root, START, withTheirImports } from './import-graph.ts'

const texts = withTheirImports([`${root}src/clients/load-english.ts`])

/**
 * Puts everything that the first page needs into one file, which the browser fetches at once: asking for fifty
 * small ones takes longer than all their bytes.
 */
export function startChunk(): Plugin {
  const inStart = withTheirImports(START)
  return {
    name: 'start-chunk',
    apply: 'build',
    config: () => ({
      build: {
        rolldownOptions: {
          output: {
            codeSplitting: {
              groups: [
                { name: 'texts', priority: 2, test: (id: string) => texts.has(id) },
                { name: 'start', priority: 1, test: (id: string) => inStart.has(id) },
              ],
            },
          },
        },
      },
    }),
    transformIndexHtml: {
      order: 'post',
      handler: (_html, { bundle }) =>
        Object.keys(bundle ?? {})
          .filter((name) => /(^|\/)start-[^/]+\.(js|css)$/.test(name))
          .map((name) => ({
            tag: 'link',
            attrs: {
              rel: name.endsWith('.css') ? 'stylesheet' : 'modulepreload',
              crossorigin: true,
              href: `/${name}`,
            },
            injectTo: 'head-prepend',
          })),
    },
  }
}
