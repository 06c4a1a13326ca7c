import { copyFile, mkdir, mkdtemp, readdir, rename, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { projectFromSlides } from '../../src/models/video/project-reconcile.ts'
import { aReviewedRequest, aSlidePicture } from '../../tests/support/publishing.ts'
import { startService } from '../../tests/support/start-service.ts'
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

test('a library that was replaced while it was open takes nothing that would be lost with it', async () => {
  const service = await startService()
  onTestFinished(service.stop)
  const library = join(service.data, 'library.sqlite')
  const save = () => service.request('/api/drafts', { body: { title: 'Tides', slides: [{ title: 'Ebb' }] } })
  expect((await save()).status).toBe(200)
  await copyFile(library, `${library}.backup`)
  await rename(`${library}.backup`, library)
  expect(await save()).toMatchObject({
    status: 500,
    body: { error: expect.stringContaining('open it again') },
  })
})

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
