import './tokens.css'
import { expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import type { Slide } from '../models/slide/slide-types.ts'
import { DraftArtwork } from './DraftArtwork.tsx'

function aDraft(title: string) {
  const slide: Slide = { title, body: '', image: '', imagePrompt: '', design: null, layers: [] }
  return { title: 'Habits', slides: [slide], theme: 'blue' as const, brand: 'Loma', language: 'en' }
}

function picture(name: string): string {
  const canvas = page.getByRole('img', { name }).element() as HTMLCanvasElement
  if (!canvas.checkVisibility({ visibilityProperty: true })) throw new Error('not drawn yet')
  return canvas.toDataURL()
}

test('a preview is drawn at its width, again when its slide changes, and from memory when it comes back', async () => {
  const { rerender } = await render(<DraftArtwork draft={aDraft('Water first')} maxWidth={100} />)
  const first = await vi.waitFor(() => picture('Slide 1: Water first'))
  expect((page.getByRole('img').element() as HTMLCanvasElement).width).toBe(100)

  await rerender(<DraftArtwork draft={aDraft('Coffee second')} maxWidth={100} />)
  // Never blank in between.
  picture('Slide 1: Coffee second')
  await vi.waitFor(() => expect(picture('Slide 1: Coffee second')).not.toBe(first))

  await rerender(<DraftArtwork draft={aDraft('Water first')} maxWidth={100} />)
  expect(picture('Slide 1: Water first')).toBe(first)
})

test('a draft without slides says that nothing is lost', async () => {
  await render(<DraftArtwork draft={{ title: 'Empty', slides: [] }} maxWidth={56} />)
  await expect.element(page.getByText('Der gespeicherte Entwurf bleibt erhalten.')).toBeVisible()
})
