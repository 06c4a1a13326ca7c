import './menus.css'
import { Check, ChevronRight } from 'lucide'
import { type JSX, type KeyboardEvent, type PointerEvent, useLayoutEffect, useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import { writtenKeys } from '../clients/platform.ts'
import { focusQuietly } from './floating/focus.ts'
import { Popover } from './floating/Popover.tsx'
import { Icon } from './Icon.tsx'
import { isMenuAction, type MenuAction, type MenuItem, nextMenuIndex } from './menu-items.ts'

export type MenuCloseReason = 'select' | 'escape' | 'tab' | 'outside' | 'exclusive' | 'blur' | 'scrim'

/** Where the keyboard begins. */
export type MenuStart = 'first' | 'last' | 'none'

interface MenuItemsProps {
  items: readonly MenuItem[]
  label?: string
  labelledBy?: string
  onClose: (reason: MenuCloseReason) => void
  /** Only in a submenu: back to its item. */
  onBack?: () => void
  initial?: MenuStart
  /** False while the menu fades out: its submenus go with it. */
  open: boolean
}

interface OpenSubmenu {
  index: number
  initial: MenuStart
}

/** A list of commands with submenus, worked by keyboard or pointer. */
export function MenuItems({
  items,
  label,
  labelledBy,
  onClose,
  onBack,
  initial = 'first',
  open,
}: MenuItemsProps): JSX.Element {
  const list = useRef<HTMLDivElement>(null)
  const pointer = useRef<{ x: number; y: number } | null>(null)
  const [active, setActive] = useState(() =>
    initial === 'none' ? -1 : nextMenuIndex(items, -1, initial === 'last' ? 'End' : 'Home'),
  )
  const [submenu, setSubmenu] = useState<OpenSubmenu | null>(null)

  useLayoutEffect(() => {
    if (!open) return
    const row = list.current?.querySelector(`:scope > [data-index="${active}"]`) ?? list.current
    if (row && row !== document.activeElement) focusQuietly(row)
    if (active >= 0) row?.scrollIntoView({ block: 'nearest' })
  }, [active, open])

  const choose = (index: number, byKeyboard: boolean) => {
    const item = items[index]
    if (!isMenuAction(item) || item.disabled) return
    if (item.submenu) {
      setSubmenu({ index, initial: byKeyboard ? 'first' : 'none' })
      return
    }
    // The menu is gone, and the focus back at its button, before the command runs: it may open a dialog.
    if (!item.keepOpen) flushSync(() => onClose('select'))
    item.onSelect?.()
  }

  const keyPressed = (event: KeyboardEvent) => {
    if (submenu) return
    const taken = () => {
      event.preventDefault()
      event.stopPropagation()
    }
    const item = items[active]
    if (event.key === 'Tab') onClose('tab')
    else if (['ArrowDown', 'ArrowUp', 'Home', 'End'].includes(event.key)) {
      taken()
      setActive(nextMenuIndex(items, active, event.key))
    } else if (event.key === 'Enter' || event.key === ' ') {
      taken()
      choose(active, true)
    } else if (event.key === 'ArrowRight' && isMenuAction(item) && item.submenu) {
      taken()
      choose(active, true)
    } else if (event.key === 'ArrowLeft' && onBack) {
      taken()
      onBack()
    } else if (event.key === 'Escape') {
      taken()
      if (onBack) onBack()
      else onClose('escape')
    } else if (event.key.length === 1 && !event.metaKey && !event.ctrlKey && !event.altKey) {
      const found = nextMenuIndex(items, active, '', event.key)
      if (found === active) return
      taken()
      setActive(found)
    }
  }

  const pointerMoved = (event: PointerEvent) => {
    // A menu that opens under the resting pointer must not pick what lies there.
    const before = pointer.current
    pointer.current = { x: event.clientX, y: event.clientY }
    if (!before || (before.x === event.clientX && before.y === event.clientY)) return
    const row = event.target instanceof Element ? event.target.closest('[data-index]') : null
    if (!row || row.parentElement !== list.current) return
    const index = Number(row.getAttribute('data-index'))
    const item = items[index]
    if (index === active || !isMenuAction(item)) return
    setActive(item.disabled ? -1 : index)
    setSubmenu(!item.disabled && item.submenu ? { index, initial: 'none' } : null)
  }

  const back = (index: number) => {
    setSubmenu(null)
    focusQuietly(list.current?.querySelector(`:scope > [data-index="${index}"]`) ?? null)
  }

  return (
    <div
      ref={list}
      className="menu"
      role="menu"
      aria-label={labelledBy ? undefined : label}
      aria-labelledby={labelledBy}
      tabIndex={-1}
      onKeyDown={keyPressed}
      onPointerMove={pointerMoved}
      onContextMenu={(event) => event.preventDefault()}
    >
      {items.map((item, index) => {
        if (!item) return null
        if (item === '-') return <hr key={index} className="menu-line" />
        if (!isMenuAction(item)) {
          return (
            <div key={index} className="menu-heading" role="presentation">
              {item.label}
            </div>
          )
        }
        return (
          <MenuRow
            key={item.id ?? index}
            index={index}
            item={item}
            active={index === active}
            submenu={submenu?.index === index ? submenu : null}
            open={open}
            onChoose={() => choose(index, false)}
            onFocus={() => !item.disabled && setActive(index)}
            onClose={onClose}
            onBack={() => back(index)}
          />
        )
      })}
    </div>
  )
}

function MenuRow({
  index,
  item,
  active,
  submenu,
  open,
  onChoose,
  onFocus,
  onClose,
  onBack,
}: {
  index: number
  item: MenuAction
  active: boolean
  submenu: OpenSubmenu | null
  open: boolean
  onChoose: () => void
  onFocus: () => void
  onClose: (reason: MenuCloseReason) => void
  onBack: () => void
}): JSX.Element {
  const row = useRef<HTMLButtonElement>(null)
  const isCheck = item.checked !== undefined
  const checkRole = isCheck ? 'menuitemcheckbox' : 'menuitem'
  const semantics = {
    role: item.radio ? 'menuitemradio' : checkRole,
    'aria-checked': item.radio || isCheck ? Boolean(item.checked) : undefined,
    'aria-haspopup': item.submenu && ('menu' as const),
    'aria-expanded': item.submenu && submenu !== null,
  }
  return (
    <>
      <button
        ref={row}
        type="button"
        {...semantics}
        className={item.danger ? 'menu-item menu-item-danger' : 'menu-item'}
        data-index={index}
        data-testid={item.testId}
        aria-disabled={item.disabled || undefined}
        tabIndex={active ? 0 : -1}
        onClick={onChoose}
        onFocus={onFocus}
      >
        <span className="menu-mark">
          {item.mark ?? (item.checked ? <Icon icon={Check} /> : item.icon && <Icon icon={item.icon} />)}
        </span>
        <span className="menu-label">
          {item.label}
          {item.hint && <span className="menu-hint">{item.hint}</span>}
        </span>
        {item.mark && item.checked && <Icon icon={Check} size={14} />}
        {item.shortcut && <span className="menu-shortcut">{writtenKeys(item.shortcut)}</span>}
        {item.submenu && (
          <span className="menu-more">
            <Icon icon={ChevronRight} size={14} />
          </span>
        )}
      </button>
      {item.submenu && submenu && (
        <Popover
          open={open}
          anchor={row}
          side="right"
          offset={2}
          role="none"
          className="ds3-menu"
          autoFocus={false}
          returnFocus={false}
          closeOnOutside={false}
          onClose={onBack}
        >
          <MenuItems
            items={item.submenu}
            label={item.label}
            initial={submenu.initial}
            open={open}
            onClose={onClose}
            onBack={onBack}
          />
        </Popover>
      )}
    </>
  )
}
