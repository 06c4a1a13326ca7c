import { fileURLToPath } from 'node:url'
import type { Plugin } from 'vite'

const runtime = 'react/compiler-runtime'
const own = '\0one-language'
const translate = fileURLToPath(new URL('../src/locales/translate.ts', import.meta.url))

/**
 * Components remember what they have worked out until one of its inputs changes. Dates and numbers are written in the
 * interface's language, which is no input of theirs, so each of them begins anew after a change of language.
 */
export function oneLanguage(): Plugin {
  return {
    name: 'one-language',
    enforce: 'pre',
    resolveId: (id, importer) => (id === runtime && importer !== own ? own : null),
    load: (id) =>
      id === own
        ? `import { c as remembered } from '${runtime}'
           import { getCurrentLocale } from '${translate}'
           const nothing = Symbol.for('react.memo_cache_sentinel')
           export function c(size) {
             const values = remembered(size + 1)
             const locale = getCurrentLocale()
             if (values[size] !== locale) values.fill(nothing)[size] = locale
             return values
           }`
        : null,
  }
}
