import '../../kit/tokens.css'
import { useState } from 'react'
import { expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { StarterTemplateGrid } from './StarterTemplateGrid.tsx'

function Chooser() {
  const [chosen, setChosen] = useState<string[]>([])
  return (
    <StarterTemplateGrid
      contentLanguage="fr"
      limit={6}
      selected={chosen}
      onSelect={({ id }) => setChosen([...chosen, id])}
    />
  )
}

test('where templates are only chosen, several can be and nothing is made of them', async () => {
  const requests: string[] = []
  const realFetch = window.fetch
  window.fetch = async (input, init) => {
    if (init?.method === 'POST') requests.push(String(input))
    return realFetch(input, init)
  }
  await render(<Chooser />)
  const cards = page.getByRole('listitem').getByRole('button')
  expect(cards.elements()).toHaveLength(6)
  await expect.element(page.getByText(/^Wird beim Öffnen auf French übersetzt/)).toBeVisible()
  for (const index of [0, 2]) await cards.nth(index).click()
  const pressed = cards.elements().map((card) => card.getAttribute('aria-pressed'))
  expect(pressed).toEqual(['true', 'false', 'true', 'false', 'false', 'false'])

  // A niche shows all its templates; only "all" is cut short.
  await page.getByRole('button', { name: /^Alle \d+ zeigen$/ }).click()
  expect(cards.elements().length).toBeGreaterThan(40)
  await page.getByRole('radio', { name: 'Travel' }).click()
  for (const card of page.getByRole('listitem').elements()) expect(card.textContent).toContain('Travel · ')
  expect(requests).toEqual([])
  window.fetch = realFetch
})

test('a template that opens once its person is elsewhere calls nobody back', async () => {
  const opened = Promise.withResolvers<Response>()
  const fetching = vi.spyOn(window, 'fetch').mockReturnValue(opened.promise)
  const onOpen = vi.fn()
  const screen = await render(<StarterTemplateGrid contentLanguage="en" limit={1} onOpen={onOpen} />)
  await page.getByRole('listitem').getByRole('button').click()
  await screen.unmount()
  opened.resolve(Response.json({ id: 'd1' }))
  await new Promise((resolve) => setTimeout(resolve, 50))
  expect(onOpen).not.toHaveBeenCalled()
  fetching.mockRestore()
})
