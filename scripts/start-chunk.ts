import type { Plugin } from 'vite'
import { root, START, withTheirImports } from './import-graph.ts'

/** What the page asks for before the rest is there. */
const early = withTheirImports(
  ['load-english', 'early-answers', 'desktop-bridge'].map((name) => `${root}src/clients/${name}.ts`),
)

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
                { name: 'early', priority: 2, test: (id: string) => early.has(id) },
                // A browser that is watched by its tools reads a file twice when React starts in it.
                { name: 'react', priority: 2, test: /\/node_modules\/(react|react-dom|scheduler)\// },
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
          .filter((name) => /(^|\/)(start|react|rolldown-runtime)-[^/]+\.(js|css)$/.test(name))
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
