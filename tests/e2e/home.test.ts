import { afterAll, beforeAll, expect, test } from 'vitest'
import { closeBrowser, openPage } from '../support/open-page.ts'
import { type RunningService, startService } from '../support/start-service.ts'

let service: RunningService

beforeAll(async () => {
  service = await startService()
})
afterAll(async () => {
  await closeBrowser()
  await service.stop()
})

test('someone who never posted opens a finished slideshow, also after a failed try', async () => {
  const { page } = await openPage(service.url)
  await page.getByRole('radio', { name: 'Relationships' }).click()
  await page.route('**/api/starter-templates/use', (route) => route.abort(), { times: 1 })
  await page.getByRole('button', { name: 'Open Red flags that turned green' }).click()
  const alert = page.getByRole('alert')
  await alert.getByText('Your drafts are safe.').waitFor()
  expect(await alert.textContent()).toContain('Can’t reach Radarez on your Mac')
  await page.getByRole('button', { name: 'Try again' }).click()
  const heading = page.getByRole('textbox', { name: 'Heading' })
  expect((await heading.inputValue()).replace('\n', ' ')).toBe('Red flags that were green')
  const { body } = await service.request('/api/state')
  expect(body.drafts).toHaveLength(1)
})

test('the start field leads a niche, an idea and a link to where they belong', async () => {
  const { page, complaints } = await openPage(service.url)
  const field = page.getByRole('textbox', { name: 'TikTok link, niche or idea' })
  const heading = page.getByRole('heading', { level: 1 })

  await field.fill('https://vm.tiktok.com/ZGe123/')
  await page.keyboard.press('Enter')
  await page.getByText("Short links don't work yet").waitFor()

  await field.fill('cold plunges')
  await page.getByRole('button', { name: 'Search', exact: true }).last().click()
  await expect.poll(() => heading.textContent()).toBe('Discover')
  expect(await page.evaluate(() => sessionStorage.getItem('radarez:template-query'))).toBe('cold plunges')

  await page.getByRole('button', { name: 'Home', exact: true }).click()
  await field.fill('why I stopped checking my phone before nine')
  await page.keyboard.press('Enter')
  const about = page.getByRole('textbox', { name: 'What is your slideshow about?' })
  expect(await about.inputValue()).toBe('why I stopped checking my phone before nine')
  expect(complaints).toEqual([])
})
