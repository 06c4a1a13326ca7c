import { mkdir, mkdtemp, readdir, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { removeDeletedFilms } from './deleted-films.ts'
import { createVideoProjectStore } from './project-store.ts'
import { createVoiceOvers } from './voice-overs.ts'

test('with a slideshow that was deleted for good go its film and its recording, unless another film plays it', async () => {
  const data = await mkdtemp(join(tmpdir(), 'films-'))
  const mediaDir = join(data, 'media')
  await mkdir(mediaDir)
  const projects = createVideoProjectStore({ data })
  const [own, shared] = ['1', '2'].map((digit) => `${digit.repeat(8)}-aaaa-4aaa-8aaa-${digit.repeat(12)}`)
  const films = { deleted: own, 'also-deleted': shared, copy: shared }
  for (const [draftId, fileId] of Object.entries(films)) {
    await writeFile(join(mediaDir, `vo-${fileId}.m4a`), 'la la la')
    const audio = { voiceOver: { fileId, name: 'Take 1', durationMs: 2000 } }
    await projects.save(draftId, { schema: 'radarez-video-project', audio }, 0)
  }
  await removeDeletedFilms({
    dir: projects.dir,
    deleted: new Set(['deleted', 'also-deleted']),
    voiceOvers: createVoiceOvers({ mediaDir }),
  })
  expect(await readdir(projects.dir)).toEqual(['copy.json'])
  expect(await readdir(mediaDir)).toEqual([`vo-${shared}.m4a`])
  await rm(data, { recursive: true })
})
