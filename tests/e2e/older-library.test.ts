import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { openDocumentStore } from '../../server/core/document-store.ts'
import { closeBrowser, openPage } from '../support/open-page.ts'
import { type RunningService, startService } from '../support/start-service.ts'

let data: string
let service: RunningService

/** As the first versions stored them: without a brand, a date, or slides that know how they look. */
function fillAsLongAgo(): void {
  const store = openDocumentStore({ file: join(data, 'library.sqlite') })
  store.put('workspace', { id: 'main', name: 'Loma', brand: 'Loma', benefit: '', language: 'en' })
  for (const theme of ['paper', 'blue', 'dark']) {
    const slides = [{ title: `Five ${theme} habits`, body: 'One a day' }, { title: 'And then' }]
    store.put('draft', { id: `old-${theme}`, title: `Five ${theme} habits`, slides, theme, language: 'en' })
  }
  store.put('draft', { id: 'old-idea', title: 'Habits of early birds', language: 'en' })
  const scheduledAt = new Date(Date.now() + 3_600_000).toISOString()
  const post = {
    draftId: 'old-blue',
    status: 'scheduled',
    scheduledAt,
    channels: { tiktok: { status: 'ready' } },
  }
  store.put('publication', { id: 'old-post', ...post })
  const job = { publicationId: 'old-post', workspaceId: 'main', state: 'scheduled', slotAt: scheduledAt }
  store.put('schedule-job', { id: 'old-time', ...job })
  store.close()
}

beforeAll(async () => {
  data = await mkdtemp(join(tmpdir(), 'radarez-older-'))
  fillAsLongAgo()
  service = await startService({ data })
})
afterAll(async () => {
  await closeBrowser()
  await service.stop()
  await rm(data, { recursive: true, force: true })
})

test('a slideshow of the first versions is listed, opens, and takes edits', async () => {
  const { page, complaints } = await openPage(`${service.url}/#library`)
  await page.getByRole('button', { name: 'Five blue habits', exact: true }).click()
  await page.getByRole('textbox', { name: 'Heading' }).fill('Six blue habits')
  const stored = async () => (await service.request('/api/drafts/old-blue')).body.slides[0].title
  await expect.poll(stored).toBe('Six blue habits')
  expect(complaints).toEqual([])
})

test('a slideshow that was stored without slides opens with its idea', async () => {
  const { page, complaints } = await openPage(`${service.url}/#library`)
  await page.getByRole('button', { name: 'Habits of early birds', exact: true }).click()
  const idea = page.getByRole('textbox', { name: 'What is your slideshow about?' })
  await expect.poll(() => idea.inputValue()).toBe('Habits of early birds')
  expect(complaints).toEqual([])
})

test('a planned post that has no history yet keeps neither the list of posts nor the others from going out', async () => {
  const { body } = await service.request('/api/publications')
  expect(body.publications).toMatchObject([{ id: 'old-post', status: 'scheduled' }])
  const claim = { runnerId: 'desktop', isFree: true, allWorkspaces: true }
  expect((await service.request('/api/schedule/claim', { body: claim })).body).toMatchObject({ job: null })
})
