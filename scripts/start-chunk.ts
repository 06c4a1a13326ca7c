import type { Plugin } from 'vite'
import { root, START, withTheirImports } from './import-graph.ts'
import { GALLERY } from './packed-gallery.ts'

/** What the page asks for before the rest is there. */
const early = withTheirImports(
  ['older-phones', 'load-english', 'early-answers', 'desktop-bridge', 'opening-address'].map(
    (name) => `${root}src/clients/${name}.ts`,
  ),
)

/** What every page asks for as soon as it shows. */
const AFTER_START = [
  'app/controller/assistant-tools.ts',
  'app/runners/NeedyBrands.tsx',
  'app/runners/Runners.tsx',
  'assistant/AssistantPanel.tsx',
  'clients/unsaved-films.ts',
  'clients/unsaved-storyboards.ts',
  'features/publishing/unsaved-texts.ts',
  'features/starter/StarterTemplateGrid.tsx',
  'kit/status/activity-rows.ts',
].map((file) => `${root}src/${file}`)

const neededAtOnce = /(^|\/)(start|react|rolldown-runtime)-[^/]+\.(js|css)$/

/** Small things that load ahead one after another, and are there for good. */
const inDialogs =
  /\/src\/(app\/(dialogs|tour|shell|controller(?!\/StudioPage)|open-draft|runners|activity)|assistant|screens\/(setup|brand-setup|help))\//

/** Lets the browser compile a file's functions while it loads, beside the page, not one by one when they are called. */
export const compiledAhead = '//# allFunctionsCalledOnLoad\n'

/**
 * Puts everything that the first page needs into one file, which the browser fetches at once: asking for fifty
 * small ones takes longer than all their bytes.
 */
export function startChunk(): Plugin {
  const inStart = withTheirImports(START)
  const afterStart = withTheirImports(AFTER_START, GALLERY)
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
                { name: 'after-start', test: (id: string) => afterStart.has(id) },
                { name: 'shared', minShareCount: 2, test: /\/(src|lucide)\// },
                { name: 'dialogs', test: inDialogs },
              ],
            },
          },
        },
      },
    }),
    generateBundle: {
      order: 'post',
      handler(_options, bundle) {
        for (const file of Object.values(bundle)) {
          if (file.type === 'chunk') file.code = compiledAhead + file.code
        }
      },
    },
    transformIndexHtml: {
      order: 'post',
      handler: (_html, { bundle }) =>
        Object.keys(bundle ?? {})
          .filter((name) => neededAtOnce.test(name))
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
