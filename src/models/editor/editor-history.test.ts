import { beforeEach, describe, expect, test, vi } from 'vitest'
import { normalizeClientLayer } from '../slide/layers.ts'
import type { Slide, SlideDesign, SlideLayer } from '../slide/slide-types.ts'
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

test('original pictures come back together with the right to use them', () => {
  const { history } = editor
  const { slides, ...look } = history.current!
  const original = { ...slides[0]!, image: '/media/7-1.jpg' }
  history.observe({ ...look, slides: [original], sourceImageRights: true }, 'draft', 1000)
  history.observe({ ...look, slides, sourceImageRights: false }, 'draft', 2000)
  history.undo()
  expect(history.current).toMatchObject({ slides: [original], sourceImageRights: true })
})

test('texts beside the slides are taken back with a translation; typed alone, they are no step and stay', () => {
  const history = createEditorHistory()
  const texts = {
    brand: 'Loma',
    draftTitle: 'Brot',
    topic: 'Brot',
    caption: 'Warm',
    pendingTranslation: { to: 'fr' },
  }
  const french = { ...texts, draftTitle: 'Pain', caption: 'Chaud', pendingTranslation: null }
  const [bread, pain] = [[{ title: 'Brot' } as Slide], [{ title: 'Pain' } as Slide]]
  history.observe({ slides: bread, texts }, 1, 0)
  expect(history.observe({ slides: bread, texts: { ...texts, topic: 'Brot backen' } }, 1, 100)).toBe(false)
  history.observe({ slides: pain, texts: { ...french, topic: 'Brot backen' } }, 1, 200)
  history.observe({ slides: pain, texts: { ...french, topic: 'Brot backen', caption: 'Typed' } }, 1, 300)
  expect([history.size, history.undo()]).toEqual([2, true])
  const before = { slides: bread, texts: { ...texts, topic: 'Brot backen', caption: 'Typed' } }
  expect(history.current).toMatchObject(before)
  history.redo()
  expect(history.current).toMatchObject({
    slides: pain,
    texts: { ...french, topic: 'Brot backen', caption: 'Typed' },
  })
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

/** What is shown after one's own last change is taken back, with that of another since. */
function undone(before: Slide[], after: Slide[], theirs: Slide[]): Slide[] {
  const history = createEditorHistory()
  const shown: Slide[][] = []
  history.observe({ slides: before }, 'draft')
  history.observe({ slides: after }, 'draft')
  history.join({ slides: theirs })
  history.undo(({ slides }) => shown.push(slides))
  return shown[0]!
}

const slide = (title: string, more: Partial<Slide> = {}): Slide => ({
  ...{ title, body: '', image: '', imagePrompt: '', design: null, layers: [] },
  ...more,
})
const text = (id: string, words: string, more = {}) => normalizeClientLayer({ id, text: words, ...more })!

const BLUE = '[[#0a84ff|Tea]]'
const words = [
  { name: 'words before', own: ['Tea', 'Tea at noon'], theirs: 'Green Tea at noon', gives: 'Green Tea' },
  { name: 'words after', own: ['Tea', 'Tea at noon'], theirs: 'Tea at noon, always', gives: 'Tea, always' },
  {
    name: 'words on both sides',
    own: ['My tea', 'My hot tea'],
    theirs: 'Oh! My hot tea 🍵',
    gives: 'Oh! My tea 🍵',
  },
  { name: 'words beside coloured ones', own: ['Tea', BLUE], theirs: `Green ${BLUE}`, gives: 'Green Tea' },
  { name: 'colours', own: ['Tea', 'Tea at noon'], theirs: `${BLUE} at noon`, gives: BLUE },
  { name: 'signs of several parts', own: ['🍵', '🍵🍰'], theirs: '👩‍🍳🍵🍰', gives: '👩‍🍳🍵' },
  {
    name: 'words without spaces',
    own: ['朝のお茶', '朝のお茶です'],
    theirs: '今朝のお茶です',
    gives: '今朝のお茶',
  },
  {
    name: 'nothing in words that mean the same in another language',
    own: ['Open the window before you go to bed', 'Mach das Fenster auf'],
    theirs: 'Mach das große Fenster auf',
    gives: 'Open the window before you go to bed',
  },
  {
    name: 'nothing in another text that has the same number',
    own: ['3 recipes for the whole week', '3 quick lunches to pack tonight'],
    theirs: '3 really quick lunches to pack tonight',
    gives: '3 recipes for the whole week',
  },
  {
    name: 'a word between two of the own ones',
    own: ['Why your morning tea tastes bitter', 'Why my morning coffee tastes sour'],
    theirs: 'Why my evening coffee tastes sour',
    gives: 'Why your evening tea tastes bitter',
  },
  { name: 'nothing in its own place', own: ['Tea', 'Tea at noon'], theirs: 'Coffee', gives: 'Tea' },
]
for (const { name, own, theirs, gives } of words) {
  test(`whoever takes back words leaves what another has written since: ${name}`, () => {
    const written = (title: string) => [slide(title, { layers: [text('a', title)] })]
    expect(undone(written(own[0]!), written(own[1]!), written(theirs))).toEqual(written(gives))
  })
}

const [one, two, three] = [slide('One'), slide('Two'), slide('Three')]
const designed = (layers: SlideLayer[], design: SlideDesign) => slide('Tea', { layers, design })
const others = [
  {
    name: 'elements, and traits of the same one',
    before: [designed([text('a', 'A'), text('b', 'B')], { titleX: 0.1, titleFontSize: 40 })],
    after: [designed([text('a', 'A', { x: 0.2 }), text('b', 'B')], { titleX: 0.2, titleFontSize: 40 })],
    theirs: [designed([text('a', 'New', { x: 0.2 }), text('c', 'C')], { titleX: 0.2, titleFontSize: 60 })],
    gives: [designed([text('a', 'New'), text('c', 'C')], { titleX: 0.1, titleFontSize: 60 })],
  },
  {
    name: 'words on a new slide',
    before: [one],
    after: [one, two],
    theirs: [one, slide('Two', { body: 'Theirs' })],
    gives: [one, slide('Two', { body: 'Theirs' })],
  },
  {
    name: 'nothing but the times that the film gave',
    before: [one],
    after: [one, two],
    theirs: [slide('One', { videoDurationSeconds: 3 }), slide('Two', { videoDurationSeconds: 3 })],
    gives: [slide('One', { videoDurationSeconds: 3 })],
  },
  {
    name: 'nothing but the picture that a new slide waited for, as a copy does',
    before: [one],
    after: [one, slide('Two', { imagePending: 'c1:0' })],
    theirs: [one, slide('Two', { image: '/media/late.png', design: { titleShadow: true } as SlideDesign })],
    gives: [one],
  },
  {
    name: 'the place that waits for an AI picture, which came while a photo was there',
    before: [slide('One', { imagePending: 'c1:0' })],
    after: [slide('One', { imagePending: 'c1:0', image: '/media/own.png' })],
    theirs: [slide('One', { image: '/media/own.png' })],
    gives: [slide('One', { imagePending: 'c1:0' })],
  },
  {
    name: 'the only slide that is left',
    before: [one],
    after: [one, two],
    theirs: [two],
    gives: [two],
  },
  {
    name: 'words on slides that were moved',
    before: [one, two, three],
    after: [three, one, two],
    theirs: [three, slide('New'), slide('One', { body: 'Theirs' }), two],
    gives: [slide('One', { body: 'Theirs' }), two, three, slide('New')],
  },
]
for (const { name, before, after, theirs, gives } of others) {
  test(`an undo leaves what another has done since: ${name}`, () => {
    expect(undone(before, after, theirs)).toEqual(gives)
  })
}

test('a slide that found no room when its deletion was undone comes back as soon as another one is deleted', () => {
  const history = createEditorHistory()
  const titles = () => history.current?.slides.map(({ title }) => title)
  history.observe({ slides: [one, two, three] }, 'draft', 0)
  history.observe({ slides: [two, three] }, 'draft', 1000)
  history.join({ slides: [two, three, slide('Theirs')] })
  history.awaitRoom()
  history.observe({ slides: [two, slide('Theirs')] }, 'draft', 2000)
  history.observe({ slides: [slide('Edited'), slide('Theirs')] }, 'draft', 2100)
  const seen = [titles()]
  while (history.undo(() => {})) seen.push(titles())
  expect(seen).toEqual([
    ['Edited', 'Theirs'],
    ['Two', 'Theirs'],
    ['One', 'Two', 'Theirs'],
    ['One', 'Two', 'Three', 'Theirs'],
  ])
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
