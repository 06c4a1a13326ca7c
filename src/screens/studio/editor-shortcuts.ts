import { useEffect, useEffectEvent } from 'react'
import { isStandIn } from '../../kit/floating/lost-focus.ts'
import { isModalOpen } from '../../kit/modal-stack.ts'
import type { ShortcutGroup } from '../../kit/shortcut-group.ts'
import { isTextEntry } from '../../kit/text-entry.ts'

export type EditorCommandName =
  | 'undo'
  | 'redo'
  | 'copy-style'
  | 'paste-style'
  | 'duplicate'
  | 'select-all'
  | 'group'
  | 'ungroup'
  | 'backward'
  | 'forward'
  | 'zoom-fit'
  | 'zoom-100'
  | 'zoom-in'
  | 'zoom-out'
  | 'lock'
  | 'delete'
  | 'deselect'
  | 'edit'
  | 'type'
  | 'next'
  | 'previous'
  | 'nudge'
  | 'add-text'
  | 'add-sticker'
  | 'help'

export interface EditorCommand {
  command: EditorCommandName
  /** Pixels of the slide, for "nudge". */
  dx?: number
  dy?: number
}

type KeyPress = Pick<KeyboardEvent, 'key' | 'code' | 'metaKey' | 'ctrlKey' | 'altKey' | 'shiftKey'>

interface KeyState {
  /** Inside the desktop program, whose menu has some of the keys. */
  native: boolean
  hasSelection: boolean
  /** What is typed takes the place of a new text's placeholder, without opening it first. */
  awaitsText?: boolean
}

type Shortcut = [
  command: EditorCommandName,
  matches: (press: KeyPress, key: string, state: KeyState) => boolean,
]

/** The first that matches counts. Some keyboards give another letter with ⌥, so the place of the key counts too. */
const WITH_COMMAND: readonly Shortcut[] = [
  ['redo', ({ shiftKey }, key) => key === 'z' && shiftKey],
  ['undo', (_, key) => key === 'z'],
  ['redo', (_press, key, { native }) => key === 'y' && !native],
  ['copy-style', ({ altKey, code }, key) => altKey && (key === 'c' || code === 'KeyC')],
  ['paste-style', ({ altKey, code }, key) => altKey && (key === 'v' || code === 'KeyV')],
  ['duplicate', ({ altKey }, key) => key === 'd' && !altKey],
  ['select-all', ({ altKey }, key) => key === 'a' && !altKey],
  ['ungroup', ({ altKey, shiftKey }, key) => key === 'g' && !altKey && shiftKey],
  ['group', ({ altKey }, key) => key === 'g' && !altKey],
  // On a German keyboard, + lies where others have ].
  ['zoom-in', ({ code }, key) => key === '+' || key === '=' || code === 'Equal'],
  ['backward', ({ code }, key) => key === '[' || code === 'BracketLeft'],
  ['forward', ({ code }, key) => key === ']' || code === 'BracketRight'],
  [
    'zoom-fit',
    ({ shiftKey, code }, key, { native }) => (key === '0' || code === 'Digit0') && !shiftKey && !native,
  ],
  ['zoom-out', ({ code }, key) => key === '-' || code === 'Minus'],
]

/** On a Mac, one types many signs with ⌥, such as „ and @. */
const PLAIN: readonly Shortcut[] = [
  ['lock', ({ code, shiftKey, altKey }, key) => altKey && shiftKey && (key === 'l' || code === 'KeyL')],
  [
    'type',
    ({ altKey }, key, { awaitsText }) =>
      awaitsText === true && (altKey ? /^[^a-z0-9 ]$/ : /^[^ ]$/).test(key),
  ],
  ['zoom-fit', ({ code, shiftKey, altKey }) => code === 'Digit1' && shiftKey && !altKey],
  ['zoom-100', ({ code, shiftKey, altKey }) => code === 'Digit0' && shiftKey && !altKey],
  ['delete', (_, key, { hasSelection }) => hasSelection && (key === 'delete' || key === 'backspace')],
  ['deselect', (_, key) => key === 'escape'],
  ['edit', (_, key, { hasSelection }) => hasSelection && (key === 'enter' || key === 'f2')],
  ['previous', ({ shiftKey }, key) => key === 'tab' && shiftKey],
  ['next', (_, key) => key === 'tab'],
  ['add-text', ({ altKey, shiftKey }, key) => key === 't' && !altKey && !shiftKey],
  ['add-sticker', ({ altKey, shiftKey }, key) => key === 's' && !altKey && !shiftKey],
  ['help', ({ code, shiftKey }, key) => key === '?' || (shiftKey && code === 'Slash')],
]

