import { copyFile, mkdir, mkdtemp, readdir, rename, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { projectFromSlides } from '../../src/models/video/project-reconcile.ts'
import { aReviewedRequest, aSlidePicture } from '../../tests/support/publishing.ts'
import { type RunningService, startService } from '../../tests/support/start-service.ts'
import { openStateFile } from '../youtube/state-file.ts'
import { openDocumentStore } from './document-store.ts'

test('while the data folder is elsewhere, nothing is kept in its old place, and all goes on once it is back', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'radarez-place-'))
  onTestFinished(() => rm(folder, { recursive: true, force: true }))
  const [data, elsewhere] = [join(folder, 'Data'), join(folder, 'Moved')]
  const service = await startService({ data })
  onTestFinished(service.stop)
  const slides = [{ title: 'First' }, { title: 'Second' }]
  const { body: draft } = await service.request('/api/drafts', {
    body: { title: 'Mornings', brand: 'Loma', slides },
  })
  const requests = {
    '/api/drafts': { ...draft, caption: 'For early birds' },
    '/api/vault': { data: await aSlidePicture(1), name: 'Photo' },
    '/api/publications': await aReviewedRequest({
      draftId: draft.id,
      tiktokTitle: 'Three morning habits that help',
      images: [await aSlidePicture(2), await aSlidePicture(3)],
    }),
    [`/api/video-studio/project/${draft.id}`]: {
      project: projectFromSlides(draft.slides),
      baseRevision: null,
    },
  }

  await rename(data, elsewhere)
  for (const [path, body] of Object.entries(requests)) {
    const refused = await service.request(path, { body })
    expect(refused, path).toMatchObject({
      status: 500,
      body: { error: expect.stringContaining('data folder') },
    })
  }
  expect(await readdir(folder)).toEqual(['Moved'])

  await rename(elsewhere, data)
  for (const [path, body] of Object.entries(requests)) {
    expect((await service.request(path, { body })).status, path).toBeLessThan(300)
  }
  expect((await service.request('/api/publications')).body.publications).toHaveLength(1)
})

test.each([
  { way: 'renamed to it', replace: rename },
  { way: 'copied into it', replace: copyFile },
])(
  'an open library that an older one is $way takes nothing more, and leaves the other as it is',
  async ({ replace }) => {
    const data = await mkdtemp(join(tmpdir(), 'radarez-place-'))
    onTestFinished(() => rm(data, { recursive: true, force: true }))
    const library = join(data, 'library.sqlite')
    const save = (service: RunningService, title: string) =>
      service.request('/api/drafts', { body: { title, slides: [{ title, body: title.repeat(500) }] } })
    async function end(service: RunningService) {
      process.kill(service.pid, 'SIGTERM')
      await service.ended
    }
    const first = await startService({ data })
    for (let n = 0; n < 10; n++) expect((await save(first, `Ebb ${n}`)).status).toBe(200)
    await end(first)
    await copyFile(library, `${library}.backup`)

    const second = await startService({ data })
    for (let n = 0; n < 10; n++) expect((await save(second, `Flood ${n}`)).status).toBe(200)
    await replace(`${library}.backup`, library)
    expect(await save(second, 'Late')).toMatchObject({
      status: 500,
      body: { error: expect.stringContaining('open it again') },
    })
    const shown = await second.request('/api/state')
    expect(shown.body.error ?? 'open it again').toContain('open it again')
    await end(second)

    const last = await startService({ data })
    expect((await last.request('/api/state')).body.drafts).toHaveLength(10)
    expect(last.output()).not.toContain('damaged')
    await last.stop()
  },
)

test("uploads to YouTube that are out of sight don't count as never sent", async () => {
  const folder = await mkdtemp(join(tmpdir(), 'radarez-place-'))
  onTestFinished(() => rm(folder, { recursive: true, force: true }))
  const [data, elsewhere] = [join(folder, 'Data'), join(folder, 'Moved')]
  await mkdir(data)
  const store = openDocumentStore({ file: join(data, 'library.sqlite') })
  onTestFinished(store.close)
  const uploads = openStateFile({
    file: join(data, 'uploads.json'),
    parse: (sent) => (sent ?? []) as string[],
  })
  uploads.change((sent) => sent.push('Short'))
  await rename(data, elsewhere)
  expect(uploads.read).toThrow('no longer in its place')
  await rename(elsewhere, data)
  expect(uploads.read()).toEqual(['Short'])
})
