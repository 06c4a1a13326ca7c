import { createHash } from 'node:crypto'
import { mkdirSync, mkdtempSync, realpathSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import sharp from 'sharp'
import { afterAll, expect, test } from 'vitest'
import { validateManifest, verifyFiles } from './manifest-check.ts'

const dataRoot = realpathSync(mkdtempSync(join(tmpdir(), 'radarez-manifest-')))
afterAll(() => rmSync(dataRoot, { recursive: true }))

const picture = (format: 'png' | 'jpeg') =>
  sharp({ create: { width: 40, height: 60, channels: 3, background: 'red' } })
    .toFormat(format)
    .toBuffer()
const contents = { png: await picture('png'), jpg: await picture('jpeg') }
const sha256 = (bytes: Buffer) => createHash('sha256').update(bytes).digest('hex')

function anImage(path: string) {
  const bytes = path.endsWith('png') ? contents.png : contents.jpg
  const file = join(dataRoot, 'publications', path)
  mkdirSync(dirname(file), { recursive: true })
  writeFileSync(file, bytes)
  const source = path.endsWith('jpg') ? { sourceSha256: sha256(contents.png), optimizationVersion: '1' } : {}
  return { path: file, sha256: sha256(bytes), width: 40, height: 60, ...source }
}

function aManifest(images: object[]) {
  return { publicationId: 'pub', platform: 'tiktok', images, caption: 'Hi', tiktokTitle: 'Title' }
}

const approved = [anImage('pub/slide-1.png'), anImage('pub/uploads/tiktok/slide-2.jpg')]

test('the approved files of a publication pass, in any order', async () => {
  const checked = await validateManifest(aManifest([...approved].reverse()), 'pub', 'tiktok', dataRoot)
  expect(checked).toMatchObject({
    files: [
      { slide: 2, format: 'jpeg' },
      { slide: 1, format: 'png' },
    ],
  })
  if ('files' in checked) expect(await verifyFiles(checked.files)).toBeUndefined()
})

const link = join(dataRoot, 'publications/pub/slide-3.png')
symlinkSync(join(dataRoot, 'publications/pub/slide-1.png'), link)
const refused: [name: string, images: object[], reason: string][] = [
  ['a slide is missing', [approved[0]!, anImage('pub/slide-4.png')], 'lückenlos'],
  ['the same slide comes twice', [approved[0]!, approved[0]!], 'fortlaufend nummerierte'],
  ['it belongs to another platform', [approved[0]!, anImage('pub/instagram/slide-2.png')], 'fortlaufend'],
  ['it belongs to another publication', [approved[0]!, anImage('other/slide-2.png')], 'fortlaufend'],
  ['it is a link', [approved[0]!, { ...approved[0], path: link }], 'Symlink'],
  ['its source is unknown', [approved[0]!, { ...approved[1], sourceSha256: undefined }], 'Originalquelle'],
]
for (const [name, images, reason] of refused) {
  test(`no picture is uploaded when ${name}`, async () => {
    const checked = await validateManifest(aManifest(images), 'pub', 'tiktok', dataRoot)
    expect(checked).toMatchObject({ status: 'blocked', detail: expect.stringContaining(reason) })
  })
}

test('a file that has changed since its approval is found', async () => {
  const image = anImage('pub/slide-5.png')
  const file = {
    fullPath: image.path,
    sha256: image.sha256,
    slide: 5,
    format: 'png',
    width: 40,
    height: 60,
  } as const
  expect(await verifyFiles([{ ...file, width: 41 }])).toMatchObject({
    detail: expect.stringContaining('format'),
  })
  writeFileSync(image.path, Buffer.concat([contents.png, Buffer.from('x')]))
  expect(await verifyFiles([file])).toMatchObject({ detail: expect.stringContaining('Hash') })
})
