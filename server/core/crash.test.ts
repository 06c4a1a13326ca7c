import { chmod, mkdir, mkdtemp, readdir, rm, utimes, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { expect, test } from 'vitest'
import { startService } from '../../tests/support/start-service.ts'

/** All that the service looks at is how it begins. */
const smallestPicture = `data:image/png;base64,${btoa('\x89PNG\r\n\x1a\n\0\0\0\0IEND')}`

test('a service killed in the middle of 1,000 saves and uploads keeps every one it has confirmed', async () => {
  const data = await mkdtemp(join(tmpdir(), 'radarez-crash-'))
  const service = await startService({ data })
  const confirmed: string[] = []
  const uploaded: string[] = []
  const waiting = Array.from({ length: 1000 }, (_, index) => `draft-${index}`).values()
  const killed = Promise.withResolvers<void>()

  async function save(): Promise<void> {
    for (const id of waiting) {
      const reply = await service.request('/api/drafts', {
        body: { id, title: `Entwurf ${id}`, slides: [{ title: 'Hallo', body: 'Welt' }] },
      })
      expect(reply.status).toBe(200)
      confirmed.push(id)
      if (confirmed.length === 400) killed.resolve(service.kill())
      if (id.endsWith('0')) {
        const upload = await service.request('/api/vault', { body: { data: smallestPicture } })
        uploaded.push(upload.body.url)
      }
    }
  }
  const savers = Array.from({ length: 20 }, () => save().catch(() => 'cut off'))
  await killed.promise
  expect(await Promise.all(savers)).toContain('cut off')

  const restarted = await startService({ data })
  const { drafts, vault } = (await restarted.request('/api/state')).body
  const titles = new Map(drafts.map((draft: { id: string; title: string }) => [draft.id, draft.title]))
  const lost = confirmed.filter((id) => titles.get(id) !== `Entwurf ${id}`)
  expect(lost).toEqual([])
  expect(vault.map(({ url }: { url: string }) => url)).toEqual(expect.arrayContaining(uploaded))
  // Nor is there a record without its picture, or a picture without its record.
  const pictures = vault.map(({ url }: { url: string }) => url.slice('/media/'.length))
  expect((await readdir(join(data, 'media'))).sort()).toEqual(pictures.sort())
  expect(confirmed.length).toBeLessThan(1000)
  await restarted.stop()
  await rm(data, { recursive: true, force: true })
})

test('the service goes on when the program that reads its log has ended', async () => {
  const service = await startService()
  service.closeOutput()
  const report = { body: { message: 'x'.repeat(400) } }
  for (let count = 0; count < 10; count++) await service.request('/api/client-errors', report)
  expect((await service.request('/api/health')).status).toBe(200)
  await service.stop()
})

for (const signal of ['SIGTERM', 'SIGINT', 'SIGHUP'] as const) {
  test(`ended by ${signal}, the service leaves one file that is the whole library`, async () => {
    const data = await mkdtemp(join(tmpdir(), 'radarez-ended-'))
    const service = await startService({ data })
    await service.request('/api/drafts', { body: { id: 'last', slides: [{ title: 'Ebbe', body: '' }] } })
    process.kill(service.pid, signal)
    await service.ended
    expect((await readdir(data)).filter((name) => name.startsWith('library'))).toEqual(['library.sqlite'])
    const copy = new DatabaseSync(join(data, 'library.sqlite'), { readOnly: true })
    expect(copy.prepare(`SELECT id FROM docs WHERE kind = 'draft'`).all()).toEqual([{ id: 'last' }])
    copy.close()
    await rm(data, { recursive: true, force: true })
  })
}

const nobody = 65_534
const isRoot = process.getuid?.() === 0

test('a port that is none is told in one sentence', async () => {
  const failure = await startService({ data: join(tmpdir(), 'never made'), env: { PORT: 'abc' } }).catch(
    String,
  )
  expect(failure).toMatch(/^PORT is “abc”. It must be a number/m)
  expect(String(failure).trim().split('\n')).toHaveLength(2)
})

test.runIf(isRoot)(
  'a left-over picture in a folder of somebody else keeps nobody from going on',
  async () => {
    const data = await mkdtemp(join(tmpdir(), 'radarez-left-over-'))
    const pictures = join(data, 'ai/provider-images')
    await mkdir(pictures, { recursive: true })
    for (const folder of [data, join(data, 'ai')]) await chmod(folder, 0o777)
    await writeFile(join(pictures, 'old.png'), 'old')
    await utimes(join(pictures, 'old.png'), 0, 0)
    const service = await startService({ data, uid: nobody })
    const aDraft = { body: { id: 'tides', slides: [{ title: 'Ebbe', body: '' }] } }
    expect(await service.request('/api/drafts', aDraft)).toMatchObject({ status: 200 })
    await service.stop()
    await rm(data, { recursive: true, force: true })
  },
)
