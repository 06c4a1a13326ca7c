import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, expect, test } from 'vitest'
import { closeBrowser, openPage } from '../support/open-page.ts'
import { startService } from '../support/start-service.ts'

afterAll(closeBrowser)

test('whoever finds their library damaged keeps the slideshows that can be read, and is told once of the others', async () => {
  const data = await mkdtemp(join(tmpdir(), 'radarez-rescued-'))
  const library = join(data, 'library.sqlite')
  const first = await startService({ data })
  for (let n = 10; n < 50; n++) {
    const body = `Number ${n}. `.repeat(50)
    await first.request('/api/drafts', { body: { title: `Tea ${n}`, slides: [{ title: `Tea ${n}`, body }] } })
  }
  process.kill(first.pid, 'SIGTERM')
  await first.ended

  const sound = await readFile(library)
  const at = Math.floor(sound.indexOf('Number 30. Number 30.') / 4096) * 4096
  const lost = new Set(sound.toString('latin1', at, at + 4096).match(/"title":"Tea \d\d"/g))
  await writeFile(library, Buffer.from(sound).fill(0xff, at, at + 4096))

  const service = await startService({ data })
  const { page, complaints } = await openPage(`${service.url}/#library`)
  const notice = page.getByRole('alert').filter({ hasText: 'Your library was damaged and has been rescued.' })
  await notice.filter({ hasText: new RegExp(`${lost.size}|1 slideshow`) }).waitFor()
  await page.getByRole('radio', { name: `Drafts ${40 - lost.size}` }).waitFor()
  // Found by words that no card carries.
  await page.getByRole('searchbox').fill('number 11.')
  await page.getByRole('button', { name: 'Tea 11', exact: true }).waitFor()
  await notice.getByRole('button', { name: 'Dismiss notice' }).click()
  await page.reload()
  await page.getByRole('searchbox').waitFor()
  expect([await notice.count(), complaints]).toEqual([0, []])
  await service.stop()
  await rm(data, { recursive: true, force: true })
})
