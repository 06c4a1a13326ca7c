import type { IconNode } from 'lucide'
import type { ReactNode } from 'react'

export interface MenuAction {
  type?: undefined
  id?: string
  /** Texts come translated. */
  label: string
  hint?: string
  icon?: IconNode
  /** In place of an icon, such as the mark of a brand. */
  mark?: ReactNode
  /** Shown at the right, for example ⌘D. */
  shortcut?: string
  danger?: boolean
  disabled?: boolean
  /** Present: the item is a check item, or one of several with `radio`. */
  checked?: boolean
  radio?: boolean
  submenu?: MenuItem[]
  /** The menu stays open after a choice. */
  keepOpen?: boolean
  onSelect?: () => void
  testId?: string
}

/** '-' is a dividing line. Empty entries are skipped, so callers can write `condition && {…}`. */
export type MenuItem = MenuAction | { type: 'heading'; label: string } | '-' | null | undefined | false

export function isMenuAction(item: MenuItem): item is MenuAction {
  return typeof item === 'object' && item !== null && item.type !== 'heading'
}

/** Where a key leads from the current item. Headings, lines and disabled items are passed over. */
export function nextMenuIndex(
  items: readonly MenuItem[],
  current: number,
  key: string,
  character = '',
): number {
  const stops = items.flatMap((item, index) => (isMenuAction(item) && !item.disabled ? [index] : []))
  if (stops.length === 0) return -1
  const position = stops.indexOf(current)
  if (character) {
    const start = character.toLowerCase()
    const around = [...stops.slice(position + 1), ...stops.slice(0, position + 1)]
    const startsSo = (index: number) => {
      const item = items[index]
      return isMenuAction(item) && item.label.toLowerCase().startsWith(start)
    }
    return around.find(startsSo) ?? current
  }
  if (key === 'Home') return stops[0]!
  if (key === 'End') return stops.at(-1)!
  if (key === 'ArrowUp') return stops.at(position < 0 ? -1 : position - 1)!
  if (key === 'ArrowDown') return stops[(position + 1) % stops.length]!
  return current
}
