/*
 * Runs the slide store on a temporary media folder with a fake download that notes each address.
 * One address fails and one hangs until a test lets it go, which covers lost and slow pictures
 * without a network.
 */
import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { basename, join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { createDownloadPool, createSlideFiles, type SlideFiles } from './slide-files.ts'

let data: string
let slides: SlideFiles
let downloads: string[]
const unavailable = 'https://cdn/gone'
const silent = 'https://cdn/silent'
let arrive: () => void
beforeEach(async () => {
  data = await mkdtemp(join(tmpdir(), 'radarez-slides-'))
  await mkdir(join(data, 'media'))
  downloads = []
  const write = (name: string, bytes: Buffer | string) => writeFile(join(data, 'media', name), bytes)
  slides = createSlideFiles({
    data,
    media: () => ({
      store: { write },
      async download(address) {
        downloads.push(address)
        if (address === unavailable) throw new Error('404')
        if (address === silent) await new Promise<void>((resolve) => (arrive = resolve))
        return { bytes: Buffer.from('picture'), ext: '.webp' }
      },
    }),
  })
  await write('12345678-2.png', 'captured')
  await write('12345678-discovery-preview.jpg', 'card')
})
afterEach(() => rm(data, { recursive: true, force: true }))

/**
 * Slides count from 1: the first can't be fetched, the second is already on disk, the third
 * downloads at once, and the last two hang.
 */
const post = {
  id: '12345678',
  slides: [unavailable, 'https://cdn/2', 'https://cdn/3', silent, silent],
  discoveryPreview: { index: 1, url: '/media/12345678-discovery-preview.jpg' },
}
const nameOf = async (slide: number) => basename((await slides.file(post, slide))?.path ?? '')

test('a slide is fetched once, however many ask for it, and kept', async () => {
  expect(await Promise.all([nameOf(3), nameOf(3)])).toEqual(['12345678-3.webp', '12345678-3.webp'])
  expect(await nameOf(3)).toBe('12345678-3.webp')
  expect(downloads).toEqual(['https://cdn/3'])
})

test('what a capture has stored needs no download, and a lost cover shows the picture of the search', async () => {
  expect(await nameOf(2)).toBe('12345678-2.png')
  // The download fails, so the preview steps in, which it does for slide 1 alone. Slide 6 has no
  // address and stays empty.
  expect(await nameOf(1)).toBe('12345678-discovery-preview.jpg')
  expect(await nameOf(6)).toBe('')
  expect(downloads).toEqual([unavailable])
})

test('a picture that doesn’t come holds up no card, and is there for the next one that asks', async () => {
  expect(await Promise.all([nameOf(4), nameOf(2)])).toEqual(['', '12345678-2.png'])
  // The search went on after the card got its empty answer. Storing takes a moment, hence the
  // poll.
  arrive()
  await expect.poll(() => nameOf(4)).toBe('12345678-4.webp')
})

test('what is on screen goes ahead of what is only prepared', async () => {
  const limited = createDownloadPool(1)
  const order: string[] = []
  const fetchSlide = (name: string, background?: boolean) =>
    limited(async () => order.push(name), { background })
  // With one place, the first download starts at once and the rest queue up. Both cards are put in
  // before the background one, though it came earlier.
  await Promise.all([
    fetchSlide('running'),
    fetchSlide('later', true),
    fetchSlide('card 1'),
    fetchSlide('card 2'),
  ])
  expect(order).toEqual(['running', 'card 1', 'card 2', 'later'])
})
