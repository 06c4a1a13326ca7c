import {
  type ComponentProps,
  type JSX,
  type KeyboardEvent,
  type MouseEvent,
  type ReactNode,
  useEffect,
  useEffectEvent,
  useId,
  useLayoutEffect,
  useRef,
  useState,
} from 'react'
import { type ContextMenu, closeContextMenu, useContextMenu } from './context-menu.ts'
import type { Anchor } from './floating/anchor.ts'
import { returnFocus } from './floating/focus.ts'
import { Popover } from './floating/Popover.tsx'
import type { Align, Side } from './floating/place-anchored.ts'
import { type MenuCloseReason, MenuItems, type MenuStart } from './MenuItems.tsx'
import type { MenuItem } from './menu-items.ts'
import { Tooltip } from './Tooltip.tsx'

/** A menu beside its anchor. Opening one closes any other. */
export function MenuList({
  open,
  anchor,
  onClose,
  items,
  label,
  side = 'bottom',
  align = 'start',
  className,
  width,
  initial,
  testId,
}: {
  open: boolean
  anchor: Anchor
  onClose: (reason: MenuCloseReason) => void
  items: readonly MenuItem[]
  label: string
  side?: Side
  align?: Align
  className?: string
  /** In pixels, at the usual text size. */
  width?: number
  initial?: MenuStart
  testId?: string
}): JSX.Element {
  // Opened again while it still fades out, the menu starts afresh.
  const [opening, setOpening] = useState({ open, count: 0 })
  if (open !== opening.open) setOpening({ open, count: opening.count + (open ? 1 : 0) })

  return (
    <Popover
      open={open}
      anchor={anchor}
      side={side}
      align={align}
      // Grows with the text.
      width={width && `${width / 16}rem`}
      role="none"
      className={className ? `ds3-menu ${className}` : 'ds3-menu'}
      autoFocus={false}
      exclusive
      testId={testId}
      onClose={onClose}
    >
      <MenuItems
        key={opening.count}
        items={items}
        label={label}
        initial={initial}
        open={open}
        onClose={onClose}
      />
    </Popover>
  )
}

/** A button that opens a menu. */
export function MenuButton({
  items,
  label,
  children,
  className = 'icon-button',
  menuClassName,
  side = 'bottom',
  align = 'end',
  width,
  title,
  disabled,
  buttonProps,
  testId,
  onOpenChange,
}: {
  /** A function is only called while the menu is open. */
  items: readonly MenuItem[] | (() => readonly MenuItem[])
  label: string
  children: ReactNode
  className?: string
  menuClassName?: string
  side?: Side
  align?: Align
  width?: number
  /** The button's tooltip. */
  title?: string
  disabled?: boolean
  buttonProps?: ComponentProps<'button'>
  testId?: string
  onOpenChange?: (open: boolean) => void
}): JSX.Element {
  const id = `ds3-menubtn-${useId().replaceAll(':', '')}`
  const button = useRef<HTMLButtonElement>(null)
  const [start, setStart] = useState<MenuStart | null>(null)
  // A closing menu keeps the items it had.
  const [lastItems, setLastItems] = useState<readonly MenuItem[]>([])
  const open = start !== null
  const itemsNow = () => (typeof items === 'function' ? items() : items)

  const change = (next: MenuStart | null) => {
    if (open && next === null) setLastItems(itemsNow())
    setStart(next)
    if ((next !== null) !== open) onOpenChange?.(next !== null)
  }
  const clicked = (event: MouseEvent<HTMLButtonElement>) => {
    buttonProps?.onClick?.(event)
    change(open ? null : 'first')
  }
  const keyPressed = (event: KeyboardEvent<HTMLButtonElement>) => {
    buttonProps?.onKeyDown?.(event)
    if (event.key !== 'ArrowDown' && event.key !== 'ArrowUp') return
    event.preventDefault()
    change(event.key === 'ArrowDown' ? 'first' : 'last')
  }

  return (
    <>
      <Tooltip label={title} disabled={open}>
        <button
          type="button"
          {...buttonProps}
          ref={button}
          id={id}
          className={className}
          aria-label={buttonProps?.['aria-label'] ?? label}
          aria-haspopup="menu"
          aria-expanded={open}
          disabled={disabled}
          data-testid={testId}
          onClick={clicked}
          onKeyDown={keyPressed}
        >
          {children}
        </button>
      </Tooltip>
      <MenuList
        open={open}
        anchor={button}
        items={open ? itemsNow() : lastItems}
        label={label}
        side={side}
        align={align}
        width={width}
        className={menuClassName}
        initial={start ?? 'first'}
        onClose={() => change(null)}
      />
    </>
  )
}

/** Shows the shared context menu. Mounted once, at the root of the interface. */
export function ContextMenuHost(): JSX.Element | null {
  const current = useContextMenu()
  const [last, setLast] = useState<ContextMenu | null>(current)
  if (current && current !== last) setLast(current)
  const open = current !== null

  useEffect(() => {
    if (!open) return
    window.addEventListener('resize', closeContextMenu)
    return () => window.removeEventListener('resize', closeContextMenu)
  }, [open])

  const menu = current ?? last
  const closed = useEffectEvent(() => {
    const isInMenu = (node: Node | null) => node instanceof Element && node.closest('.ds3-menu') !== null
    if (menu) returnFocus({ contains: isInMenu }, menu.openedFrom)
  })
  useLayoutEffect(() => {
    if (!open) closed()
  }, [open])
  return (
    menu && (
      <MenuList
        key={menu.key}
        open={open}
        anchor={menu}
        items={menu.items}
        label={menu.label}
        onClose={closeContextMenu}
      />
    )
  )
}
