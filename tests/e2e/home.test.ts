import { afterAll, beforeAll, expect, test } from 'vitest'
import { closeBrowser, openPage } from '../support/open-page.ts'
import { chooseText } from '../support/slide-fields.ts'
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
  expect(await alert.textContent()).toContain('Can’t reach Radarez on your computer')
  await page.getByRole('button', { name: 'Try again' }).click()
  const heading = await chooseText(page, 'Heading')
  expect((await heading.innerText()).replace('\n', ' ')).toBe('Red flags that were green')
  const { body } = await service.request('/api/state')
  expect(body.drafts).toHaveLength(1)
})

test('the start field makes a slideshow of an idea, and says which links it cannot open', async () => {
  const { page, complaints } = await openPage(service.url)
  const field = page.getByRole('textbox', { name: 'TikTok link, niche or idea' })
  await field.fill('https://www.tiktok.com/@loma/video/7301234567890123456')
  await page.keyboard.press('Enter')
  await page.getByText('That’s a video.').waitFor()

  const idea = 'why I stopped checking my phone before nine'
  await field.fill(idea)
  await page.keyboard.press('Enter')
  const about = page.getByRole('textbox', { name: 'What is your slideshow about?' })
  await expect.poll(() => about.inputValue()).toBe(idea)
  await page.keyboard.type(' o’clock')
  expect(await about.inputValue()).toBe(`${idea} o’clock`)
  // What is pasted may be a whole story.
  await page.keyboard.insertText(' and slept well'.repeat(40))
  await page.getByText('Your idea can be up to 500 characters.').waitFor()
  expect(complaints).toEqual([])
})

test('an idea becomes a finished note without any AI, with room for a photo below the text', async () => {
  const { page, complaints } = await openPage(service.url)
  await page.getByRole('textbox', { name: 'TikTok link, niche or idea' }).fill('Why cold plunges work')
  await page.keyboard.press('Enter')
  await page.getByRole('radio', { name: 'Note' }).first().click()
  await page.getByRole('button', { name: /^Adjust/ }).click()
  await page.getByRole('button', { name: /^Create without AI/ }).click()
  const slides = async () => {
    const { body } = await service.request('/api/state')
    return body.drafts.find(({ idea }: { idea?: string }) => idea === 'Why cold plunges work')?.slides
  }
  await chooseText(page, 'Heading')
  await expect.poll(async () => (await slides())?.length).toBe(5)
  for (const { title, body } of await slides()) expect([title, body]).not.toContain('')

  await page.getByRole('button', { name: 'Image', exact: true }).last().click()
  await page.getByRole('button', { name: 'Replace', exact: true }).click()
  await page.locator('input[type=file]').setInputFiles('public/ui/starter/food-1.jpg')
  await expect.poll(async () => (await slides())[0].design.imagePlacement).toBe('bottom')
  expect(complaints).toEqual([])
})
