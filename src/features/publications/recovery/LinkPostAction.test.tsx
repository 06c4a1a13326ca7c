import { afterEach, expect, test, vi } from 'vitest'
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
