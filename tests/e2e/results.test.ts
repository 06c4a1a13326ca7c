import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { openDocumentStore } from '../../server/core/document-store.ts'
import { closeBrowser, openPage } from '../support/open-page.ts'
import { fillWithResults } from '../support/posted-results.ts'
import { type RunningService, startService } from '../support/start-service.ts'

const data = mkdtempSync(join(tmpdir(), 'radarez-results-'))
let service: RunningService

beforeAll(async () => {
  const store = openDocumentStore({ file: join(data, 'library.sqlite') })
  fillWithResults(store, { posts: 120 })
  store.close()
  service = await startService({ data })
})
afterAll(async () => {
  await closeBrowser()
  await service.stop()
  rmSync(data, { recursive: true, force: true })
})

test('somebody reads how it went, by keyboard too, and takes the posts into a spreadsheet', async () => {
  const { page, complaints } = await openPage(`${service.url}/#results`)
  await page.getByRole('heading', { name: 'What works' }).waitFor()
  await page
    .getByText('More views than in the 28 days before.')
    .or(page.getByText(/views .* days before/))
    .first()
    .waitFor()

  const chart = page.getByRole('group', { name: /^Views per post/ })
  await chart.locator('[tabindex="0"]').focus()
  await page.keyboard.press('Home')
  const first = await page.getByRole('tooltip').textContent()
  await page.keyboard.press('ArrowRight')
  await expect.poll(() => page.getByRole('tooltip').textContent()).not.toBe(first)
  // New numbers come while somebody reads, and leave them where they are.
  const isRead = page.waitForResponse((response) => response.url().includes('/api/results?'))
  await page.evaluate(() => document.dispatchEvent(new Event('visibilitychange')))
  await (await isRead).finished()
  await page.keyboard.press('ArrowLeft')
  await expect.poll(() => page.getByRole('tooltip').textContent()).toBe(first)

  await page.getByRole('radio', { name: 'All', exact: true }).check()
  const posts = page.getByRole('heading', { name: /^All posts/ })
  await expect.poll(() => posts.textContent()).toBe('All posts 120')
  await page.getByRole('combobox', { name: 'Channel' }).selectOption('instagram')
  await expect.poll(() => posts.textContent()).toBe('All posts 48')

  await page.getByRole('button', { name: 'Likes' }).press('Enter')
  const likes = await page
    .locator('tbody tr td:nth-child(3)')
    .evaluateAll((cells) => cells.map((cell) => Number((cell as HTMLElement).title.replaceAll(',', ''))))
  expect(likes).toEqual(likes.toSorted((a, b) => b - a))

  const download = page.waitForEvent('download')
  await page.getByRole('button', { name: 'Filters' }).press('Enter')
  await page.keyboard.press('ArrowDown')
  await page.getByRole('menuitem', { name: 'Export 48 posts as CSV' }).press('Enter')
  const file = await download
  expect(file.suggestedFilename()).toMatch(/^radarez-results-[\d-]+-all-instagram\.csv$/)
  const text = readFileSync(await file.path(), 'utf8')
  const rows = text.split('\r\n')
  expect(rows).toHaveLength(50)
  expect(rows[0]).toMatch(/^\uFEFFpublished_at,platform,account,/)
  expect(rows[1]).toContain(",Instagram,'@loma.mornings,radarez,")
  expect(complaints).toEqual([])
})

test('the send history leads to a post among all others, whatever was filtered', async () => {
  const { page } = await openPage(`${service.url}/#published-library`)
  const numbers = page.getByRole('group', { name: 'Numbers from Results' })
  // Rows further down are drawn as one comes near.
  const draw = async () => {
    await numbers.last().scrollIntoViewIfNeeded()
    return numbers.count()
  }
  await expect.poll(draw).toBeGreaterThan(70)
  await numbers.nth(70).getByRole('link', { name: 'Show in Results' }).press('Enter')
  const row = page.locator('tr[aria-current]')
  await row.waitFor()
  await expect.poll(() => row.evaluate((element) => element === document.activeElement)).toBe(true)
  expect(new URL(page.url()).hash).toBe('#results')
})

test('whoever replaced an account is led to the accounts from what no longer fits', async () => {
  const { page } = await openPage(service.url)
  const mismatch = { instagram: { status: 'account-mismatch' } }
  await page.route('**/api/results/refresh', (route) => route.fulfill({ json: { results: mismatch } }))
  await page.getByRole('button', { name: 'Results' }).click()
  const banner = page.getByRole('alert').filter({ hasText: 'Instagram: Account profile does not match' })
  await banner.getByRole('link').click()
  await page.getByRole('heading', { name: 'Channels' }).first().waitFor()
})

test('more of a post without words begins with an empty idea, and the one that was begun comes back', async () => {
  const store = openDocumentStore({ file: join(data, 'library.sqlite') })
  const completedAt = new Date().toISOString()
  const url = 'https://www.tiktok.com/@loma.mornings/photo/7399999999999999999'
  store.put('publication', {
    ...store.get('publication', 'posted-0'),
    id: 'wordless',
    title: '',
    manifest: { slides: [{ title: '' }] },
    channels: { tiktok: { status: 'published', confirmation: 'verified-post', url, completedAt } },
  })
  store.close()
  const { page } = await openPage(`${service.url}/#studio`)
  const idea = page.getByRole('textbox', { name: 'What is your slideshow about?' })
  await idea.fill('Tea for rainy days')
  await page.goto(`${service.url}/#results`)
  const row = page.getByRole('row', { name: 'Untitled post' })
  await row.getByRole('button', { name: 'More like this' }).click()
  await expect.poll(() => idea.inputValue()).toBe('')
  await page.goto(`${service.url}/#results`)
  await page.getByRole('button', { name: 'New slideshow' }).first().click()
  await expect.poll(() => idea.inputValue()).toBe('Tea for rainy days')
})

