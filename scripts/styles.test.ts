import { globSync, readFileSync } from 'node:fs'
import { fileURLToPath } from 'node:url'
import { expect, test } from 'vitest'

const root = fileURLToPath(new URL('..', import.meta.url))

/** The elements of each selector that stand beside or inside one another. What is in brackets belongs to its element. */
function elementsOf(selectors: string): string[][] {
  let depth = 0
  const plain = Array.from(selectors, (letter) => {
    if (letter === '(') depth++
    if (letter === ')') depth--
    return depth > 0 && /[\s,>+~]/.test(letter) ? '_' : letter
  }).join('')
  return plain.split(',').map((selector) => selector.trim().split(/[\s>+~]+/))
}

// Whenever something changes that `:has` may look at, a browser styles all anew that any rule behind a `:has` could
// mean. A single one for `div` or `*` made that the whole page, with each letter that was typed.
test('what is styled by what another element has is named by its class', () => {
  const wide = globSync('src/**/*.css', { cwd: root }).flatMap((file) => {
    const styles = readFileSync(`${root}/${file}`, 'utf8').replace(/\/\*[\s\S]*?\*\//g, '')
    return [...styles.matchAll(/([^{};]+)\{/g)]
      .flatMap(([, selectors = '']) => elementsOf(selectors))
      .filter((elements) => elements.slice(0, -1).join().includes(':has(') && !elements.at(-1)?.includes('.'))
      .map((elements) => `${file}: ${elements.join(' ')}`)
  })
  expect(wide).toEqual([])
})
