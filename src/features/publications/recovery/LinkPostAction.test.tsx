import { afterEach, expect, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import type { PageBridge } from '../../../clients/desktop-bridge.ts'
import type { ListedPublication } from '../../../models/publishing/listed-publication.ts'
import { LinkPostAction } from './LinkPostAction.tsx'

afterEach(() => {
  delete window.vazuvedDesktop
})

test('an address is looked at as browsers show it, and in the words of a share button', async () => {
  const linkPublicationPost = vi.fn(async () => ({ linked: false, reason: 'caption' }))
  window.vazuvedDesktop = { linkPublicationPost } as unknown as PageBridge
  const job = { id: 'p1', transport: 'desktop' } as ListedPublication
  const screen = await render(<LinkPostAction job={job} channel="tiktok" />)
  await screen.getByRole('button', { name: 'Beitrag verknüpfen' }).click()
  for (const pasted of [
    'tiktok.com/@my.shop/photo/7412345678901234567',
    'Schau mal: www.tiktok.com/@my.shop/photo/7412345678901234567?lang=de',
  ]) {
    await screen.getByRole('textbox').fill(pasted)
    await screen.getByRole('button', { name: 'Prüfen und verknüpfen' }).click()
    const url = 'https://www.tiktok.com/@my.shop/photo/7412345678901234567'
    await expect.poll(() => linkPublicationPost.mock.lastCall).toMatchObject([{ url }])
    linkPublicationPost.mockClear()
  }
})

test('the latest posts can be loaded anew by whoever has posted by hand since', async () => {
  const url = 'https://www.tiktok.com/@my.shop/photo/7412345678901234567'
  const publicationRecentPosts = vi.fn(async () => ({ posts: [] as { url: string }[] }))
  const linkPublicationPost = async () => ({ linked: false })
  window.vazuvedDesktop = { linkPublicationPost, publicationRecentPosts } as unknown as PageBridge
  const job = { id: 'p1', transport: 'desktop' } as ListedPublication
  const screen = await render(<LinkPostAction job={job} channel="tiktok" />)
  const action = screen.getByRole('button', { name: 'Beitrag verknüpfen' })
  const load = screen.getByRole('button', { name: 'Letzte Beiträge aus dem Konto laden' })
  await action.click()
  await load.click()
  await expect.element(screen.getByText('Im Konto wurden keine Beiträge gefunden.')).toBeVisible()
  await userEvent.keyboard('{Escape}')
  publicationRecentPosts.mockResolvedValue({ posts: [{ url }] })
  await action.click()
  await load.click()
  await expect.element(screen.getByRole('button', { name: 'Diesen verknüpfen' })).toBeVisible()
})
