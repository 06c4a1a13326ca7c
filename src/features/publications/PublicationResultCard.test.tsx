import { afterEach, expect, test, vi } from 'vitest'
import { render } from 'vitest-browser-react'
import type { PageBridge } from '../../clients/desktop-bridge.ts'
import type { ListedPublication } from '../../models/publishing/listed-publication.ts'
import { PublicationResultCard } from './PublicationResultCard.tsx'

afterEach(() => {
  delete window.vazuvedDesktop
})

const unclear = {
  id: 'p1',
  status: 'uncertain',
  channels: { tiktok: { status: 'uncertain' } },
  accountTargets: { tiktok: { profileId: 'own-tiktok' } },
} as unknown as ListedPublication

test('a phone says below the button what came of opening the account, and why it could not be opened', async () => {
  window.vazuvedDesktop = { __mobileAccessShim: true } as PageBridge
  const open = vi
    .fn<() => Promise<unknown>>()
    .mockRejectedValueOnce(new Error('Das Konto gehört zu einer anderen Marke.'))
    .mockResolvedValue(undefined)
  const screen = await render(<PublicationResultCard job={unclear} onCheckAccount={open} />)
  const row = screen.getByRole('listitem')
  const check = row.getByRole('button', { name: 'Auf TikTok prüfen' })
  await check.click()
  await expect.element(row.getByRole('alert')).toHaveTextContent('Das Konto gehört zu einer anderen Marke.')
  await check.click()
  await expect.element(row.getByText(/^Das Konto ist auf deinem .* offen\.$/)).toBeVisible()
  expect(row.getByRole('alert').elements()).toEqual([])
})
