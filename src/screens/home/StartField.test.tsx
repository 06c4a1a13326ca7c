import '../../kit/tokens.css'
import { expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { dropWishesBut, hasWish } from '../../clients/page-wishes.ts'
import { StartField } from './StartField.tsx'

test('a link that is looked up calls nobody back who has gone elsewhere', async () => {
  const answer = Promise.withResolvers<void>()
  vi.spyOn(window, 'fetch').mockImplementation(async (_path, init) => {
    await answer.promise
    return init?.method === 'POST' ? Response.json({ id: 'j1' }) : Response.json({}, { status: 404 })
  })
  const navigate = vi.fn()
  const { unmount } = await render(<StartField onIdea={vi.fn()} onInspect={vi.fn()} onNavigate={navigate} />)
  await page.getByRole('textbox').fill('https://www.tiktok.com/@loma/photo/7300000000000000001')
  await page.getByRole('button').click()
  await unmount()
  answer.resolve()
  await expect.poll(() => hasWish('discover')).toBe(true)
  expect(navigate).not.toHaveBeenCalled()
  vi.restoreAllMocks()
  dropWishesBut('')
})

test('words that were only typed are there again, until they have led somewhere', async () => {
  const idea = vi.fn()
  const open = () => render(<StartField onIdea={idea} onInspect={vi.fn()} onNavigate={vi.fn()} />)
  const words = 'Five things that our guests love about breakfast by the sea'
  const field = page.getByRole('textbox')
  const first = await open()
  await field.fill(words)
  await first.unmount()
  const second = await open()
  await expect.element(field).toHaveValue(words)
  await page.getByRole('button').click()
  expect(idea).toHaveBeenCalledExactlyOnceWith(words)
  await second.unmount()
  await open()
  await expect.element(field).toHaveValue('')
})

test('a link that has led to its post is gone the next time', async () => {
  vi.spyOn(window, 'fetch').mockImplementation(async () => Response.json({ id: '1' }))
  const inspect = vi.fn()
  const open = () => render(<StartField onIdea={vi.fn()} onInspect={inspect} onNavigate={vi.fn()} />)
  const first = await open()
  await page.getByRole('textbox').fill('https://www.tiktok.com/@loma/photo/7300000000000000001')
  await page.getByRole('button').click()
  await expect.element(page.getByRole('button')).toBeEnabled()
  expect(inspect).toHaveBeenCalledOnce()
  await first.unmount()
  await open()
  await expect.element(page.getByRole('textbox')).toHaveValue('')
  vi.restoreAllMocks()
})

test('a niche or a link that TikTok’s app copies leads to Discover, and an unusable link is explained', async () => {
  const navigate = vi.fn()
  const idea = vi.fn()
  await render(<StartField onIdea={idea} onInspect={vi.fn()} onNavigate={navigate} />)
  const field = page.getByRole('textbox')

  await field.fill('https://vm.tiktok.com/ZGe123/')
  await page.getByRole('button').click()
  await expect.element(page.getByText(/^Kurzlinks gehen noch nicht/)).toBeVisible()
  await page.getByRole('button', { name: 'In Entdecken lesen' }).click()
  expect(navigate).toHaveBeenCalledExactlyOnceWith('discover')
  expect(hasWish('discover')).toBe(true)
  dropWishesBut('')
  navigate.mockClear()

  await field.fill('cold plunges')
  await page.getByRole('button').click()
  expect(navigate).toHaveBeenCalledExactlyOnceWith('discover')
  expect(hasWish('discover')).toBe(true)
  expect(idea).not.toHaveBeenCalled()
})
