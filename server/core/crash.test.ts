import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { expect, test } from 'vitest'
import { startService } from '../../tests/support/start-service.ts'

/** All that the service looks at is how it begins. */
const smallestPicture = 'data:image/png;base64,iVBORw0KGgoAAAA='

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
  for (const url of uploaded) expect((await restarted.request(url)).status).toBe(200)
  expect(confirmed.length).toBeLessThan(1000)
  await restarted.stop()
  await rm(data, { recursive: true, force: true })
})

test('a second start on the same data leaves the work of the first one alone, whatever its port', async () => {
  const service = await startService()
  const database = new DatabaseSync(join(service.data, 'library.sqlite'))
  database.exec(`INSERT INTO docs VALUES ('copy-job', 'd1', '{"id":"d1","status":"running"}')`)
  const { port } = new URL(service.url)
  const { data } = service
  await expect(startService({ data, env: { PORT: port } })).rejects.toThrow(`Port ${port}`)
  await expect(startService({ data })).rejects.toThrow(`already running with the data in ${data}`)
  const job = database.prepare(`SELECT value FROM docs WHERE kind = 'copy-job'`).get()
  expect(job).toEqual({ value: '{"id":"d1","status":"running"}' })
  database.close()
  await service.stop()
})

test('the service goes on when the program that reads its log has ended', async () => {
  const service = await startService()
  service.closeOutput()
  const report = { body: { message: 'x'.repeat(400) } }
  for (let count = 0; count < 10; count++) await service.request('/api/client-errors', report)
  expect((await service.request('/api/health')).status).toBe(200)
  await service.stop()
})

test('a damaged library is left as it is, and the start says so without a stack', async () => {
  const data = await mkdtemp(join(tmpdir(), 'radarez-damaged-'))
  const library = join(data, 'library.sqlite')
  await writeFile(library, 'no database'.repeat(1000))
  const failure = await startService({ data }).catch(String)
  expect(failure).toContain(`${library} can't be opened`)
  expect(failure).not.toContain('    at ')
  expect(await readFile(library, 'utf8')).toBe('no database'.repeat(1000))
  await rm(data, { recursive: true, force: true })
})