const ARROWS: Readonly<Record<string, [x: number, y: number]>> = {
  arrowleft: [-1, 0],
  arrowright: [1, 0],
  arrowup: [0, -1],
  arrowdown: [0, 1],
}

export function shortcutCommand(press: KeyPress, state: KeyState): EditorCommand | null {
  const key = press.key.toLowerCase()
  const hasCommand = press.metaKey || press.ctrlKey
  const arrow = ARROWS[key]
  if (arrow && !hasCommand && !press.altKey && state.hasSelection) {
    const distance = press.shiftKey ? 10 : 1
    return { command: 'nudge', dx: arrow[0] * distance, dy: arrow[1] * distance }
  }
  const found = (hasCommand ? WITH_COMMAND : PLAIN).find(([, matches]) => matches(press, key, state))
  return found ? { command: found[0] } : null
}

function isInside(target: EventTarget | null, selector: string): boolean {
  return target instanceof Element && target.closest(selector) !== null
}

const isInDialog = (target: EventTarget | null) =>
  isInside(target, '[role="dialog"], dialog, [role="menu"]') || isModalOpen()
/** Whoever has moved a slider goes on with the keys of the slide; only the arrows are its own. */
const SLIDER = 'input[type="range"]'
const isTyping = (target: EventTarget | null) => isTextEntry(target) && !isInside(target, SLIDER)

export type ClipboardKind = 'copy' | 'cut' | 'paste'

export interface ShortcutInput extends KeyState {
  enabled: boolean
  /** Both answer whether they did anything; otherwise the key goes its usual way. */
  onCommand: (command: EditorCommand) => boolean
  onClipboard: (kind: ClipboardKind, event: ClipboardEvent) => boolean
}

export const CANVAS_AREA = '.editor-canvas'
/** Around the slide, where Tab goes from button to button. */
const CANVAS_TOOLS = '[role="toolbar"], .canvas-tools'
/** What lists name beside the selected element. */
const OTHERS = '.film-item, .layer-row:not([data-selected])'
/** A field for a text of the slide. */
export const SLIDE_TEXT = '[data-rich-text]'

export const isInStrip = (): boolean => document.activeElement?.matches('.film-thumb') === true

/** The strip's keys mean the slide that shows. */
export function focusShown(): void {
  requestAnimationFrame(() => document.querySelector<HTMLElement>('.film-thumb[aria-current]')?.focus())
}

/**
 * Beside the slide, its panel has just opened. On the way there, Tab would select what is on the slide, and the tools
 * for that would take the panel's place.
 */
export function leadToTools(): void {
  requestAnimationFrame(() =>
    document.querySelector<HTMLElement>('aside.inspector')?.focus({ preventScroll: true }),
  )
}

/** The next key means what has just been selected: "Delete" would take the whole slide that was clicked before. */
export function leaveStrip(): void {
  const { activeElement } = document
  if (activeElement instanceof HTMLElement && activeElement.closest('.film-item')) activeElement.blur()
}

