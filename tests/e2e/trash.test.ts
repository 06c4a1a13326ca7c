import type { Page, Route } from 'playwright'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { CONFIRMATIONS } from '../../src/models/publishing/confirmations.ts'
import { makePost } from '../support/make-post.ts'
import { closeBrowser, openPage } from '../support/open-page.ts'
import { type RunningService, startService } from '../support/start-service.ts'

let service: RunningService
beforeAll(async () => {
  service = await startService()
  for (const title of ['Green tea', 'Cold water']) {
    await service.request('/api/drafts', { body: { title, slides: [{ title, body: '' }] } })
  }
  for (let n = 0; n < 230; n++) {
    const { body } = await service.request('/api/drafts', {
      body: { title: `Old idea ${n}`, slides: [{ title: 'x', body: '' }] },
    })
    await service.request('/api/drafts/trash', { body: { id: body.id, trashed: true } })
  }
})
afterAll(async () => {
  await closeBrowser()
  await service.stop()
})

const open = (page: Page, title: string) => page.getByRole('button', { name: title, exact: true })
const inDialog = (page: Page, name: string) => page.getByRole('dialog').getByRole('button', { name })
const storedTitles = async () =>
  (await service.request('/api/state')).body.drafts.map(({ title }: { title: string }) => title)

test('whoever is refused something far down the page sees why', async () => {
  const { page } = await openPage(`${service.url}/#library`)
  await page.getByRole('radio', { name: 'Trash 230' }).check()
  const refusal = { status: 507, json: { error: 'There is no free space left.' } }
  await page.route('**/api/drafts/purge', (route) => route.fulfill(refusal))
  await page.getByRole('button', { name: 'Delete for good' }).last().click()
  await inDialog(page, 'Delete for good').click()
  const reason = page.getByRole('alert').filter({ hasText: 'no free space' })
  await page.getByRole('dialog').waitFor({ state: 'detached' })
  expect(await page.evaluate(() => window.scrollY)).toBeGreaterThan(200)
  expect((await reason.boundingBox())?.y).toBeGreaterThan(0)
})

test('a slideshow is thrown away, fetched back, and the trash is emptied for good', async () => {
  const { page, complaints } = await openPage(service.url)
  await page.getByRole('button', { name: 'All posts' }).click()
  await page.getByRole('searchbox', { name: 'Search posts' }).fill('GREEN')
  await open(page, 'Cold water').waitFor({ state: 'detached' })
  await page.getByRole('button', { name: 'More draft actions' }).click()
  await page.getByRole('menuitem', { name: 'Move to trash' }).click()
  await inDialog(page, 'Move to trash').click()
  await page.getByText('No matching drafts').waitFor()
  await page.getByRole('button', { name: 'Reset filters' }).click()
  await open(page, 'Cold water').waitFor()

  await page.getByRole('radio', { name: 'Trash 231' }).check()
  const thrown = page.getByRole('article').filter({ hasText: 'Green tea' }).locator('..')
  await thrown.getByRole('button', { name: 'Restore' }).click()
  // By keyboard one goes on with the next in the trash.
  await thrown.waitFor({ state: 'detached' })
  await expect
    .poll(() => page.evaluate(() => document.activeElement?.closest('article, li') !== null))
    .toBe(true)
  await page.getByRole('radio', { name: 'Drafts 2' }).check()
  await open(page, 'Green tea').waitFor()

  // Nothing that emptying would delete hides behind a search for something else.
  await page.getByRole('searchbox', { name: 'Search posts' }).fill('green')
  await page.getByRole('radio', { name: 'Trash 230' }).check()
  await page.getByText('Page 1 of 16').waitFor()
  await page.getByRole('button', { name: 'Empty trash' }).click()
  // What another window throws away meanwhile was not asked about.
  const { drafts } = (await service.request('/api/state')).body
  const { id } = drafts.find(({ title }: { title: string }) => title === 'Cold water')
  await service.request('/api/drafts/trash', { body: { id, trashed: true } })
  await page.getByText('Trash 231').waitFor()
  // One that is fetched back in that very moment stays, and keeps no other.
  const restored = drafts.find(({ title }: { title: string }) => title === 'Old idea 7')
  const fetchBack = { id: restored.id, trashed: false }
  await page.route(
    '**/api/drafts/purge',
    async (route) => {
      await service.request('/api/drafts/trash', { body: fetchBack })
      await route.continue()
    },
    { times: 1 },
  )
  await inDialog(page, 'Delete for good').click()
  await page.getByRole('radio', { name: 'Trash 1', exact: true }).waitFor()
  expect((await storedTitles()).sort()).toEqual(['Cold water', 'Green tea', 'Old idea 7'])

  // Whoever wants to plan a post is led to the slideshows, not into the trash where they were last.
  await page.getByRole('button', { name: 'Plan', exact: true }).click()
  await page.getByRole('button', { name: 'Schedule a post' }).click()
  await open(page, 'Green tea').waitFor()
  await page.evaluate(() => {
    location.hash = 'published-library'
  })
  await page.getByText('Nothing published yet').waitFor()
  await page.getByRole('radio', { name: 'Trash 1', exact: true }).check()
  await page.getByRole('button', { name: 'Restore' }).waitFor()
  expect(new Set(complaints)).toEqual(new Set([expect.stringContaining('409')]))
})

