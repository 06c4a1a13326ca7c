import { modifierKey, shortcut } from '../../clients/platform.ts'
import type { ShortcutGroup } from '../../kit/shortcut-group.ts'

const isApple = modifierKey === '⌘'
const withAlt = (key: string) => shortcut(isApple ? `⌥${key}` : `Alt+${key}`)

export const TIMELINE_SHORTCUTS: ShortcutGroup['shortcuts'] = [
  ['Abspielen / Pause', ['Leertaste']],
  ['Rückwärts · Stopp · Vorwärts', ['J · K · L']],
  ['Vorherige / nächste Slide', ['← →']],
  ['Slide am Abspielkopf teilen', [shortcut('B')]],
  ['Bis zum Abspielkopf kürzen (links · rechts)', ['Q · W']],
  ['Einrasten an/aus', ['N']],
  ['Einrasten kurz umkehren', [modifierKey, 'halten']],
  ['Zoomen', [`${shortcut('+')} · ${shortcut('−')}`]],
  ['Alles zeigen', ['⇧Z']],
  ['Stil kopieren · einfügen', [`${withAlt('C')} · ${withAlt('V')}`]],
  ['Szene entfernen', ['⌫']],
  ['Szene verschieben', [`${shortcut('⇧←')} · ${shortcut('⇧→')}`]],
  ['Rückgängig · Wiederholen', [`${shortcut('Z')} · ${shortcut('⇧Z')}`]],
  ['Untertitel teilen (beim Bearbeiten)', ['↩']],
]

export type TimelineCommand =
  | 'toggle-play'
  | 'shuttle'
  | 'next-edge'
  | 'previous-edge'
  | 'start'
  | 'end'
  | 'split'
  | 'trim-left'
  | 'trim-right'
  | 'toggle-snapping'
  | 'fit'
  | 'zoom-in'
  | 'zoom-out'
  | 'copy-style'
  | 'paste-style'
  | 'undo'
  | 'redo'
  | 'remove'
  | 'move-back'
  | 'move-on'
  | 'help'
  | 'escape'

type KeyPress = Pick<KeyboardEvent, 'key' | 'code' | 'metaKey' | 'ctrlKey' | 'altKey' | 'shiftKey'>

/** What a key does in the timeline. Where ⌥ gives another letter, the place of the key counts. */
export function timelineCommand({
  key: pressed,
  code,
  metaKey,
  ctrlKey,
  altKey,
  shiftKey,
}: KeyPress): TimelineCommand | null {
  const key = pressed.toLowerCase()
  if (metaKey || ctrlKey) {
    if (altKey && (key === 'c' || code === 'KeyC')) return 'copy-style'
    if (altKey && (key === 'v' || code === 'KeyV')) return 'paste-style'
    if (key === 'z') return shiftKey ? 'redo' : 'undo'
    if (shiftKey && key === 'arrowleft') return 'move-back'
    if (shiftKey && key === 'arrowright') return 'move-on'
    return withCommand[key] ?? plain[key] ?? null
  }
  if (key === 'z') return shiftKey ? 'fit' : null
  return withoutCommand[key] ?? plain[key] ?? null
}

const withCommand: Readonly<Record<string, TimelineCommand>> = {
  b: 'split',
  '=': 'zoom-in',
  '+': 'zoom-in',
  '-': 'zoom-out',
}

const withoutCommand: Readonly<Record<string, TimelineCommand>> = {
  j: 'shuttle',
  k: 'shuttle',
  l: 'shuttle',
  q: 'trim-left',
  w: 'trim-right',
  n: 'toggle-snapping',
}

const plain: Readonly<Record<string, TimelineCommand>> = {
  ' ': 'toggle-play',
  arrowright: 'next-edge',
  arrowleft: 'previous-edge',
  home: 'start',
  end: 'end',
  backspace: 'remove',
  delete: 'remove',
  '?': 'help',
  escape: 'escape',
}
