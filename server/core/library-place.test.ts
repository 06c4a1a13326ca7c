import { mkdir, mkdtemp, rename, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { openStateFile } from '../youtube/state-file.ts'
import { openDocumentStore } from './document-store.ts'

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
