import { expect, test, vi } from 'vitest'
import {
  clearRichSelection,
  getRichSelection,
  setRichSelection,
  subscribeRichSelection,
} from './rich-selection.ts'

test('toolbars follow the selection, not every rendering of its field', () => {
  const listener = vi.fn()
  const unsubscribe = subscribeRichSelection(listener)
  const selection = { owner: 'a', scope: 'title', start: 0, end: 3, color: null, apply: () => {} }
  const apply = () => {}
  setRichSelection(selection)
  setRichSelection({ ...selection, apply })
  expect(listener).toHaveBeenCalledTimes(1)
  expect(getRichSelection()?.apply).toBe(apply)

  clearRichSelection('b')
  expect(getRichSelection()).not.toBeNull()
  clearRichSelection('a')
  unsubscribe()
  setRichSelection(selection)
  expect(listener).toHaveBeenCalledTimes(2)
  clearRichSelection()
})
