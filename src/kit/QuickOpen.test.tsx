/*
 * Runs the palette in a real browser and checks its options, its keys and the order of its
 * callbacks. Each test opens it through `openPalette`, which returns a growing list of the calls
 * made. The callbacks only record, so the palette stays on the page after an option has run.
 */
import './tokens.css'
import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { hasWish } from '../clients/page-wishes.ts'
import { type DraftCard, draftCard } from '../models/drafts/draft-card.ts'
import type { Draft } from '../models/drafts/draft-types.ts'
import { QuickOpen } from './QuickOpen.tsx'

/**
 * A higher `day` makes a newer draft; it must be a single digit, as the date string puts a 0
 * before it.
 */
function aDraft(title: string, day: number): DraftCard {
  const slides = [{ title, body: '', image: '', imagePrompt: '', design: null, layers: [] }]
  const updatedAt = `2026-10-0${day}T08:00:00.000Z`
  const draft = {
    id: title,
    title,
    slides,
    updatedAt,
    theme: 'paper',
    brand: 'Loma',
    language: 'en',
  } as unknown as Draft
  return { ...draft, ...draftCard(draft) }
}

async function openPalette() {
  const calls: string[] = []
  // Writes one entry per call: a draft by its id, a string as it is, and the bare name where
  // nothing is passed, as in "close".
  const note = (name: string) => (value?: unknown) => {
    calls.push([name, typeof value === 'object' ? (value as Draft).id : value].filter(Boolean).join(' '))
  }
  await render(
    <QuickOpen
      drafts={['Sea', 'Bread', 'Forest', 'Desk', 'Rain'].map((title, index) => aDraft(title, index + 1))}
      navigation={[{ page: 'plan', label: 'Planen' }]}
      onNavigate={note('navigate')}
      onDraft={note('draft')}
      onSettings={note('settings')}
      onClose={note('close')}
    />,
  )
  return calls
}

// Polled: the palette of the test before may still be fading out.
const expectOptions = (labels: string[]) =>
  expect
    .poll(() => [...document.querySelectorAll('.quick-open-label')].map(({ textContent }) => textContent))
    .toEqual(labels)

test('shows the newest drafts and every action, and the arrows go around', async () => {
  const calls = await openPalette()
  await expect.element(page.getByRole('combobox')).toHaveFocus()
  // Sea, the oldest of the five, is left out while nothing is typed.
  await expectOptions(['Rain', 'Desk', 'Forest', 'Bread', 'Planen', 'Einstellungen'])
  // One step up from the first option wraps to the last, which is the settings.
  await userEvent.keyboard('{ArrowUp}{Enter}')
  expect(calls).toEqual(['close', 'settings'])
})

test('finds drafts by their words and hands other searches to Discover', async () => {
  const calls = await openPalette()
  await userEvent.keyboard('FORE')
  // The search ignores case, but the label keeps the text as typed.
  await expectOptions(['Forest', '„FORE“ entdecken'])
  await userEvent.keyboard('{Enter}')
  expect(calls).toEqual(['close', 'draft Forest'])

  // The field still holds FORE, so the text becomes FORExyz.
  await userEvent.keyboard('xyz')
  await expect.element(page.getByText(/^Kein Treffer/)).toBeVisible()
  await page.getByText('„FORExyz“ entdecken').click()
  // Skips the two calls recorded for the draft above.
  expect(calls.slice(2)).toEqual(['close', 'navigate discover'])
  expect(hasWish('discover')).toBe(true)
})

test('Escape closes it once', async () => {
  const calls = await openPalette()
  await userEvent.keyboard('{Escape}')
  await vi.waitFor(() => expect(calls).toEqual(['close']))
})