/** The keys of the whole editor. A control that uses a key itself prevents its default. */
export function useEditorShortcuts(input: ShortcutInput): void {
  const keyPressed = useEffectEvent((event: KeyboardEvent) => {
    const { target } = event
    if (!input.enabled || event.defaultPrevented || isInDialog(target)) return
    const command = shortcutCommand(event, input)
    if (!command) return
    // A slide's text takes back what was typed in it; beyond that, the key is the editor's.
    const isUndo = command.command === 'undo' || command.command === 'redo'
    if (isTyping(target) && !(isUndo && isInside(target, SLIDE_TEXT))) return
    if (command.command === 'edit' && isInside(target, 'button, [role="button"]')) return
    // Between the choices of a group, and on a slider, the arrows are the only way by keyboard.
    if (command.command === 'nudge' && isInside(target, `input[type="radio"], ${SLIDER}`)) return
    // Whoever went there means that slide or layer, and not what is selected.
    const isForSelection = command.command === 'delete' || command.command === 'nudge'
    if (isForSelection && isInside(target, OTHERS) && !isStandIn(target)) return
    const isCycling = command.command === 'next' || command.command === 'previous'
    if (isCycling && (!isInside(target, CANVAS_AREA) || isInside(target, CANVAS_TOOLS))) return
    // A hand that rests on the keys means one copy.
    const isHeldOn = command.command === 'duplicate' && event.repeat
    if (!isHeldOn && !input.onCommand(command)) return
    event.preventDefault()
    if (command.command === 'add-text' || command.command === 'select-all') leaveStrip()
  })
  const clipboardUsed = useEffectEvent((event: ClipboardEvent) => {
    // Where nothing has the focus, its target may be whatever stands last in the page, as a menu that is just closing.
    if (!input.enabled || isInDialog(document.activeElement)) return
    if (isTyping(event.target) || isTyping(document.activeElement)) return
    const kind = event.type as ClipboardKind
    if (kind !== 'paste' && !document.getSelection()?.isCollapsed) return
    if (!input.onClipboard(kind, event)) return
    event.preventDefault()
    leaveStrip()
  })
  useEffect(() => {
    const kinds: ClipboardKind[] = ['copy', 'cut', 'paste']
    window.addEventListener('keydown', keyPressed)
    for (const kind of kinds) document.addEventListener(kind, clipboardUsed)
    return () => {
      window.removeEventListener('keydown', keyPressed)
      for (const kind of kinds) document.removeEventListener(kind, clipboardUsed)
    }
  }, [])
}

export function editorShortcutGroups(native: boolean): ShortcutGroup[] {
  return [
    {
      title: 'Auswahl',
      shortcuts: [
        ['Nächste Ebene', ['Tab']],
        ['Bearbeiten', ['↩']],
        ['Auswahl aufheben', ['Esc']],
        ['Alles auswählen', ['⌘', 'A']],
        ['Verschieben', ['←', '→', '↑', '↓']],
        ['10 px verschieben', ['⇧', '←']],
        ['Gerade verschieben', ['⇧', 'Ziehen']],
        ['In 15°-Schritten drehen', ['⇧', 'Drehen']],
      ],
    },
    {
      title: 'Ebenen',
      shortcuts: [
        ['Text hinzufügen', ['T']],
        ['Sticker hinzufügen', ['S']],
        ['Duplizieren', ['⌘', 'D']],
        ['Kopieren und einfügen', ['⌘', 'C', 'V']],
        ['Stil kopieren', ['⌥', '⌘', 'C']],
        ['Stil einfügen', ['⌥', '⌘', 'V']],
        ['Löschen', ['⌫']],
        ['Vor · zurück', ['⌘', ']', '⌘', '[']],
        ['Position sperren', ['⌥', '⇧', 'L']],
        ['Gruppieren', ['⌘', 'G']],
      ],
    },
    {
      title: 'Slides & Werte',
      shortcuts: [
        ['Slide wechseln (Leiste)', ['↑', '↓']],
        ['Slide verschieben (Leiste)', ['⌥', '↑', '↓']],
        ['Zahl ändern: Beschriftung ziehen', ['⇧', 'Ziehen']],
        ['Ziehen abbrechen', ['Esc']],
      ],
    },
    {
      title: 'Ansicht',
      shortcuts: [
        ['Einpassen', native ? ['⇧', '1'] : ['⌘', '0']],
        ['100 %', ['⇧', '0']],
        ['Zoomen', ['⌘', 'Scrollen']],
        ['Schwenken', ['Leertaste', 'Ziehen']],
        ['Hilfslinien aus', ['⌘', 'Ziehen']],
        ['Abstände zeigen', ['⌥']],
        ['Rückgängig', ['⌘', 'Z']],
      ],
    },
  ]
}
