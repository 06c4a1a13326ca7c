import { execFileSync } from 'node:child_process'
import { mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { WebContentsView } from 'electron'
import { afterAll, expect, test } from 'vitest'
import { builtProgram } from '../../../tests/support/built-program.ts'
import { openStandin } from '../../../tests/support/open-standin.ts'
import { platformPageSource } from './page-source.ts'

openStandin()

const folder = mkdtempSync(join(tmpdir(), 'radarez-page-'))
afterAll(() => rmSync(folder, { recursive: true }))

async function platformPageOfBuiltTree(): Promise<string> {
  const built = join(builtProgram(folder), 'desktop/publisher/page/page-source.js')
  const script = `import('${built}').then(({ platformPageSource }) => process.stdout.write(platformPageSource()))`
  return execFileSync(process.execPath, ['-e', script], { encoding: 'utf8', maxBuffer: 1e7 })
}

test('the page program runs in a page as one script, from sources and built', async () => {
  const page = new WebContentsView().webContents
  await page.loadURL('data:text/html,<button aria-label="Next">Weiter</button>')
  for (const source of [platformPageSource(), await platformPageOfBuiltTree()]) {
    const answer = await page.executeJavaScript(`(${source})('click', { labels: ['Next'], probe: true })`)
    expect(answer).toEqual({ count: 1 })
    await expect(page.executeJavaScript(`(${source})('constructor', null)`)).rejects.toThrow(
      'Nicht unterstützter nativer Plattform-Schritt.',
    )
  }
  page.close()
}, 60_000)

test('no name stands in two files of the page program', () => {
  const files = readdirSync(import.meta.dirname).filter(
    (name) => !/test|page-(?:data|source|commands)/.test(name),
  )
  const names = files.flatMap((file) => {
    const source = readFileSync(join(import.meta.dirname, file), 'utf8')
    return [...source.matchAll(/^(?:export )?(?:async )?(?:function|const|let) (\w+)/gm)].map(
      ([, name]) => name,
    )
  })
  expect(names.filter((name, index) => names.indexOf(name) !== index)).toEqual([])
})
