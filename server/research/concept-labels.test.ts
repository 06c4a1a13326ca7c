import { mkdtemp, readFile, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import sharp from 'sharp'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { type CoreStore, openDocumentStore } from '../core/document-store.ts'
import { createConceptLabeler } from './concept-labels.ts'

let folder: string
let store: CoreStore
let picture: Buffer
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'radarez-labels-'))
  store = openDocumentStore({ file: join(folder, 'library.sqlite') })
  picture = await sharp({ create: { width: 90, height: 160, channels: 3, background: '#a33' } })
    .png()
    .toBuffer()
})
afterEach(async () => {
  store.close()
  await rm(folder, { recursive: true, force: true })
})

const ids = Array.from({ length: 13 }, (_, index) => String(index + 1))

function addPosts(): void {
  for (const id of ids) {
    const files = [{ index: 1, url: `/media/${id}-1.png` }]
    store.put('post', { id, caption: `Post ${id} created by anna with a song`, files })
  }
}

interface Request {
  prompt: string
  images: string[]
}

function createLabeler(
  answer: (request: Request) => unknown,
  read: (path: string) => Promise<Buffer> = async () => picture,
) {
  return createConceptLabeler({
    store,
    data: folder,
    read,
    generate: async (request) => answer(request),
    available: async () => true,
    now: () => '2026-02-01T00:00:00.000Z',
  })
}

test('thirteen posts are looked at on two sheets, and each keeps its first valid label', async () => {
  addPosts()
  const sheets: string[] = []
  const prompts: string[] = []
  const labeler = createLabeler(({ prompt, images }) => {
    sheets.push(...images)
    prompts.push(prompt)
    const items = [
      { index: 1, concept: 'tips' },
      { index: 1, concept: 'pov' },
      { index: 2, concept: 'lists' },
      { index: 13, concept: 'story' },
    ]
    // The third post is captured again while the AI looks at it.
    store.put('post', { ...store.get('post', '3'), id: '3', caption: 'New words' })
    return { items: [...items, { index: 3, concept: 'story' }] }
  })
  expect(labeler.pending(ids)).toBe(13)
  await labeler.label(ids, { workspaceId: 'main' })

  const sizes = await Promise.all(
    sheets.map((sheet) => sharp(Buffer.from(sheet.split(',')[1]!, 'base64')).metadata()),
  )
  expect(sizes.map(({ width, height }) => [width, height])).toEqual([
    [1054, 1044],
    [268, 352],
  ])
  expect(prompts[1]).toContain('\n1. Post 13\n')
  const labelOf = (id: string) =>
    store.get<{ conceptLabel?: { value: string } }>('post', id)?.conceptLabel?.value
  expect(ids.map(labelOf)).toEqual(['tips', ...Array(11).fill(undefined), 'tips'])
  expect(labeler.pending(ids)).toBe(11)
})

test('a cover that is gone ends the run, and what was labelled stays', async () => {
  addPosts()
  const read = (path: string) => (path.endsWith('13-1.png') ? readFile(path) : Promise.resolve(picture))
  const labeler = createLabeler(() => ({ items: [{ index: 1, concept: 'quote' }] }), read)
  await expect(labeler.label(ids, { workspaceId: 'main' })).rejects.toThrow('ENOENT')
  expect(labeler.pending(ids)).toBe(12)
})
