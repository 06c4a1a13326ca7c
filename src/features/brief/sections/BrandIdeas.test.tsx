import { afterEach, expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { BrandIdeas } from './BrandIdeas.tsx'

afterEach(() => {
  vi.unstubAllGlobals()
  localStorage.clear()
})

test('whoever waits for ideas hears once why there are none, also after leaving; a later brief begins anew', async () => {
  const failed = { id: 'search', ideas: [], status: 'failed', error: 'Der Anbieter antwortet nicht.' }
  const running = { ...failed, status: 'running', error: '' }
  let stored = failed
  vi.stubGlobal('fetch', async (_: string, { method }: RequestInit = {}) =>
    Response.json(method === 'POST' ? running : stored),
  )
  const open = () => render(<BrandIdeas brand="Ada" benefit="" language="de" onSelect={() => {}} />)
  const button = page.getByRole('button', { name: 'Ideen für meine Marke' })
  const problem = page.getByRole('alert')

  const first = await open()
  await expect.element(button).toBeInTheDocument()
  await expect.element(problem).not.toBeInTheDocument()
  stored = running
  await button.click()
  await expect.element(page.getByText('Ideen werden erstellt …')).toBeInTheDocument()
  await first.unmount()

  stored = failed
  const second = await open()
  await expect.element(problem).toBeInTheDocument()
  await second.unmount()
  const reads = vi.spyOn(globalThis, 'fetch')
  await open()
  await expect.poll(() => reads.mock.settledResults.length).toBe(1)
  await expect.element(problem).not.toBeInTheDocument()
})
