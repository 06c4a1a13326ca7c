import '../tokens.css'
import { useRef, useState } from 'react'
import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { Popover, type PopoverProps } from './Popover.tsx'

function Opener({
  name = 'Options',
  left = 40,
  top = 40,
  onClosed,
  children = <button type="button">Inside</button>,
  ...popover
}: Partial<PopoverProps> & {
  name?: string
  left?: number
  top?: number
  onClosed?: (reason: string) => void
}) {
  const button = useRef<HTMLButtonElement>(null)
  const [open, setOpen] = useState(false)
  return (
    <>
      <button
        ref={button}
        type="button"
        style={{ position: 'fixed', left, top }}
        onClick={() => setOpen(!open)}
      >
        {name}
      </button>
      <Popover
        {...popover}
        open={open}
        anchor={button}
        label={`${name} layer`}
        onClose={(reason) => {
          setOpen(false)
          onClosed?.(reason)
        }}
      >
        {children}
      </Popover>
    </>
  )
}

const layer = (name: string) => page.getByRole('dialog', { name: `${name} layer` })

test('a popover near the lower right corner opens upwards and stays inside the window', async () => {
  await page.viewport(900, 600)
  await render(
    <Opener left={840} top={560}>
      <div style={{ width: 320, height: 240 }}>Content</div>
    </Opener>,
  )
  await page.getByRole('button', { name: 'Options' }).click()
  await expect.element(layer('Options')).toHaveAttribute('data-side', 'top')
  await vi.waitFor(() => {
    const { left, top, right } = layer('Options').element().getBoundingClientRect()
    expect({ right: Math.round(right), inside: left >= 8 && top >= 8 }).toEqual({ right: 892, inside: true })
  })
})

test('what was typed in an open popover stays there when its phone is turned', async () => {
  await page.viewport(390, 800)
  await render(
    <Opener sheetOnPhone>
      <input aria-label="Time" />
    </Opener>,
  )
  await page.getByRole('button', { name: 'Options' }).click()
  const field = page.getByRole('textbox', { name: 'Time' })
  await field.fill('21:45')
  await page.viewport(800, 390)
  await expect.element(field).toHaveValue('21:45')
})

test('Tab goes round in an open popover, which stands at the end of the page', async () => {
  await render(
    <Opener>
      <button type="button">First</button>
      <button type="button">Last</button>
    </Opener>,
  )
  await page.getByRole('button', { name: 'Options' }).click()
  await expect.element(page.getByRole('button', { name: 'First' })).toHaveFocus()
  await userEvent.tab()
  await userEvent.tab()
  await expect.element(page.getByRole('button', { name: 'First' })).toHaveFocus()
})

test('Escape and a press outside close the innermost popover only', async () => {
  await page.viewport(900, 600)
  const outer = vi.fn()
  const inner = vi.fn()
  await render(
    <Opener onClosed={outer}>
      <div style={{ width: 300, height: 200 }}>
        <Opener name="More" left={60} top={120} onClosed={inner} />
      </div>
    </Opener>,
  )
  await page.getByRole('button', { name: 'Options' }).click()
  await page.getByRole('button', { name: 'More' }).click()
  await page.getByRole('button', { name: 'Inside' }).click()
  expect(outer).not.toHaveBeenCalled()
  await userEvent.keyboard('{Escape}')
  expect(inner).toHaveBeenCalledExactlyOnceWith('escape')
  await expect.element(page.getByRole('button', { name: 'More' })).toHaveFocus()
  expect(outer).not.toHaveBeenCalled()
  await userEvent.keyboard('{Escape}')
  expect(outer).toHaveBeenCalledExactlyOnceWith('escape')
  await expect.element(page.getByRole('button', { name: 'Options' })).toHaveFocus()
})

test('the focus stays where the user has already gone', async () => {
  await render(
    <>
      <Opener />
      <input aria-label="Elsewhere" style={{ position: 'fixed', left: 500, top: 400 }} />
    </>,
  )
  await page.getByRole('button', { name: 'Options' }).click()
  await page.getByLabelText('Elsewhere').click()
  await expect.element(layer('Options')).not.toBeInTheDocument()
  await expect.element(page.getByLabelText('Elsewhere')).toHaveFocus()
})

function OpenedElsewhere() {
  const anchor = useRef<HTMLButtonElement>(null)
  const [open, setOpen] = useState(false)
  return (
    <>
      <button ref={anchor} type="button">
        Beside this
      </button>
      <button type="button" onClick={() => setOpen(true)}>
        Open
      </button>
      <Popover open={open} anchor={anchor} label="Layer" onClose={() => setOpen(false)}>
        <button type="button">Inside</button>
      </Popover>
    </>
  )
}

test('the focus returns to the control that opened a popover beside another', async () => {
  await render(<OpenedElsewhere />)
  await page.getByRole('button', { name: 'Open' }).click()
  await expect.element(page.getByRole('button', { name: 'Inside' })).toHaveFocus()
  await userEvent.keyboard('{Escape}')
  await expect.element(page.getByRole('button', { name: 'Open' })).toHaveFocus()
})

test('on a phone a large popover is a sheet, which the finger pulls down', async () => {
  await page.viewport(390, 800)
  const closed = vi.fn()
  await render(<Opener sheetOnPhone onClosed={closed} />)
  await page.getByRole('button', { name: 'Options' }).click()
  const sheet = layer('Options')
  await expect.element(sheet).toHaveAttribute('aria-modal', 'true')

  const grip = document.querySelector('.sheet-grip')!
  const pull = (distance: number) => {
    const { y } = grip.getBoundingClientRect()
    const at = (clientY: number) => ({ clientY, pointerId: 1, bubbles: true })
    grip.setPointerCapture = () => {}
    grip.dispatchEvent(new PointerEvent('pointerdown', at(y)))
    grip.dispatchEvent(new PointerEvent('pointermove', at(y + distance)))
    grip.dispatchEvent(new PointerEvent('pointerup', at(y + distance)))
  }
  pull(80)
  expect(closed).not.toHaveBeenCalled()
  pull(81)
  expect(closed).toHaveBeenCalledOnce()
  await expect.element(sheet).not.toBeInTheDocument()
  await page.viewport(900, 600)
})
