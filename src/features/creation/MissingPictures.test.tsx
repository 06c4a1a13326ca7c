/*
 * Runs the notice in a browser against a stubbed `fetch` and follows one job from running to
 * cancelled, down to the id that its button hands over.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { openStreams } from '../../../tests/support/live-streams.ts'
import { openStoredSlides } from '../../models/slide/stored-slide.ts'
import { MissingPictures } from './MissingPictures.tsx'

afterEach(() => {
  vi.unstubAllGlobals()
})

test('whoever edits a slideshow hears of a picture whose creation was stopped, and what going on may cost', async () => {
  const streams = openStreams()
  // The stub reads this variable on each call, so a later assignment changes the next answer
  // without stubbing again.
  let status = 'running'
  vi.stubGlobal('fetch', async () => Response.json({ job: { id: 'job-1', status, droppedPictures: true } }))
  const goOn = vi.fn()
  const slides = openStoredSlides([{ title: 'Eins', body: '', image: '' }])
  await render(
    <MissingPictures draftId="draft-1" slides={slides} onOpenCreation={goOn} onContinueCreation={goOn} />,
  )
  const button = page.getByRole('button', { name: 'Erstellung fortsetzen' })
  await expect.element(button).not.toBeInTheDocument()
  status = 'cancelled'
  // A changed status alone reaches nobody: the `hello` frame is what makes the component read the
  // job once more.
  for (const stream of streams) stream.dispatchEvent(new MessageEvent('hello', { data: '{}' }))
  await expect.element(page.getByText(/vielleicht noch einmal berechnet/)).toBeVisible()
  await button.click()
  expect(goOn).toHaveBeenCalledWith('job-1')
})
