import { useState } from 'react'
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { Button } from '../Button.tsx'
import { keepFocusInPlace } from './lost-focus.ts'

keepFocusInPlace()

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
