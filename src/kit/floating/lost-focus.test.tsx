import { useState } from 'react'
import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { Button } from '../Button.tsx'
import { Switch } from '../Switch.tsx'
import { takesSpace } from '../takes-space.ts'
import { isStandIn, keepFocusInPlace } from './lost-focus.ts'

keepFocusInPlace()
const wait = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms))

function Pages() {
  const [names, setNames] = useState(['Tea', 'Coffee', 'Water'])
  const [number, setNumber] = useState(1)
  return (
    <main>
      <Button disabled={number === 2} onClick={() => setNumber(2)}>
        Next
      </Button>
      <ul>
        {names.map((name) => (
          <li key={name}>
            <button type="button" onClick={() => setNames(names.filter((other) => other !== name))}>
              Remove {name}
            </button>
          </li>
        ))}
      </ul>
    </main>
  )
}

test('by keyboard, one goes on beside what is gone, and keeps a button that has done its work', async () => {
  await render(<Pages />)
  const button = (name: string) => page.getByRole('button', { name })
  const press = (name: string) => {
    button(name).element().focus()
    return userEvent.keyboard('{Enter}')
  }
  await press('Remove Coffee')
  await expect.element(button('Remove Water')).toHaveFocus()
  await press('Remove Water')
  await expect.element(button('Remove Tea')).toHaveFocus()
  await press('Remove Tea')
  await expect.element(button('Next')).toHaveFocus()

  await press('Next')
  await expect.element(button('Next')).toHaveAttribute('aria-disabled', 'true')
  await expect.element(button('Next')).toHaveFocus()
})

function SavedSwitch({ saved, onDelete }: { saved: Promise<unknown>; onDelete?: () => void }) {
  const [isSaving, setSaving] = useState(false)
  const change = () => {
    setSaving(true)
    void saved.then(() => setSaving(false))
  }
  return (
    <main>
      <Switch label="Active" checked disabled={isSaving} onChange={change} />
      <Button onClick={onDelete}>Delete</Button>
    </main>
  )
}

test('a switch has the focus again once it is saved, and lends it to no neighbour that a second press would meet', async () => {
  const saved = Promise.withResolvers<void>()
  const onDelete = vi.fn()
  await render(<SavedSwitch saved={saved.promise} onDelete={onDelete} />)
  const active = page.getByRole('switch')
  active.element().focus()
  await userEvent.keyboard(' ')
  await wait(400)
  await userEvent.keyboard(' ')
  expect(onDelete).not.toHaveBeenCalled()
  saved.resolve()
  await expect.element(active).toHaveFocus()
})

test('whoever goes on from a switch that is still being saved comes to its neighbour', async () => {
  await render(<SavedSwitch saved={new Promise(() => {})} />)
  page.getByRole('switch').element().focus()
  await userEvent.keyboard(' ')
  await wait(400)
  await userEvent.keyboard('{Tab}')
  await expect.element(page.getByRole('button', { name: 'Delete' })).toHaveFocus()
})

test('a switch that is saved at once keeps the focus', async () => {
  const saved = Promise.withResolvers<void>()
  await render(<SavedSwitch saved={saved.promise} />)
  const active = page.getByRole('switch')
  active.element().focus()
  const left = new Promise((resolve) =>
    document.addEventListener('focusout', () => setTimeout(resolve), { once: true }),
  )
  await userEvent.keyboard(' ')
  await left
  saved.resolve()
  await expect.element(active).toHaveFocus()
})

test('a button that got the focus by itself is one like others for whoever comes back to it', async () => {
  await render(<Pages />)
  const water = page.getByRole('button', { name: 'Remove Water' }).element()
  page.getByRole('button', { name: 'Remove Coffee' }).element().focus()
  await userEvent.keyboard('{Enter}')
  await expect.poll(() => isStandIn(document.activeElement)).toBe(true)
  await userEvent.keyboard('{Shift>}{Tab}{/Shift}{Tab}')
  expect(document.activeElement).toBe(water)
  expect(isStandIn(water)).toBe(false)
})

test('the space bar presses a button that was reached by keyboard, and not one that was clicked, nor a slider', async () => {
  await render(
    <>
      <input type="range" />
      <Button>Shorter</Button>
      <Button>Longer</Button>
    </>,
  )
  const taken: boolean[] = []
  const pressed = ({ key, target }: KeyboardEvent) => key === ' ' && taken.push(takesSpace(target))
  window.addEventListener('keydown', pressed)
  await page.getByRole('slider').click()
  await userEvent.keyboard(' ')
  await page.getByRole('button', { name: 'Shorter' }).click()
  await userEvent.keyboard(' {Tab} ')
  window.removeEventListener('keydown', pressed)
  expect(taken).toEqual([false, false, true])
})
