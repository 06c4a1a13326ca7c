/*
 * Mounts one discovery card in a real browser and drives it by mouse and keyboard. A shared post
 * and a small factory supply full props, so each test overrides just what it is about. One test
 * goes through the slides and opens the post, the other takes the adapt button through its
 * missing, busy and ready forms.
 */
import '../../kit/tokens.css'
import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import type { DiscoveryPost } from '../../models/discover/discovery-answer.ts'
import { makeStatus } from '../../models/status/status.ts'
import { metric } from './card-facts.ts'
import { DiscoverCard, type DiscoverCardProps } from './DiscoverCard.tsx'

const post: DiscoveryPost = {
  id: 'calm',
  handle: '@anna',
  files: Array.from({ length: 11 }, (_, place) => ({
    index: place + 1,
    url: `/media/calm-${place + 1}.jpg`,
  })),
}
const card = (more: Partial<DiscoverCardProps> = {}) => (
  <DiscoverCard
    post={post}
    title="Calm mornings"
    concept="tips"
    views={null}
    saves={null}
    likes={1200}
    slides={11}
    hasPreview
    saved={false}
    isNew={false}
    remixStatus={null}
    metric={metric}
    onInspect={vi.fn()}
    onAdapt={vi.fn()}
    onToggleSave={vi.fn()}
    {...more}
  />
)

test('its slides are leafed through by keyboard, and opened where they are', async () => {
  const onInspect = vi.fn()
  await render(card({ onInspect }))
  const slide = page.getByRole('button', { name: /^Slideshow ansehen/ })
  await userEvent.click(page.getByRole('button', { name: 'Nächste Slide' }))
  // The click moves from slide 1 to 2; the keys then go on to 3 and 4, and back to 3.
  await userEvent.keyboard('{ArrowRight}{ArrowRight}{ArrowLeft}')
  await expect.element(page.getByText('3/11')).toBeInTheDocument()
  await userEvent.click(slide)
  expect(onInspect).toHaveBeenCalledExactlyOnceWith(post)
})

test('an own version is offered once there is something to see, and made once', async () => {
  const onAdapt = vi.fn()
  const { rerender } = await render(card({ onAdapt, hasPreview: false }))
  await expect.element(page.getByRole('button', { name: 'Vorschau fehlt' })).toBeDisabled()

  await rerender(card({ onAdapt, remixStatus: makeStatus('waiting', { label: 'Wartet' }) }))
  // A forced click skips the wait for an enabled button, so what is checked is that the handler
  // stays uncalled.
  await page.getByRole('button', { name: 'Wird erstellt' }).click({ force: true })
  expect(onAdapt).not.toHaveBeenCalled()

  // The same mock runs through all three renders, so exactly one call also rules out earlier ones.
  await rerender(card({ onAdapt }))
  await page.getByRole('button', { name: 'Eigene Version' }).click()
  expect(onAdapt).toHaveBeenCalledExactlyOnceWith(post)
})
