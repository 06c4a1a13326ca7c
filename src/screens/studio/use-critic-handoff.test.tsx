import { flushSync } from 'react-dom'
import { createRoot } from 'react-dom/client'
import { afterEach, expect, test, vi } from 'vitest'
import { useCriticHandoff } from './use-critic-handoff.ts'

const shown = vi.fn()
function Editor() {
  useCriticHandoff('d1', shown)
  return <textarea />
}

afterEach(() => {
  vi.restoreAllMocks()
  localStorage.clear()
})

test('a slideshow that is finished while somebody writes on it leaves them their field, and shows its score next time', async () => {
  let status = 'building'
  const asked = vi
    .spyOn(window, 'fetch')
    .mockImplementation(async () => Response.json({ storyboard: { id: 's1', status, slides: [] } }))
  const place = document.body.appendChild(document.createElement('div'))
  const open = () => {
    const root = createRoot(place)
    flushSync(() => root.render(<Editor />))
    return root
  }
  const root = open()
  place.querySelector('textarea')?.focus()
  await expect.poll(() => asked.mock.calls.length).toBe(1)
  status = 'built'
  await expect.poll(() => asked.mock.calls.length, { timeout: 5000 }).toBe(2)
  await new Promise((resolve) => setTimeout(resolve, 100))
  expect(shown).not.toHaveBeenCalled()
  root.unmount()

  open()
  await expect.poll(() => shown.mock.calls.length).toBe(1)
})