test('a post that another window removes for good holds up none of the others', async () => {
  const titles = [
    'How to keep tea',
    'How to brew green tea',
    'How to cool water down',
    'How to warm a tea cup',
  ]
  for (const title of titles) await makePost(service, title)
  const { publications } = (await service.request('/api/publications')).body
  const ids = publications.map(({ id }: { id: string }) => id)
  const { page: reader } = await openPage(`${service.url}/#published-library`)
  await reader.getByRole('button', { name: 'Details' }).first().click()
  await reader.locator('.result-page').getByText('How to warm a tea cup').first().waitFor()
  await service.request('/api/publications/trash', { body: { ids, trashed: true } })
  const { page } = await openPage(`${service.url}/#published-library`)
  await page.getByRole('button', { name: /^Trash/ }).click()
  // Whoever is about to remove them looks once more.
  await page.getByRole('button', { name: 'How to warm a tea cup', exact: true }).click()
  await page.locator('.result-page').getByRole('button', { name: 'Posts' }).click()
  await page.getByRole('checkbox', { name: 'Select all shown' }).check()
  // One of them was chosen by mistake. The others stay chosen.
  const kept = page.getByRole('listitem').filter({ hasText: 'How to keep tea' })
  await kept.getByRole('button', { name: 'Restore' }).click()
  await page.getByRole('button', { name: 'Permanently remove selection' }).click()
  // A second thought leaves them chosen, too.
  await inDialog(page, 'Cancel').click()
  await page.getByRole('dialog').waitFor({ state: 'detached' })
  await page.getByRole('button', { name: 'Permanently remove selection' }).click()
  // The dialog that was closed fades out for a moment.
  const asked = page.getByRole('dialog')
  await asked.getByText('3 local publications').waitFor()
  const purge = (id: string) =>
    service.request('/api/publications/purge', { body: { ids: [id], confirm: CONFIRMATIONS.purge } })
  await purge(ids[0])
  await asked.getByText('2 local publications').waitFor()
  await reader.getByText('This post no longer exists.').waitFor()
  const removeOne = async (route: Route) => {
    await purge(ids[1])
    await route.continue()
  }
  await page.route('**/api/publications/purge', removeOne, { times: 1 })
  await inDialog(page, 'Remove permanently').click()
  const storedIds = async () =>
    (await service.request('/api/publications')).body.publications.map(({ id }: { id: string }) => id)
  await expect.poll(storedIds).toEqual([ids[3]])
})

test('a slideshow that another window deletes for good while it is open can be kept', async () => {
  const { page } = await openPage(service.url)
  const { body: draft } = await service.request('/api/drafts', {
    body: { title: 'Long walks', slides: [{ title: 'Long walks', body: '' }] },
  })
  // The start page knows only the slideshows that were edited last, and none in the trash.
  await page.getByRole('button', { name: 'Open draft: Long walks' }).first().click()
  await page.getByText('Saved', { exact: true }).waitFor()
  await service.request('/api/drafts/trash', { body: { id: draft.id, trashed: true } })
  const inTrash = page.getByText("This draft is in the trash and can't be saved.")
  await inTrash.waitFor()
  // Whoever has closed the notice knows it, whatever is saved elsewhere from then on.
  await page.getByRole('button', { name: 'Dismiss notice' }).click()
  await page.getByRole('button', { name: 'Home', exact: true }).first().click()
  await service.request('/api/drafts', { body: { title: 'Short walks', slides: [{ title: 'Short walks' }] } })
  await page.getByRole('button', { name: 'Open draft: Short walks' }).waitFor()
  expect(await inTrash.count()).toBe(0)
  await service.request('/api/drafts/purge', { body: { ids: [draft.id], confirm: 'KMOVI_OLVBSBJ_VKDCBG' } })
  await page.getByText('This slideshow was permanently deleted elsewhere.').waitFor()
  expect(await storedTitles()).not.toContain('Long walks')
  await page.getByRole('button', { name: 'Keep', exact: true }).click()
  await expect.poll(storedTitles).toContain('Long walks')
  await page
    .getByText('This slideshow was permanently deleted elsewhere.', { exact: true })
    .waitFor({ state: 'detached' })
})
