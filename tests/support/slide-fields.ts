import type { Locator, Page } from 'playwright'

export type SlideText = 'Heading' | 'Text'

/** The editor's field for one of the slide's own texts, chosen as a person would: on the slide or in the list. */
export async function chooseText(page: Page, name: SlideText): Promise<Locator> {
  const field = page.getByRole('textbox', { name, exact: true })
  const entry = page.getByRole('region', { name: 'Select text' }).getByRole('button', { name })
  await page.getByRole('group', { name: 'Editing tools' }).getByRole('button', { name: 'Text' }).click()
  await field.or(entry.first()).first().waitFor()
  if (!(await field.isVisible())) await entry.first().click()
  await field.waitFor()
  return field
}
