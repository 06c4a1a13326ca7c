import { BaseWindow, WebContentsView } from 'electron'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { openStandin } from '../../tests/support/open-standin.ts'
import { type PlatformPages, startPlatformPages } from '../../tests/support/platform-pages.ts'
import type { PicturePicker } from '../parts.ts'
import { program } from '../standin/program.ts'
import { windows } from '../standin/views.ts'
import { createPinterestPicker } from './pinterest-picker.ts'

openStandin()

/** Shows three more pins whenever its visitor has scrolled. */
const page = `<body style="height: 30000px"><script>
  let next = 900001
  function more() {
    for (const end = next + 3; next < end; next++) {
      document.body.insertAdjacentHTML('beforeend', '<a href="/pin/' + next + '/">' +
        '<img src="https://i.pinimg.com/236x/1/2/3/' + next + '.jpg" alt="Tee" width="236" height="300"></a>')
    }
  }
  more()
  addEventListener('scroll', more)
</script>`

/** The same on a slow connection. */
const slowPage = page
  .replace('  more()\n  addEvent', '  setTimeout(more, 500)\n  addEvent')
  .replace("'scroll', more", "'scroll', () => setTimeout(more, 500)")

let platforms: PlatformPages
let owner: BaseWindow
let pictures: PicturePicker
let partition = 'persist:main'

beforeAll(async () => {
  platforms = await startPlatformPages(['www.pinterest.com', 'pin.it', 'api.pinterest.com'], (host, path) => {
    if (host === 'pin.it') return { location: `https://api.pinterest.com/url_shortener${path}/redirect/` }
    if (host === 'api.pinterest.com') {
      return {
        location: `https://www.pinterest.com/${path.includes('board') ? 'loma/tee' : 'pin/900001'}/?sender=1`,
      }
    }
    if (path.includes('offline')) return { breaksOff: true }
    if (path.includes('slow')) return slowPage
    return path.includes('wall') ? '<div role="dialog"><input type="password"></div>' : page
  })
  program.switches.push(...platforms.switches)
  owner = new BaseWindow({ show: false })
  // The program knows its own agent since its first page.
  await new WebContentsView().webContents.loadURL('about:blank')
  pictures = createPinterestPicker({ owner, partition: async () => partition, settleMs: 200 })
})
afterAll(() => platforms.close())

const search = async (changes: Partial<Parameters<PicturePicker['search']>[0]> = {}) => {
  const request = { query: 'tee', boardUrl: '', page: 0, workspaceId: 'main' }
  const { pins, ...rest } = await pictures.search({ ...request, ...changes })
  return { ids: pins.map(({ id }) => Number(id) - 900_000), ...rest }
}

test('each request shows the next pictures of the same page', async () => {
  const answers = await Promise.all([search(), search({ page: 1 }), search({ page: 9 })])
  expect(answers).toEqual([
    { ids: [1, 2, 3], needsLogin: false, limited: false, more: true },
    { ids: [4, 5, 6], needsLogin: false, limited: false, more: true },
    { ids: [7, 8, 9], needsLogin: false, limited: false, more: false },
  ])
  expect(platforms.requests).toEqual(['www.pinterest.com/search/pins/?q=tee'])
})

test('a board starts at its first screen, and a refusal holds up nothing', async () => {
  const refused = search({ boardUrl: 'https://www.pinterest.com/pin/900001/' })
  const board = search({ boardUrl: 'https://www.pinterest.de/loma/tee/', page: 3 })
  await expect(refused).rejects.toThrow('Das ist kein Pinterest-Board-Link.')
  expect(await board).toMatchObject({ ids: [1, 2, 3] })
  expect(await search({ query: 'wall' })).toEqual({ ids: [], needsLogin: true, limited: false, more: false })
})

test('the short link that Pinterest copies shows its board, as often as it is scrolled', async () => {
  const boardUrl = 'https://pin.it/board1'
  expect(await search({ boardUrl })).toMatchObject({ ids: [1, 2, 3] })
  expect(await search({ boardUrl, page: 1 })).toMatchObject({ ids: [4, 5, 6] })
  await expect(search({ boardUrl: 'https://pin.it/one' })).rejects.toThrow('kein Pinterest-Board-Link')
})

test('pictures that come late are waited for, also further down', async () => {
  expect(await search({ query: 'slow' })).toMatchObject({ ids: [1, 2, 3], more: true })
  expect(await search({ query: 'slow', page: 1 })).toMatchObject({ ids: [4, 5, 6], more: true })
})

test('whoever has no connection reads that, and nothing that a browser says of it', async () => {
  await expect(search({ query: 'offline' })).rejects.toThrow(/^Pinterest ist gerade nicht erreichbar/)
  expect(await search()).toMatchObject({ ids: [1, 2, 3] })
})

test('once nobody looks for pictures any more, the page is closed, and comes back for the next search', async () => {
  const before = windows.size
  const own = createPinterestPicker({ owner, partition: async () => partition, settleMs: 10, keptMs: 50 })
  const request = { query: 'tee', boardUrl: '', page: 0, workspaceId: 'main' }
  await Promise.all([own.search(request), own.search({ ...request, page: 1 })])
  await expect.poll(() => windows.size).toBe(before)
  expect((await own.search({ ...request, page: 2 })).pins).toHaveLength(3)
  await expect.poll(() => windows.size).toBe(before)
})

test('another brand looks with its own sign-in, and nothing outlives the program', async () => {
  partition = 'persist:kiln'
  expect(await search({ page: 1 })).toMatchObject({ ids: [1, 2, 3] })
  expect(windows.size).toBe(2)
  const waiting = search({ page: 2 })
  owner.close()
  await expect(waiting).rejects.toThrow()
  expect(windows.size).toBe(0)
})
