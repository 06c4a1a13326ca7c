/*
 * Checks how a key press becomes a command, without a page or an editor. Each press is a plain
 * object handed to the matching function, together with what the editor would know at that moment.
 * A table covers the single shortcuts, and separate tests cover nudging, typing over a new text
 * and the desktop program.
 */
import { expect, test } from 'vitest'
import { shortcutCommand } from './editor-shortcuts.ts'

type Keys = Partial<Parameters<typeof shortcutCommand>[0]>
/**
 * Unless a test says otherwise, something is selected and the editor runs in a browser.
 */
const press = (keys: Keys, state = {}) =>
  shortcutCommand(
    { key: '', code: '', metaKey: false, ctrlKey: false, altKey: false, shiftKey: false, ...keys },
    { native: false, hasSelection: true, ...state },
  )

/**
 * Several rows guard the order of the matchers: ⇧⌘Z also fits undo, and the German + has the code
 * that otherwise means "forward".
 */
const cases: [string, Keys, string | undefined][] = [
  ['⌘Z', { key: 'z', metaKey: true }, 'undo'],
  ['⇧⌘Z', { key: 'Z', metaKey: true, shiftKey: true }, 'redo'],
  ['Ctrl+Y', { key: 'y', ctrlKey: true }, 'redo'],
  ['⌥⌘C, which types ç', { key: 'ç', code: 'KeyC', metaKey: true, altKey: true }, 'copy-style'],
  ['⌘C', { key: 'c', metaKey: true }, undefined],
  ['⇧⌘G', { key: 'G', metaKey: true, shiftKey: true }, 'ungroup'],
  ['⌘0', { key: '0', code: 'Digit0', metaKey: true }, 'zoom-fit'],
  ['⌘+ on a German keyboard', { key: '+', code: 'BracketRight', metaKey: true }, 'zoom-in'],
  ['⇧1 on a German keyboard', { key: '!', code: 'Digit1', shiftKey: true }, 'zoom-fit'],
  ['⌥⇧L', { key: 'Ò', code: 'KeyL', altKey: true, shiftKey: true }, 'lock'],
  ['T', { key: 't' }, 'add-text'],
  ['⇧T', { key: 'T', shiftKey: true }, undefined],
  ['?', { key: '?', shiftKey: true }, 'help'],
  ['Tab', { key: 'Tab' }, 'next'],
]
for (const [name, keys, command] of cases) {
  test(`${name} is ${command ?? 'no shortcut'}`, () => expect(press(keys)?.command).toBe(command))
}

test('arrows nudge by one pixel, with shift by ten, and only what is selected', () => {
  expect(press({ key: 'ArrowLeft' })).toEqual({ command: 'nudge', dx: -1, dy: 0 })
  expect(press({ key: 'ArrowDown', shiftKey: true })).toEqual({ command: 'nudge', dx: 0, dy: 10 })
  for (const key of ['ArrowLeft', 'Backspace', 'Enter'])
    expect(press({ key }, { hasSelection: false })).toBeNull()
})

test('a new text may begin with a sign that needs ⌥', () => {
  // With ⌥, only a character other than a–z, a digit or a space counts as typed, which „ fulfils.
  const keys = { key: '„', code: 'Backquote', altKey: true }
  expect(press(keys, { awaitsText: true })).toEqual({ command: 'type' })
})

test('the menu of the desktop program keeps its keys', () => {
  const native = { native: true }
  expect(press({ key: '0', code: 'Digit0', metaKey: true }, native)).toBeNull()
  expect(press({ key: 'y', metaKey: true }, native)).toBeNull()
})
