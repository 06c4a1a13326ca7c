import { RAIL_PAGES } from '../../models/navigation/app-pages.ts'

type KeyInput = Pick<
  KeyboardEvent,
  'key' | 'metaKey' | 'ctrlKey' | 'altKey' | 'shiftKey' | 'repeat' | 'defaultPrevented'
>

const FIXED_KEYS: Readonly<Record<string, string>> = {
  k: 'quick-open',
  K: 'quick-open',
  ',': 'settings',
  '\\': 'toggle-rail',
}

/** ⌘ or Ctrl with K, comma, backslash or the number of a rail page. */
export function keyCommand(event: KeyInput): string | undefined {
  if (event.defaultPrevented || event.repeat) return undefined
  if (event.altKey || event.shiftKey || !(event.metaKey || event.ctrlKey)) return undefined
  if (/^[1-9]$/.test(event.key)) return RAIL_PAGES[Number(event.key) - 1]?.page
  return FIXED_KEYS[event.key]
}
