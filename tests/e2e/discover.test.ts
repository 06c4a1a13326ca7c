import { join } from 'node:path'
import type { Page } from 'playwright'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { openDocumentStore } from '../../server/core/document-store.ts'
import { saveCapturedPosts } from '../support/captured-posts.ts'
import { closeBrowser, openPage } from '../support/open-page.ts'
import { type RunningService, startService } from '../support/start-service.ts'

let service: RunningService

beforeAll(async () => {
  service = await startService({ env: { RADAREZ_CREATE_STUB: '1', RADAREZ_REMIX_STUB: '1' } })
  const store = openDocumentStore({ file: join(service.data, 'library.sqlite') })
  await saveCapturedPosts({ store, data: service.data }, 60)
})
afterAll(async () => {
  await closeBrowser()
  await service.stop()
})

const cards = (page: Page) => page.getByRole('article')

test('from a niche on the start page to a version of one’s own', async () => {
  const { page, complaints } = await openPage(service.url)
  await page.getByRole('textbox', { name: 'TikTok link, niche or idea' }).fill('morning routine')
  await page.keyboard.press('Enter')

  await page.getByText('60 slideshows for “morning routine”').waitFor()
  await page.getByRole('checkbox', { name: /^Quote & reflection/ }).click()
  await page.getByText('6 slideshows for “morning routine”').waitFor()

  const card = cards(page).filter({ hasText: 'Daily reminder' }).first()
  await card.getByRole('button', { name: 'Bookmark' }).click()
  await card.getByRole('button', { name: 'Next slide' }).click()
  await card.getByRole('button', { name: /Slide 2 of/ }).click()
  const post = page.getByRole('dialog')
  await post.getByText('@paperbirds').waitFor()
  await post.getByRole('button', { name: 'Saved' }).waitFor()
  await page.keyboard.press('Escape')

  await card.getByRole('button', { name: 'Make my version' }).click()
  await page
    .getByRole('dialog')
    .getByRole('button', { name: /^Create/ })
    .click()
  await expect
    .poll(
      async () => {
        const { body } = await service.request('/api/state')
        return body.drafts.length
      },
      { timeout: 60_000 },
    )
    .toBe(1)
  expect(complaints).toEqual([])
})
