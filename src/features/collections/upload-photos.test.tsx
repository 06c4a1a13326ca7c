/*
 * Runs `collectPhotos` and `uploadPhotos` against a replaced `window.fetch`, so the tests see
 * which requests leave and in what order. They cover the brand a photo is sent to, the text about
 * missing photos, and the second attempt after a lost connection.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { pageWorks } from '../../clients/page-work.ts'
import { setActiveWorkspace } from '../../clients/workspace-scope.ts'
import { collectPhotos, type PhotoUpload, uploadPhotos, uploadProblem } from './upload-photos.ts'

const brandOf = (id: string) => ({ id, name: id })
// The first test leaves another brand active and the last one leaves a faked timer, so both are
// put back for the next test.
afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
  setActiveWorkspace(brandOf('main'))
})

test('photos go to the brand that they were chosen for, though another one is opened meanwhile', async () => {
  const sent: [path: string, brand: string | null][] = []
  const holdsPage: boolean[] = []
  vi.spyOn(window, 'fetch').mockImplementation(async (input, init) => {
    sent.push([String(input), new Headers(init?.headers).get('X-Dividaro-Workspace')])
    // The brand changes during the very first request. The three that follow would carry `other`
    // if the brand were read anew for each.
    setActiveWorkspace(brandOf('other'))
    holdsPage.push(pageWorks())
    // One answer serves uploads and the new collection alike: the former read `url`, the latter
    // `id`.
    return Response.json({ id: 'ic-new', url: `/media/${sent.length}.png` })
  })
  const photos = ['a.png', 'b.png'].map((name) => new File(['x'], name, { type: 'image/png' }))

  const { collectionId, failed } = await collectPhotos(photos, { newName: 'Meine Fotos' })

  expect([collectionId, failed]).toEqual(['ic-new', []])
  // Until they are in their collection, whoever closes the window is asked.
  expect([...holdsPage, pageWorks()]).toEqual([true, true, true, true, false])
  expect(sent).toEqual([
    ['/api/vault', 'main'],
    ['/api/vault', 'main'],
    ['/api/collections', 'main'],
    ['/api/collections/ic-new/add', 'main'],
  ])
})

test('whoever misses photos reads every reason, and how large a photo may be', async () => {
  vi.spyOn(window, 'fetch').mockImplementation(async () =>
    Response.json({ id: 'ic-new', url: '/media/a.png' }),
  )
  // One photo gets through. The TIFF fails by its type, the JPEG because 14,000,000 bytes exceed
  // the 13,400,000 that can be sent, which makes two photos with two different reasons.
  const photos = [
    new File(['x'], 'a.png', { type: 'image/png' }),
    new File(['x'], 'scan.tif', { type: 'image/tiff' }),
    new File([new Uint8Array(14_000_000)], 'camera.jpg', { type: 'image/jpeg' }),
  ]

  const upload = await collectPhotos(photos, { id: 'ic-new' })

  const told = uploadProblem(upload, (text, values) =>
    text.replace(/\{(\w+)\}/g, (_, key) => String(values?.[key])),
  )
  expect(told).toBe(
    '2 Fotos fehlen: Nur PNG, JPEG und WebP sind erlaubt. Wähle PNG-, JPEG- oder WebP-Fotos bis 12 MB.',
  )
})

test('a photo that finds no connection is sent again after the others, and keeps its place', async () => {
  // Just `setTimeout` is faked; the loop below needs real animation frames.
  vi.useFakeTimers({ toFake: ['setTimeout'] })
  const sent: string[] = []
  vi.spyOn(window, 'fetch').mockImplementation(async (_, init) => {
    const { name } = JSON.parse(String(init?.body))
    sent.push(name)
    // `b` fails until `c` was sent, so it can succeed in the second round alone.
    if (name === 'b' && !sent.includes('c')) throw new TypeError('Failed to fetch')
    return Response.json({ url: `/media/${name}.png` })
  })
  const photos = ['a', 'b', 'c'].map((name) => new File([name], `${name}.png`, { type: 'image/png' }))

  let upload: PhotoUpload | undefined
  void uploadPhotos(photos).then((done) => {
    upload = done
  })
  while (!upload) {
    await vi.advanceTimersByTimeAsync(1000)
    await new Promise(requestAnimationFrame)
  }

  expect(upload).toEqual({ urls: ['/media/a.png', '/media/b.png', '/media/c.png'], failed: [] })
})
