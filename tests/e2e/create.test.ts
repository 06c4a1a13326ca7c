import { afterAll, expect, test } from 'vitest'
import { closeBrowser, openPage } from '../support/open-page.ts'
import { type RunningService, startService } from '../support/start-service.ts'

let service: RunningService | undefined
afterAll(async () => {
  await closeBrowser()
  await service?.stop()
})

test('an approved storyboard is built as it reads, though the service dies and the window is reloaded', async () => {
  const slowPictures = { RADAREZ_REMIX_STUB_DELAY_MS: '3000' }
  service = await startService({ env: slowPictures })
  const { url, data } = service
  const { page } = await openPage(url, { locale: 'de', width: 900, height: 600 })

  await page
    .getByRole('textbox', { name: 'TikTok-Link, Nische oder Idee' })
    .fill('Fünf ruhige Gewohnheiten am Morgen')
  await page.keyboard.press('Enter')
  await page.getByRole('button', { name: 'Storyboard planen' }).click()
  await page
    .getByRole('textbox', { name: /Slide 2/ })
    .first()
    .fill('Das Handy bleibt im Flur')
  await page.getByRole('button', { name: 'Freigeben und bauen' }).click()
  await page.getByRole('heading', { name: /Bilder/ }).waitFor()

  await service.kill()
  service = await startService({ data, env: { PORT: new URL(url).port } })
  await page.reload()
  await page.getByRole('button', { name: 'Slide 2' }).first().waitFor()

  const draft = async () => (await service?.request('/api/state'))?.body.drafts[0]
  await expect
    .poll(async () => (await draft())?.slides?.every(({ image }: { image?: string }) => image))
    .toBe(true)
  expect((await draft()).slides[1].title).toBe('Das Handy bleibt im Flur')
})
