import type { Page } from 'playwright'

/** From the list of posts. The page before it, and the list of what runs, may have a button of that name, too. */
export async function openDraft(page: Page, title: string | RegExp): Promise<void> {
  await page.goto(`${new URL(page.url()).origin}/#library`)
  const library = page.locator('[data-page=library]')
  const draft = library.getByRole('button', { name: title }).first()
  // A test that is tried again has made one more: then an earlier one is on the next page, which the list remembers.
  await draft
    .waitFor({ timeout: 15_000 })
    .catch(() => library.locator('.hub-pager').locator('button:enabled').last().click())
  await draft.click()
  // Until then, the list's own buttons would be pressed.
  await page.locator('[data-page=studio]').waitFor()
}

/** Loads an address anew. What the page shows until then isn't loaded once more, nor the address shown in it before. */
export async function loadAnew(page: Page, hash: string): Promise<void> {
  const { origin } = new URL(page.url())
  await page.goto('about:blank')
  await page.goto(`${origin}/#${hash}`)
}
