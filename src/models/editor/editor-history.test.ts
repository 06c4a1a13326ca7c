import { beforeEach, describe, expect, test, vi } from 'vitest'
import type { Slide } from '../slide/slide-types.ts'
import { createEditorHistory, type EditorHistoryOptions, type EditorSnapshot } from './editor-history.ts'

/** An editor in small: it shows a state and hands it over after every change. */
function anEditor(options: EditorHistoryOptions<string> = {}) {
  const history = createEditorHistory<string>({
    describe: (before, after) => `${before.slides[0]?.title}→${after.slides[0]?.title}`,
    ...options,
  })
  const other = { title: 'Zweite' } as Slide
  let shown: EditorSnapshot = { slides: [{ title: 'A' } as Slide, other], theme: 'paper', studioImage: '' }
  let time = 0
  history.observe(shown, 'draft', time)
  history.setRestore((state) => {
    shown = state
  })
  return {
    history,
    title: () => shown.slides[0]?.title,
    render: () => history.observe(shown, 'draft', time),
    type(title: string, afterMs = 1000) {
      time += afterMs
      shown = { ...shown, slides: [{ ...shown.slides[0]!, title }, ...shown.slides.slice(1)] }
      return history.observe(shown, 'draft', time)
    },
  }
}

let editor: ReturnType<typeof anEditor>
beforeEach(() => {
  editor = anEditor()
})

test('a step is undone and done again, and named', () => {
  const { history } = editor
  expect([history.canUndo, editor.render()]).toEqual([false, false])
  editor.type('B')
  editor.type('C')
  expect([history.undoMeta, history.undo(), editor.title()]).toEqual(['B→C', true, 'B'])
  expect(editor.render()).toBe(false)
  expect([history.redoMeta, history.redo(), editor.title()]).toEqual(['B→C', true, 'C'])
  editor.render()
  history.undo()
  editor.render()
  editor.type('D', 0)
  expect([history.size, history.canRedo, history.undoMeta]).toEqual([3, false, 'B→D'])
})

test('what came from elsewhere is no step, and stays when others are undone', () => {
  const { history } = editor
  editor.type('B')
  const { slides, ...look } = history.current!
  history.join({ ...look, slides: [slides[0]!, { title: 'Theirs' } as Slide] })
  expect([history.size, history.undo(), editor.title()]).toEqual([2, true, 'A'])
  expect(history.current?.slides[1]?.title).toBe('Theirs')
})

test('whoever goes back over what others changed, too, keeps the rest of what came from them', () => {
  const { history, type, title, render } = editor
  type('B')
  const { slides, ...look } = history.current!
  const theirs = (first: string, second: string) => [{ title: first } as Slide, { title: second } as Slide]
  history.join({ ...look, slides: theirs('Theirs', slides[1]!.title) })
  history.join({ ...look, slides: theirs('Theirs', 'Arrived later') })
  history.undo()
  expect([title(), history.current?.slides[1]?.title]).toEqual(['A', 'Arrived later'])
  render()
  history.redo()
  expect(title()).toBe('Theirs')
})

test('quick typing is one step, a pause begins another', () => {
  for (const [title, afterMs] of [
    ['B', 1000],
    ['C', 500],
    ['D', 500],
    ['E', 501],
  ] as const)
    editor.type(title, afterMs)
  expect([editor.history.size, editor.history.undoMeta]).toEqual([3, 'D→E'])
  editor.history.undo()
  expect(editor.title()).toBe('D')
})

describe('a gesture', () => {
  beforeEach(() => {
    editor.type('B')
    editor.history.beginGesture()
    editor.type('C')
    editor.type('D')
  })

  test('is one step however long it takes', () => {
    editor.history.endGesture()
    editor.type('E', 0)
    expect(editor.history.size).toBe(4)
  })

  test('that ends where it began leaves no step', () => {
    expect(editor.type('B')).toBe(true)
    editor.history.endGesture()
    expect([editor.history.size, editor.history.undoMeta]).toEqual([2, 'A→B'])
  })

  test('that is cancelled takes its step along', () => {
    editor.history.cancelGesture()
    editor.history.endGesture()
    editor.type('B')
    expect([editor.history.size, editor.type('C', 0), editor.history.size]).toEqual([2, true, 3])
  })
})

test('only the newest steps are kept, and never those of another draft', () => {
  const small = anEditor({ maxEntries: 3 })
  for (const title of 'BCDE') small.type(title)
  expect([small.history.size, small.history.undo(), small.history.undo(), small.history.undo()]).toEqual([
    3,
    true,
    true,
    false,
  ])
  expect(small.title()).toBe('C')
  small.history.observe({ slides: [] }, 'other draft', 0)
  expect([small.history.size, small.history.canRedo]).toEqual([1, false])
})

test('changing a shown slide in place does not reach the past', () => {
  const slide = { title: 'A', layers: [{ id: 'a' }] } as unknown as Slide
  const history = createEditorHistory()
  history.observe({ slides: [slide] }, 1)
  history.observe({ slides: [{ ...slide, title: 'B' }] }, 1)
  slide.layers.length = 0
  const restore = vi.fn()
  history.undo(restore)
  expect(restore.mock.calls[0]![0].slides[0].layers).toEqual([{ id: 'a' }])
})
