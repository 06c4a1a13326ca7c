/*
 * Renders the sheet in a browser with 150 posts, to check their order and that a list drawn in
 * parts can be followed to its end.
 */
import '../../kit/tokens.css'
import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import type { DraftCard } from '../../models/drafts/draft-card.ts'
import { SaveFormatSheet } from './SaveFormatSheet.tsx'

test('of hundreds of posts, the newest comes first and the oldest can be chosen, too', async () => {
  // Each post is a day newer than the one before, so the sheet has to turn the order round.
  const drafts = Array.from({ length: 150 }, (_, index) => ({
    id: `draft-${index}`,
    title: `Tea ${index}`,
    slideCount: 5,
    slides: [],
    updatedAt: new Date(Date.UTC(2025, 0, 1 + index)).toISOString(),
  })) as unknown as DraftCard[]
  await render(<SaveFormatSheet drafts={drafts} catalog={[]} onClose={() => {}} onSaved={() => {}} />)

  const cards = page.getByRole('listitem')
  await expect.poll(() => cards.first().element().textContent).toMatch(/Tea 149$/)
  const oldest = page.getByRole('button', { name: 'Tea 0', exact: true })
  await expect
    .poll(() => {
      // Each try scrolls to the last card drawn so far, which brings the next ones.
      cards.elements().at(-1)?.scrollIntoView()
      return oldest.elements().length
    })
    .toBe(1)
  await oldest.click()
  await expect.element(page.getByRole('textbox', { name: 'Name' })).toHaveValue('Tea 0')
})
