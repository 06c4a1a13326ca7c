import { afterEach, expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { refreshAiSetup } from '../../../clients/ai-setup.ts'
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

test('ideas that failed for want of an AI no longer ask for a sign-in once setup, above the brief, has brought it', async () => {
  const chatgpt = { signedIn: false }
  const job = { ideas: [], status: 'failed', error: 'Melde dich mit ChatGPT an.', recovery: 'signin' }
  vi.stubGlobal('fetch', async (address: string) =>
    Response.json(
      address.includes('ideas') ? job : { preferences: { textProvider: 'chatgpt' }, chatgpt, configured: {} },
    ),
  )
  await refreshAiSetup()
  await render(<BrandIdeas brand="Mia" benefit="" language="de" onSelect={() => {}} />)
  await page.getByRole('button', { name: 'Ideen für meine Marke' }).click()
  const signIn = page.getByRole('button', { name: 'Mit ChatGPT anmelden' })
  await expect.element(signIn).toBeVisible()
  chatgpt.signedIn = true
  await refreshAiSetup()
  await expect.element(signIn).not.toBeInTheDocument()
  await expect.element(page.getByRole('button', { name: 'Erneut versuchen' })).toBeVisible()
})
