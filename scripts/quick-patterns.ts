import { createRequire } from 'node:module'
import type { Plugin } from 'vite'

const require = createRequire(import.meta.url)

/**
 * Where words may be broken stands in lists of hundreds of kilobytes. They are read much faster as data than as
 * code, and whoever waits for the first long word waits for them.
 */
export function quickPatterns(): Plugin {
  return {
    name: 'quick-patterns',
    load(id) {
      if (!/\/hyphen\/patterns\/[\w-]+\.js$/.test(id)) return
      return `export default JSON.parse(${JSON.stringify(JSON.stringify(require(id)))})`
    },
  }
}