test('whoever has connected TikTok and has no numbers yet is asked to connect nothing', async () => {
  const { body } = await service.request('/api/workspaces', { body: { name: 'Loom' } })
  const { id } = body.workspace
  const addProgram = (activeId: string) => {
    localStorage.setItem('dividaro:open-workspaces', JSON.stringify({ activeId, openIds: [activeId] }))
    const profiles = [{ id: 'own', platform: 'tiktok', workspaceId: activeId, expectedHandle: 'loom' }]
    // Since the program was started, nobody has looked whether it is signed in.
    const vazuvedDesktop = {
      listAccountProfiles: async () => ({ profiles }),
      inspectAccountProfile: async () => ({}),
      syncTikTokStudio: async () => ({ results: [{ profileId: 'own', status: 'empty' }] }),
    }
    Object.assign(window, { vazuvedDesktop })
  }
  const { page } = await openPage(`${service.url}/#results`, {
    prepare: (page) => page.addInitScript(addProgram, id),
  })
  const sync = page.getByRole('button', { name: 'Sync all' })
  await sync.waitFor()
  expect(await page.getByRole('link', { name: 'Connect channels' }).count()).toBe(0)

  // Once that was done, it isn't asked for again, also after a look at another page.
  await sync.click()
  const answer = page.getByText('The platforms do not provide views for these posts yet.')
  await answer.waitFor()
  await page.getByRole('button', { name: 'Home', exact: true }).click()
  await answer.waitFor({ state: 'detached' })
  await page.getByRole('button', { name: 'Results', exact: true }).click()
  await page.getByText('No numbers yet').waitFor()
  expect(await sync.count()).toBe(0)
})

/** Shows the results of a brand that has nothing yet. */
async function openNewBrand(name: string) {
  const { body } = await service.request('/api/workspaces', { body: { name } })
  const { id } = body.workspace
  const openBrand = (activeId: string) =>
    localStorage.setItem('dividaro:open-workspaces', JSON.stringify({ activeId, openIds: [activeId] }))
  const { page } = await openPage(`${service.url}/#results`, {
    desktop: true,
    prepare: (page) => page.addInitScript(openBrand, id),
  })
  return { id, page }
}

test('numbers that arrive after all end the request to connect a channel first', async () => {
  const { id, page } = await openNewBrand('Kiln')
  await page.getByRole('button', { name: 'Refresh' }).click()
  const request = page.getByText('First connect TikTok')
  await request.waitFor()
  const platformId = '7399999999999999991'
  const url = `https://www.tiktok.com/@kiln/photo/${platformId}`
  const rows = [{ platformId, url, caption: 'A vase', publishedAt: new Date().toISOString(), views: 40 }]
  await service.request('/api/results/tiktok-studio', { workspace: id, body: { handle: 'kiln', rows } })
  await page.evaluate(() => document.dispatchEvent(new Event('visibilitychange')))
  await page.getByText('A vase').waitFor()
  expect(await request.count()).toBe(0)
  expect(await page.getByText('TikTok · not connected').count()).toBe(0)

  // A post is sent while newer numbers are fetched.
  await page.route('**/api/results/sync', async (route) => {
    const isRead = page.waitForResponse((response) => response.url().includes('/api/results?'))
    await page.evaluate(() => window.dispatchEvent(new Event('radarez:publication-updated')))
    await isRead
    rows[0]!.views = 70
    await service.request('/api/results/tiktok-studio', { workspace: id, body: { handle: 'kiln', rows } })
    await route.continue()
  })
  const refresh = page.getByRole('button', { name: 'Refresh' })
  await refresh.click()
  await refresh.waitFor()
  await page.getByRole('cell', { name: '70' }).waitFor({ timeout: 5000 })
})

test('a channel is offered its own best time, also where another has better ones', async () => {
  const { page } = await openPage(service.url)
  await page.route('**/api/results?*', async (route) => {
    const response = await route.fetch()
    const state = await response.json()
    const { tiktok, instagram } = state.bestTimesByChannel
    // The posts lie so many hours back. At some times of the day, its best time is one that it has already.
    instagram.slots[0].hour = 7
    await route.fulfill({
      response,
      json: { ...state, bestTimes: { ...state.bestTimes, slots: tiktok.slots } },
    })
  })
  await page.getByRole('button', { name: 'Plan', exact: true }).click()
  await page.getByRole('button', { name: /^Instagram/ }).click()
  await page.getByRole('button', { name: /^Use best time/ }).waitFor()
})

test('whoever looks for TikTok’s numbers without an account there is led to connect one', async () => {
  const { page } = await openNewBrand('Fern')
  await page.getByRole('combobox', { name: 'Channel' }).selectOption('tiktok')
  await page.getByText("TikTok isn't connected").waitFor()
  await page.getByRole('link', { name: 'Connect channels' }).waitFor()
})
