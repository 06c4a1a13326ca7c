import { execFileSync } from 'node:child_process'
import { chmod, mkdir, mkdtemp, readdir, rm, utimes, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { expect, test } from 'vitest'
import { exportPlan } from '../../src/models/video/export-plan.ts'
import { projectFromSlides } from '../../src/models/video/project-reconcile.ts'
import { canMount, whileLocked, whileReadOnly } from '../../tests/support/read-only-disk.ts'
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

interface Trouble {
  name: string
  prepare?: (data: string) => Promise<void>
  port?: string
  says: RegExp
  when?: boolean
}
const troubles: Trouble[] = [
  { name: 'a port that is none', port: 'abc', says: /^PORT is “abc”. It must be a number/m },
  {
    name: 'a file that is no library',
    async prepare(data) {
      await writeFile(join(data, 'library.sqlite'), 'no database'.repeat(1000))
      await chmod(join(data, 'library.sqlite'), 0o666)
    },
    says: /library\.sqlite can't be opened: .*Put library\.sqlite from a backup in its place/,
  },
  {
    name: 'a library that it may not read',
    prepare: (data) => writeFile(join(data, 'library.sqlite'), '', { mode: 0 }),
    says: /library\.sqlite can't be opened/,
  },
  {
    name: 'a library that it may only read',
    prepare: (data) => writeFile(join(data, 'library.sqlite'), '', { mode: 0o444 }),
    says: /may Radarez write to it/,
    // Its own one it makes writable.
    when: isRoot,
  },
  {
    name: 'a full disk',
    async prepare(data) {
      execFileSync('mount', ['-t', 'tmpfs', '-o', 'size=64k', 'tmpfs', data])
      await chmod(data, 0o777)
      await writeFile(join(data, 'films'), Buffer.alloc(65_536)).catch(() => {})
    },
    says: /no free space left/,
    when: canMount,
  },
]
for (const { name, prepare, port, says, when = true } of troubles) {
  test.runIf(when)(`${name} is left as it is, and the start says so in one sentence`, async () => {
    const data = await mkdtemp(join(tmpdir(), 'radarez-trouble-'))
    await chmod(data, 0o777)
    await prepare?.(data)
    const before = await readdir(data)
    const failure = await startService({
      data,
      uid: isRoot ? nobody : undefined,
      env: port ? { PORT: port } : {},
    }).catch(String)
    const after = await readdir(data)
    if (name === 'a full disk') execFileSync('umount', [data])
    expect(failure).toMatch(says)
    expect(String(failure).trim().split('\n')).toHaveLength(2)
    expect(after).toEqual(expect.arrayContaining(before))
    await rm(data, { recursive: true, force: true })
  })
}

test.runIf(canMount)(
  'a disk that turns read-only is named, and taken again once it is writable',
  async () => {
    const service = await startService()
    const aDraft = { body: { id: 'tides', slides: [{ title: 'Ebbe', body: '' }] }, locale: 'de' } as const
    const rhythm = { channel: 'tiktok', times: ['09:00'], weekdays: [1], timezone: 'UTC' }
    const film = { body: { plan: exportPlan(projectFromSlides([{ title: 'Ebbe' }, { title: 'Flut' }])) } }
    const writes = {
      '/api/drafts': aDraft,
      '/api/schedule/rhythm': { body: rhythm, locale: 'de' },
      '/api/video-studio/export': { ...film, locale: 'de' },
    } as const
    await whileReadOnly(service.data, async () => {
      for (const [path, write] of Object.entries(writes)) {
        const refused = await service.request(path, write)
        const error = expect.stringMatching(/schreibgeschützt/)
        expect(refused, path).toMatchObject({ status: 500, body: { error } })
      }
      expect((await service.request('/api/state')).body.drafts).toEqual([])
    })
    for (const [path, write] of Object.entries(writes)) {
      expect((await service.request(path, write)).status, path).toBe(200)
    }
    await service.stop()
  },
)

test.runIf(canMount)('a locked file of the library refuses what is saved, and ends nothing', async () => {
  const service = await startService()
  const save = () =>
    service.request('/api/drafts', { body: { id: 'tides', slides: [{ title: 'Ebbe', body: '' }] } })
  await save()
  for (const file of ['library.sqlite', 'library.sqlite-wal', 'library.sqlite-shm']) {
    await whileLocked(join(service.data, file), async () => {
      expect((await service.request('/api/state')).body.drafts, file).toMatchObject([{ id: 'tides' }])
      const error = expect.stringMatching(/can't write to its data folder/)
      expect(await save(), file).toMatchObject({ status: 500, body: { error } })
    })
    expect((await save()).status, file).toBe(200)
  }
  await service.stop()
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

test.runIf(canMount)('on a full disk, what is stored still shows', async () => {
  const data = await mkdtemp(join(tmpdir(), 'radarez-full-'))
  execFileSync('mount', ['-t', 'tmpfs', '-o', 'size=3m', 'tmpfs', data])
  const aDraft = (id: string) => ({ body: { id, slides: [{ title: 'Ebbe', body: '' }] } })
  try {
    const first = await startService({ data })
    await first.request('/api/drafts', aDraft('tides'))
    process.kill(first.pid, 'SIGTERM')
    await first.ended
    await writeFile(join(data, 'films'), Buffer.alloc(4_000_000)).catch(() => {})
    const service = await startService({ data })
    expect((await service.request('/api/state')).body.drafts).toMatchObject([{ id: 'tides' }])
    expect((await service.request('/api/drafts', aDraft('more'))).status).toBe(507)
    await service.kill()
  } finally {
    execFileSync('umount', ['--lazy', data])
    await rm(data, { recursive: true, force: true })
  }
})
