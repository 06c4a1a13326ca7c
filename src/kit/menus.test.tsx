import './tokens.css'
import { expect, onTestFinished, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { slowClock } from '../../tests/support/slow-clock.ts'
import { openContextMenu } from './context-menu.ts'
import type { MenuItem } from './menu-items.ts'
import { ContextMenuHost, MenuButton } from './menus.tsx'
import { ignoreStrayPresses } from './stray-presses.ts'

const item = (name: string) => page.getByRole('menuitem', { name })

async function openMenu(more: MenuItem[] = []) {
  const chosen = vi.fn()
  const items: MenuItem[] = [
    { type: 'heading', label: 'Slide 3' },
    { label: 'Locked', disabled: true },
    {
      label: 'Duplicate',
      onSelect: () => chosen('Duplicate', document.querySelector('[data-state="open"]')),
    },
    '-',
    { label: 'Move', submenu: [{ label: 'Forward', onSelect: () => chosen('Forward') }, { label: 'Back' }] },
    ...more,
  ]
  await render(
    <MenuButton label="More" items={items}>
      …
    </MenuButton>,
  )
  const button = page.getByRole('button', { name: 'More' })
  button.element().focus()
  await userEvent.keyboard('{ArrowDown}')
  return { chosen, button }
}

test('the keyboard opens a menu, passes what can not be chosen, and closes it', async () => {
  const { chosen, button } = await openMenu()
  await expect.element(item('Duplicate')).toHaveFocus()
  await userEvent.keyboard('{ArrowUp}')
  await expect.element(item('Move')).toHaveFocus()
  await userEvent.keyboard('d')
  await expect.element(item('Duplicate')).toHaveFocus()
  await userEvent.keyboard('{Enter}')
  expect(chosen).toHaveBeenCalledOnce()
  await expect.element(button).toHaveFocus()
  await expect.element(button).toHaveAttribute('aria-expanded', 'false')
})

test('a submenu opens to the side and Escape closes one level at a time', async () => {
  const { chosen, button } = await openMenu()
  await userEvent.keyboard('m{ArrowRight}')
  await expect.element(item('Forward')).toHaveFocus()
  await userEvent.keyboard('{Escape}')
  await expect.element(item('Move')).toHaveFocus()
  await userEvent.keyboard('{Escape}')
  await expect.element(button).toHaveFocus()

  await userEvent.keyboard('{ArrowUp}{ArrowRight}{Enter}')
  expect(chosen).toHaveBeenCalledExactlyOnceWith('Forward')
  await expect.element(button).toHaveFocus()
})

test('a menu item that keeps the menu open leaves it open', async () => {
  const toggled = vi.fn()
  await openMenu([{ label: 'Zones', checked: true, keepOpen: true, onSelect: toggled }])
  await page.getByRole('menuitemcheckbox', { name: 'Zones' }).click()
  expect(toggled).toHaveBeenCalledOnce()
  await expect.element(page.getByRole('menu', { name: 'More' })).toBeVisible()
})

test('a context menu stays inside the window, replaces the menu before it, and goes when the window changes', async () => {
  await render(<ContextMenuHost />)
  const { button } = await openMenu()
  openContextMenu(innerWidth - 4, innerHeight - 4, [{ label: 'Here' }, { label: 'There' }], 'Slide 3')
  const menu = page.getByRole('menu', { name: 'Slide 3' })
  await expect.element(menu).toBeVisible()
  await expect.element(button).toHaveAttribute('aria-expanded', 'false')
  await vi.waitFor(() => {
    const { right, bottom } = menu.element().parentElement!.getBoundingClientRect()
    expect(right).toBeLessThanOrEqual(innerWidth - 7)
    expect(bottom).toBeLessThanOrEqual(innerHeight - 7)
  })
  window.dispatchEvent(new Event('resize'))
  await expect.element(menu).not.toBeInTheDocument()
})

test('chosen from with the pointer, a context menu gives the focus back before the next key', async () => {
  const keys: string[] = []
  await render(
    <>
      <button type="button" onKeyDown={({ key }) => keys.push(key)}>
        Lamp
      </button>
      <ContextMenuHost />
    </>,
  )
  page.getByRole('button', { name: 'Lamp' }).element().focus()
  openContextMenu(40, 40, [{ label: 'Lock' }, { label: 'Copy' }], 'Lamp')
  await item('Copy').click()
  await userEvent.keyboard('{Escape}')
  expect(keys).toEqual(['Escape'])
})

test('a key pressed twice by a hand that shakes opens a menu, and chooses nothing from it', async () => {
  ignoreStrayPresses()
  const { chosen, button } = await openMenu()
  await userEvent.keyboard('{Escape}')
  await expect.element(button).toHaveFocus()
  slowClock(50)
  onTestFinished(() => void dispatchEvent(new Event('repaired')))
  await userEvent.keyboard('{Enter}{Enter}')
  await expect.element(item('Duplicate')).toHaveFocus()
  expect(chosen).not.toHaveBeenCalled()
  await userEvent.keyboard('{ArrowDown}{ArrowUp}{Enter}')
  expect(chosen).toHaveBeenCalledOnce()
})
