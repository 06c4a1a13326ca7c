import './tokens.css'
import { Plus } from 'lucide'
import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { modifierKey } from '../clients/platform.ts'
import { IconButton } from './IconButton.tsx'
import { InfoTip } from './InfoTip.tsx'
import { Modal } from './Modal.tsx'
import { placeTooltip } from './place-tooltip.ts'

const tooltip = () => page.getByRole('tooltip')
const shown = () => document.querySelector('.ds3-tooltip')

test('a tooltip waits at first, then follows from one button to the next at once', async () => {
  await render(
    <div style={{ padding: 60 }}>
      <IconButton icon={Plus} label="Add" keys={['⌘', '', 'N', 'X']} />
      <IconButton icon={Plus} label="Insert" />
    </div>,
  )
  await page.getByRole('button', { name: 'Add' }).hover()
  expect(shown()).toBeNull()
  await expect.element(tooltip()).toHaveTextContent(`Add${modifierKey}N`)
  await page.getByRole('button', { name: 'Insert' }).hover()
  await vi.waitFor(() => expect(shown()?.textContent).toBe('Insert'), { timeout: 300 })
  await page.getByRole('button', { name: 'Insert' }).click()
  expect(shown()).toBeNull()
})

const places = [
  { name: 'below a control at the top edge', control: [100, 4], side: 'top', gives: { left: 90, top: 42 } },
  {
    name: 'left of a control at the right edge',
    control: [760, 300],
    side: 'right',
    gives: { left: 700, top: 304 },
  },
  { name: 'inside the left edge', control: [0, 300], side: 'bottom', gives: { left: 6, top: 338 } },
] as const
for (const { name, control, side, gives } of places) {
  test(`a tooltip stands ${name}`, () => {
    const [x, y] = control
    const place = placeTooltip(new DOMRect(x, y, 32, 32), { width: 52, height: 24 }, side, {
      width: 800,
      height: 600,
    })
    expect(place).toEqual(gives)
  })
}

test('a clicked info tip stays, leads to its guide by keyboard, and Escape closes it but not the dialog', async () => {
  const closed = vi.fn()
  await render(
    <Modal title="Automation" onClose={closed}>
      <InfoTip id="automation.photos" />
      <InfoTip id="no.such.tip" />
    </Modal>,
  )
  const button = page.getByRole('button', { name: /^Info: Woher/ })
  await button.click()
  await userEvent.hover(page.getByRole('button', { name: 'Schließen' }))
  await new Promise((resolve) => setTimeout(resolve, 250))
  const link = page.getByRole('link', { name: 'Mehr erfahren' })
  await expect.element(link).toBeVisible()

  await userEvent.keyboard('{Tab}')
  await expect.element(link).toHaveFocus()
  await expect.element(link).toHaveAttribute('href', '#help?guide=image-limit')
  await new Promise((resolve) => setTimeout(resolve, 400))
  await userEvent.keyboard('{Escape}')
  await expect.element(link).not.toBeInTheDocument()
  await expect.element(button).toHaveFocus()
  expect(closed).not.toHaveBeenCalled()
})

test('an info tip reached by keyboard stays while its text is clicked', async () => {
  await render(<InfoTip id="automation.photos" />)
  await userEvent.keyboard('{Tab}')
  const text = page.getByRole('tooltip').getByText(/^Fotos der Vorlage/)
  await text.click()
  await new Promise((resolve) => setTimeout(resolve, 400))
  await expect.element(text).toBeVisible()
})

test('from the link of an info tip at the end of a page, Tab leads on to its beginning', async () => {
  await render(
    <>
      <IconButton icon={Plus} label="Add" />
      <InfoTip id="automation.photos" />
    </>,
  )
  for (const _ of ['Add', 'the tip']) await userEvent.keyboard('{Tab}')
  const link = page.getByRole('link', { name: 'Mehr erfahren' })
  await expect.element(link).toBeVisible()
  await userEvent.keyboard('{Tab}')
  await expect.element(link).toHaveFocus()
  await userEvent.keyboard('{Tab}')
  await expect.element(page.getByRole('button', { name: 'Add' })).toHaveFocus()
})

test('info tips further down in a list that scrolls make its page no longer', async () => {
  await render(
    <div style={{ height: 100, overflow: 'auto' }}>
      <div style={{ height: 3000 }} />
      <InfoTip id="automation.photos" />
    </div>,
  )
  const { scrollHeight, clientHeight } = document.documentElement
  expect(scrollHeight).toBe(clientHeight)
  await expect.element(page.getByRole('button')).toHaveAccessibleDescription(/^Fotos der Vorlage|Woher/)
})
