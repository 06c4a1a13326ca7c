import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { BrandSettingsForm } from './BrandSettingsForm.tsx'

test('whoever describes the brand while its website is read can finish, and sees what the website would replace', async () => {
  const answer = Promise.withResolvers<Response>()
  vi.spyOn(window, 'fetch').mockImplementation(async (input) =>
    String(input).endsWith('analyze') ? answer.promise : Response.json({}),
  )
  const topics = ['Brot', 'Kuchen']
  const brand = { brand: 'Loma', topics, language: 'de', brandLanguage: 'de', contentLanguage: 'auto' }
  await render(<BrandSettingsForm brand={brand} onSave={async () => {}} />)
  await page.getByRole('textbox', { name: 'Website' }).fill('https://loma.example')
  await page.getByRole('button', { name: 'Analysieren' }).click()
  const description = page.getByRole('textbox', { name: 'Für wen und wie es klingt' })
  await description.click()
  await userEvent.keyboard('Für alle, ')
  answer.resolve(Response.json({ proposal: { benefit: 'Ein Laden.', topics: ['Tee'] } }))
  await new Promise((resolve) => setTimeout(resolve, 200))
  await userEvent.keyboard('die backen')
  await expect.element(description).toHaveValue('Für alle, die backen')
  await expect.element(page.getByText('Bisher: Für alle, die backen'), { timeout: 5000 }).toBeVisible()
  await expect.element(page.getByText('Bisher: Brot, Kuchen', { exact: true })).toBeVisible()
})

test('what a phone saves in a field that is being written joins what is typed there, also after a break', async () => {
  const saved = vi.fn(async () => {})
  const formWith = (topics: string[]) => {
    const brand = {
      brand: 'Loma',
      topics,
      language: 'de',
      brandLanguage: 'de',
      contentLanguage: 'auto',
    } as const
    return <BrandSettingsForm brand={brand} onSave={saved} />
  }
  const field = page.getByRole('textbox', { name: 'Themen' })
  const view = await render(formWith([]))
  await field.fill('To')
  await view.rerender(formWith(['Tee']))
  await userEvent.keyboard('rte')
  await expect.element(field).toHaveValue('Tee\nTorte')
  await view.unmount()

  const later = await render(formWith(['Tee', 'Eis']))
  await expect.element(field).toHaveValue('Eis\nTee\nTorte')
  // What was saved from here comes back while its owner writes on.
  saved.mockImplementation(async () => {
    await field.fill('Eis\nTee\nTorte\nWein')
    await later.rerender(formWith(['Eis', 'Tee', 'Torte']))
  })
  await page.getByRole('button', { name: 'Speichern' }).click()
  await expect.element(page.getByRole('button', { name: 'Speichern' })).toBeEnabled()
  await expect.element(field).toHaveValue('Eis\nTee\nTorte\nWein')
})

test('a topic that is too long to be kept whole is not saved in part, and stored ones hold up nothing else', async () => {
  localStorage.clear()
  const topics = ['Eis, Torte', 'Tee', 'Wein', 'Brot', 'Obst', 'Saft', 'Käse', 'Salz']
  const brand = { brand: 'Loma', topics, language: 'de', brandLanguage: 'de', contentLanguage: 'auto' }
  const saved = vi.fn(async () => {})
  await render(<BrandSettingsForm brand={brand} onSave={saved} />)
  await page.getByRole('textbox', { name: 'Name' }).fill('Lomi')
  await userEvent.keyboard('{Enter}')
  await vi.waitFor(() => expect(saved).toHaveBeenCalledExactlyOnceWith({ brand: 'Lomi' }))
  const field = page.getByRole('textbox', { name: 'Themen' })
  await field.fill('Vereinbarkeit von Familie und Beruf für alleinerziehende Mütter')
  await page.getByRole('button', { name: 'Speichern' }).click()
  await expect.element(field).toHaveAccessibleDescription('Kürze lange Themen auf 60 Zeichen.')
  expect(saved).toHaveBeenCalledOnce()
})
