import { readdirSync, readFileSync } from 'node:fs'
import { fileURLToPath } from 'node:url'
import { expect, test } from 'vitest'

const app = fileURLToPath(new URL('../../dist/app/', import.meta.url))

const MOST_KB = 180

test('the first page waits for at most 180 KB of compressed scripts', () => {
  const page = readFileSync(`${app}index.html`, 'utf8')
  const files = new Set(Array.from(page.matchAll(/\/assets\/([^"]+\.js)"/g), ([, file]) => file!))
  for (const file of readdirSync(`${app}assets`)) if (/^english-texts-.*\.js$/.test(file)) files.add(file)
  expect([...files].map((file) => file.split('-')[0])).toEqual(expect.arrayContaining(['start', 'english']))
  // A set also goes through what is added to it meanwhile.
  for (const file of files) {
    const code = readFileSync(`${app}assets/${file}`, 'utf8')
    for (const [, next] of code.matchAll(/\b(?:from|import)\s*"\.\/([^"]+\.js)"/g)) files.add(next!)
  }

  const weights = [...files].map((file) => ({ file, kb: compressedKb(`${app}assets/${file}`) }))
  const total = weights.reduce((sum, { kb }) => sum + kb, 0)
  const list = weights.map(({ file, kb }) => `${file}: ${kb.toFixed(1)} KB`).join('\n')
  expect(total, `Import what the first page doesn't need with import():\n${list}`).toBeLessThan(MOST_KB)
})

/** As the service sends it: small files go out as they are. */
function compressedKb(file: string): number {
  try {
    return readFileSync(`${file}.br`).length / 1000
  } catch {
    return readFileSync(file).length / 1000
  }
}
