import { afterAll, expect, test } from 'vitest'
import type { JsonRecord } from '../../src/models/core/json.ts'
import { projectFromSlides } from '../../src/models/video/project-reconcile.ts'
import { closeBrowser, newProfile, openPage } from '../support/open-page.ts'
import { startService } from '../support/start-service.ts'

afterAll(closeBrowser)

test('an edit survives the service being away, and the window being closed meanwhile', async () => {
  const first = await startService()
  const address = { env: { PORT: new URL(first.url).port }, data: first.data }
  await first.request('/api/drafts', { body: { title: 'Tea', slides: [{ title: 'Tea', body: '' }] } })
  const profile = await newProfile()
  const { page } = await openPage(first.url, { profile })
  await page.getByRole('button', { name: 'Tea' }).click()
  const title = page.getByRole('textbox', { name: 'Heading' })
  await title.fill('Green tea')
  await page.getByText('Saved', { exact: true }).waitFor()

  await first.kill()
  await title.fill('Green tea at dawn')
  await page.getByRole('button', { name: 'Offline – will save' }).waitFor()
  await page.close({ runBeforeUnload: true })

  const second = await startService(address)
  const { page: reopened } = await openPage(second.url, { profile })
  await reopened.getByRole('heading', { level: 1 }).waitFor()
  const storedTitles = async () => {
    const { body } = await second.request('/api/state')
    return body.drafts.map(({ slides }: { slides: { title: string }[] }) => slides[0]?.title)
  }
  await expect.poll(storedTitles).toEqual(['Green tea at dawn'])
  await second.stop()
})

test('an edit made while the service was away is saved once it is back, although another brand is open', async () => {
  const first = await startService()
  const address = { env: { PORT: new URL(first.url).port }, data: first.data }
  await first.request('/api/workspaces', { body: { name: 'Seaside' } })
  await first.request('/api/drafts', { body: { title: 'Tea', slides: [{ title: 'Tea', body: '' }] } })
  const { page } = await openPage(first.url, { desktop: true })
  await page.getByRole('button', { name: 'Tea' }).click()
  const heading = page.getByRole('textbox', { name: 'Heading' })
  await heading.waitFor()
  await first.kill()
  await heading.fill('Green tea')
  await page.getByRole('navigation', { name: 'Brands' }).getByRole('button').click()
  await page.getByRole('menuitemradio', { name: 'Seaside' }).click()
  await page.getByText('kept on this device').waitFor()

  const second = await startService(address)
  await page.getByRole('button', { name: 'Seaside' }).waitFor()
  await expect
    .poll(async () => (await second.request('/api/state')).body.drafts[0].slides[0].title)
    .toBe('Green tea')
  await second.stop()
})

test('what two windows type while the service is away comes together in one slideshow', async () => {
  const first = await startService()
  const address = { env: { PORT: new URL(first.url).port }, data: first.data }
  await first.request('/api/drafts', { body: { title: 'Tea', slides: [{ title: 'Tea', body: '' }] } })
  const profile = await newProfile()
  const pages = [await openPage(first.url, { profile }), await openPage(first.url, { profile })]
  const fields = ['Heading', 'Text'].map((name, index) =>
    pages[index]!.page.getByRole('textbox', { name, exact: true }),
  )
  for (const { page } of pages) await page.getByRole('button', { name: 'Tea' }).click()
  for (const field of fields) await field.waitFor()
  await first.kill()
  await fields[0]!.fill('Green tea')
  await fields[1]!.fill('At dawn')
  for (const { page } of pages) await page.getByRole('button', { name: 'Offline – will save' }).waitFor()

  const second = await startService(address)
  const stored = async () => {
    const { body } = await second.request('/api/state')
    return body.drafts.map(({ slides: [slide] }: { slides: JsonRecord[] }) => [slide?.title, slide?.body])
  }
  await expect.poll(stored).toEqual([['Green tea', 'At dawn']])
  const kept = () => pages[0]!.page.evaluate(() => localStorage.getItem('radarez:unsaved-drafts:v1'))
  await expect.poll(kept).toBe('[]')
  expect(await stored()).toHaveLength(1)
  await second.stop()
})

test('an edit made while the service was away never replaces what was saved since', async () => {
  const first = await startService()
  const address = { env: { PORT: new URL(first.url).port }, data: first.data }
  const { body: draft } = await first.request('/api/drafts', {
    body: { title: 'Tea', slides: [{ title: 'Tea', body: '', videoDurationSeconds: 7 }] },
  })
  const film = { project: projectFromSlides(draft.slides), baseRevision: 0 }
  await first.request(`/api/video-studio/project/${draft.id}`, { body: film })
  const profile = await newProfile()
  const { page } = await openPage(first.url, { profile })
  await page.getByRole('button', { name: 'Tea' }).click()
  const title = page.getByRole('textbox', { name: 'Heading' })
  await title.waitFor()
  await first.kill()
  await title.fill('Green tea')
  await page.getByRole('button', { name: 'Offline – will save' }).waitFor()
  await page.close({ runBeforeUnload: true })

  const second = await startService(address)
  await second.request('/api/drafts', { body: { ...draft, slides: [{ title: 'From the phone', body: '' }] } })
  await profile.addInitScript(() => {
    const kept = localStorage.getItem('radarez:unsaved-drafts:v1') ?? '[]'
    const entries = JSON.parse(kept).map((entry: { at: number }) => ({ ...entry, at: entry.at - 60_000 }))
    localStorage.setItem('radarez:unsaved-drafts:v1', JSON.stringify(entries))
  })
  await openPage(second.url, { profile })
  const storedTitles = async () => {
    const { body } = await second.request('/api/state')
    return body.drafts.map(({ slides }: { slides: { title: string }[] }) => slides[0]?.title).sort()
  }
  await expect.poll(storedTitles).toEqual(['From the phone', 'Green tea'])
  // Both have the film.
  const { drafts } = (await second.request('/api/state')).body
  for (const { id } of drafts) {
    const stored = () => second.request(`/api/video-studio/project/${id}`)
    await expect.poll(async () => (await stored()).body.project?.shots[0].durationMs).toBe(7000)
  }
  await second.stop()
})
