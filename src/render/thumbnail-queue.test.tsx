/*
 * Checks the render queue and thumbnail cache in real time, with real canvases, and then the
 * trimming of logos. Queue and cache live in their module, so what one test stores is still there
 * for the next: cache keys must differ between tests, and every render that was started has to be
 * finished.
 */
import { expect, test, vi } from 'vitest'
import { cachedThumbnail, queueThumbnailRender, storeThumbnail } from './thumbnail-queue.ts'
import { trimmedLogoUrl } from './trimmed-logo.ts'

test('two renders run at a time, in their order, and a failed one makes room for the next', async () => {
  const started: number[] = []
  const finish: (() => void)[] = []
  const results = [0, 1, 2, 3].map((task) =>
    queueThumbnailRender(async () => {
      started.push(task)
      if (task === 1) throw new Error('No picture')
      await new Promise<void>((resolve) => finish.push(resolve))
      return task
    }),
  )
  expect(started, 'nothing starts inside the call').toEqual([])
  // Task 1 throws before it adds a resolver, so `finish` holds those of tasks 0 and 2, in that
  // order.
  await expect(results[1]).rejects.toThrow('No picture')
  await vi.waitFor(() => expect(started).toEqual([0, 1, 2]))
  // Tasks 0 and 2 now hold both places; the wait gives task 3 time to show up if it were let in
  // too early.
  await new Promise((resolve) => setTimeout(resolve, 100))
  expect(started).toEqual([0, 1, 2])
  finish[0]!()
  await vi.waitFor(() => expect(started).toEqual([0, 1, 2, 3]))
  // Resolving task 0 a second time does nothing, as a promise settles once.
  for (const resolve of finish) resolve()
  expect(await Promise.all([results[0], results[2], results[3]])).toEqual([0, 2, 3])
})

test('the cache keeps what was used last and frees the pixels of the rest', () => {
  const source = new OffscreenCanvas(20, 25)
  source.getContext('2d')
  const first = storeThumbnail('first', source, 4, 5)!
  const second = storeThumbnail('second', source, 4, 5)!
  // With the two above this makes 48, the capacity without a coarse pointer: nothing is dropped
  // yet.
  for (let index = 0; index < 46; index++) storeThumbnail(`other ${index}`, source, 4, 5)
  // Reading moves `first` to the newest end, which leaves `second` as the oldest.
  expect(cachedThumbnail('first')).toBe(first)
  storeThumbnail('one too many', source, 4, 5)
  expect(cachedThumbnail('second')).toBeNull()
  expect(second.canvas.width).toBe(0)
  expect(cachedThumbnail('first')?.canvas.width).toBe(4)

  // Storing under a key in use releases the old canvas, even though `first` still refers to it.
  const replaced = storeThumbnail('first', source, 8, 10)
  expect([cachedThumbnail('first') === replaced, first.canvas.width]).toEqual([true, 0])
  expect(storeThumbnail('nothing', source, 0, 5)).toBeNull()
})

test('pictures of the slide that is typed on leave the small ones in the cache', () => {
  const source = new OffscreenCanvas(20, 25)
  source.getContext('2d')
  const small = storeThumbnail('small', source, 160, 200)
  // Wider than 640 pixels, these count as large, and only six of them stay: 54 to 59.
  for (let letter = 0; letter < 60; letter++) storeThumbnail(`typed ${letter}`, source, 1080, 1350)
  expect(cachedThumbnail('small')).toBe(small)
  expect(cachedThumbnail('typed 59')?.canvas.width).toBe(1080)
  expect(cachedThumbnail('typed 50')).toBeNull()
})

test('a logo on a white page is shown without its margin, any other as it is', async () => {
  const logo = (margin: number) => {
    const canvas = document.createElement('canvas')
    canvas.width = canvas.height = 100
    const ctx = canvas.getContext('2d')!
    ctx.fillStyle = '#ffffff'
    ctx.fillRect(0, 0, 100, 100)
    ctx.fillStyle = '#2340c8'
    ctx.fillRect(margin, margin, 100 - 2 * margin, 100 - 2 * margin)
    return canvas.toDataURL()
  }
  const trimmed = new Image()
  trimmed.src = await trimmedLogoUrl(logo(20))
  await trimmed.decode()
  // 100 pixels less a margin of 20 on both sides leave 60.
  expect(trimmed.naturalWidth).toBe(60)
  expect(await trimmedLogoUrl(logo(0))).toBe(logo(0))
  expect(await trimmedLogoUrl('/gone.png')).toBe('/gone.png')
})
