import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { Button } from './Button.tsx'
import { keepFocusInPlace } from './floating/lost-focus.ts'
import { Modal } from './Modal.tsx'
import { isUnseen } from './second-press.ts'
import { ignoreStrayPresses } from './stray-presses.ts'
import { closeToast } from './toast-stack.ts'
import { ToastHost } from './toasts.tsx'
import { unlessSecond } from './unless-doubled.ts'

ignoreStrayPresses()
keepFocusInPlace()

function press(button: Element, at: number, x: number, pointerType = 'mouse'): void {
  const event = new PointerEvent('pointerdown', {
    bubbles: true,
    clientX: 200 + x,
    clientY: 200,
    pointerType,
  })
  Object.defineProperty(event, 'timeStamp', { value: at })
  button.dispatchEvent(event)
}

test('Enter that is held presses a button once, however slowly it is let go', async () => {
  const add = document.body.appendChild(document.createElement('button'))
  const added = vi.fn()
  add.addEventListener('click', added)
  add.focus()
  await userEvent.keyboard('{Enter>5/}')
  expect(added).toHaveBeenCalledOnce()
  add.remove()
})

test.each([
  { second: 'what took its place', after: 900, place: 4, unseen: true },
  { second: 'what took its place, once seen', after: 1600, place: 4, unseen: false },
  { second: 'a button beside it', after: 300, place: 60, unseen: false },
  { second: 'the checkbox right beside it', after: 600, place: 20, unseen: false },
  { second: 'what took its place, by a finger', after: 600, place: 20, unseen: true },
  { second: 'what took its place in a window that stood still', after: 900, place: 4, unseen: true },
  { second: 'what took its place, after a press elsewhere', after: 900, place: 4, unseen: false },
  { second: 'the same button', after: 900, place: 0, unseen: false },
  { second: 'what lay behind the shade of a dialog', after: 900, place: 4, unseen: false },
])(
  'after a button, $second is pressed unseen, and told as ignored: $unseen',
  async ({ second, after, place, unseen }) => {
    await render(<ToastHost />)
    const [stop, next] = [document.createElement('button'), document.createElement('button')]
    document.body.append(stop, next)
    const end = performance.now() - (second.includes('stood still') ? 3000 : 0)
    const pointer = second.endsWith('finger') ? 'touch' : 'mouse'
    // What was pressed in the case before is long ago.
    for (let each = 0; each < 6; each++) press(document.body, -9999, 0)
    press(second.includes('shade') ? document.body : stop, end - after, 0, pointer)
    if (second.endsWith('elsewhere')) press(document.body, end - after / 2, 90)
    press(second === 'the same button' ? stop : next, end, place, pointer)
    expect(isUnseen()).toBe(unseen)
    await expect.poll(() => page.getByText(/zweite Klick|second click/).query() !== null).toBe(unseen)
    closeToast('unseen')
  },
)

test.each([
  { what: 'took the place of a busy button', next: <Button key="stop">Stop</Button> },
  {
    what: 'opened over it',
    next: (
      <Modal key="board" title="Board" onClose={() => {}}>
        <Button>Stop</Button>
      </Modal>
    ),
  },
])('what $what is pressed unseen, however long that took', async ({ next }) => {
  const { rerender } = await render(<Button>Plan</Button>)
  press(page.getByRole('button', { name: 'Plan' }).element(), performance.now() - 20_000, 400)
  await rerender(<Button busy>Plan</Button>)
  await rerender(next)
  press(page.getByRole('button', { name: 'Stop' }).element(), performance.now(), 400)
  expect(isUnseen()).toBe(true)
  closeToast('unseen')
})

test('whoever goes through a list with quick presses is held up once, not at every other row', () => {
  const rows = ['1', '2', '3', '4'].map(() => document.body.appendChild(document.createElement('button')))
  const begin = performance.now() + 10_000
  // The row that was ignored is still there.
  const unseen = [0, 1, 1, 2, 3].map((row, time) => {
    press(rows[row]!, begin + time * 850, 300)
    return isUnseen()
  })
  expect(unseen).toEqual([false, true, false, false, false])
  closeToast('unseen')
})

test('of quick clicks that clear a list, only the second does not count', async () => {
  const rows = ['1', '2', '3', '4', '5'].map((name) => {
    const row = document.body.appendChild(document.createElement('button'))
    row.style = 'position: fixed; inset: 0'
    row.textContent = name
    row.addEventListener('click', () => row.remove())
    return row
  })
  await userEvent.click(rows.at(-1)!, { clickCount: 4 })
  expect(rows.filter((row) => row.isConnected).map((row) => row.textContent)).toEqual(['1', '2'])
  for (const row of rows) row.remove()
})

test('a double click on what adds a slide adds one, and whoever goes on clicking gets more', async () => {
  const add = vi.fn()
  await render(<Button onClick={unlessSecond(add)}>Add</Button>)
  await page.getByRole('button', { name: 'Add' }).click({ clickCount: 4 })
  expect(add).toHaveBeenCalledTimes(3)
})

test.each([
  { gone: 'button', later: 20_000 },
  { gone: 'textarea', later: 30_000 },
])(
  'by keyboard, what the focus came to after a $gone is pressed unseen, until it is pressed once more',
  async ({ gone, later }) => {
    const begin = performance.now() + later
    const enter = (button: Element, after: number) => {
      const event = new KeyboardEvent('keydown', { key: 'Enter', bubbles: true })
      Object.defineProperty(event, 'timeStamp', { value: begin + after })
      button.dispatchEvent(event)
      return isUnseen()
    }
    const post = document.body.appendChild(document.createElement('main'))
    const aControl = (tag = 'button') => post.appendChild(document.createElement(tag))
    const [first, next, open] = [aControl(gone), aControl(), aControl()]
    first.focus()
    expect(enter(first, 0)).toBe(false)
    first.remove()
    await expect.poll(() => document.activeElement).toBe(next)
    expect([enter(next, 900), enter(next, 1700), enter(open, 2100)]).toEqual([true, false, false])
    post.remove()
    closeToast('unseen')
  },
)

test('a double click on what opens a dialog marks no word of it', async () => {
  const button = document.body.appendChild(document.createElement('button'))
  button.textContent = 'Posting times'
  const dialog = document.createElement('p')
  dialog.style = 'position: fixed; inset: 0; margin: 0; font-size: 400px; line-height: 100vh'
  dialog.textContent = 'Monday'
  button.addEventListener('click', () => document.body.append(dialog))
  await page.getByRole('button', { name: 'Posting times' }).dblClick({ force: true })
  await expect.element(page.getByText('Monday')).toBeVisible()
  expect(getSelection()?.toString()).toBe('')
  dialog.remove()
})

test('a double click on a card that opens a slideshow is none on its slide', async () => {
  const card = document.body.appendChild(document.createElement('button'))
  card.textContent = 'Good coffee'
  const slide = document.createElement('div')
  slide.style = 'position: fixed; inset: 0'
  const addText = vi.fn()
  slide.addEventListener('dblclick', addText)
  card.addEventListener('click', () => document.body.append(slide))
  await page.getByRole('button', { name: 'Good coffee' }).dblClick({ force: true })
  expect(slide.isConnected).toBe(true)
  expect(addText).not.toHaveBeenCalled()
  await userEvent.dblClick(slide)
  expect(addText).toHaveBeenCalledOnce()
  slide.remove()
  card.remove()
})
