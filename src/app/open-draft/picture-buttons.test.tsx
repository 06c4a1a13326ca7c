/*
 * Checks what becomes of a slideshow's slides and undo steps when pictures, uploads or new texts
 * arrive while its person goes on editing. An app and its editor run against a faked `fetch`,
 * whose picture and upload answers wait on promises that a test resolves by hand, so an edit falls
 * between the order and its arrival without timers. `made`, `uploads` and `stored` are shared with
 * that fake and renewed before each test. Tests about undo and redo also pass answers straight to
 * `receive` or `answerSlides`. The outcome is read from the slides of the open draft, or from what
 * was posted to be saved.
 */
import type { ChangeEvent } from 'react'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { type EditorHands, openEditor } from '../../../tests/support/open-editor.ts'
import type { Draft } from '../../models/drafts/draft-types.ts'
import { mergeLateImages } from '../../models/editor/slide-operations.ts'
import type { EditorCommands } from '../../screens/studio/editor-state.ts'
import { orderPicture } from '../../screens/studio/slide-pictures.ts'
import type { AppController } from '../controller/app-types.ts'
import { createApp } from '../controller/create-app.ts'
import { answerSlides } from './late-answer.ts'
import { changeDraft, receive } from './open-draft.ts'

/**
 * `gives` decides two expectations: the slides at the end, and whether the order succeeds, which
 * it must where the word “new” occurs in it. Without `does`, nothing is pressed.
 */
interface Row {
  press: string
  does?: (editor: EditorCommands, app: AppController) => unknown
  /** The pictures of the slideshow once the one that was ordered for slide A is there. */
  gives: string
}

const replace = (editor: EditorCommands) =>
  editor.changeSlide((slide) => ({ ...slide, image: '/media/chosen.png' }))

/** What its person may press while a picture that they pay for is on its way. Wherever it isn't shown, they hear that it is kept. */
const rows: Row[] = [
  { press: 'nothing', gives: 'A new, B old' },
  { press: 'write', does: (editor) => editor.updateSlide({ title: 'Mine' }), gives: 'Mine new, B old' },
  { press: 'move', does: (editor) => editor.moveSlide(0, 1), gives: 'B old, A new' },
  { press: 'duplicate', does: (editor) => editor.duplicateSlide(), gives: 'A new, A old, B old' },
  { press: 'delete', does: (editor) => editor.removeSlide(), gives: 'B old' },
  { press: 'replace', does: replace, gives: 'A chosen, B old' },
  {
    press: 'another slideshow',
    // The open draft now holds C, so “A new, B old” can only be found in what was posted to
    // `/drafts`: the picture has to reach a slideshow that is no longer open.
    does: (_editor, app) => app.commands.loadDraft(aDraft('other', ['C'])),
    gives: 'A new, B old',
  },
]
/** What was taken back leaves nothing behind. */
const undone = ['write', 'move', 'duplicate', 'delete', 'replace'].map((press): Row => {
  // Throws while the tests are being collected if a name in the list above has no row, so a
  // renamed `press` has to be changed in both places.
  const { does } = rows.find((row) => row.press === press)!
  return {
    press: `${press}, then undo`,
    // Edit and undo both run before the picture arrives, which is why the result must equal that
    // of pressing nothing.
    does(editor, app) {
      does?.(editor, app)
      editor.undo()
    },
    gives: 'A new, B old',
  }
})

/**
 * Slides start with `old.png`, so “old” in a result means that the slide's picture was left alone.
 * The cast lets the draft do without its other fields.
 */
const aDraft = (id: string, titles: string[]) =>
  ({
    id,
    title: id,
    updatedAt: '',
    language: 'en',
    slides: titles.map((title) => ({ title, body: '', image: '/media/old.png' })),
  }) as Draft

/**
 * Holds back the answer to a picture order until a test resolves it.
 */
let made: PromiseWithResolvers<void>
/**
 * `begun` tells the test that the upload request has gone out; `done` lets its answer through.
 */
let uploads: { begun: PromiseWithResolvers<void>; done: PromiseWithResolvers<void> }
let stored: Draft | undefined
beforeEach(() => {
  made = Promise.withResolvers()
  uploads = { begun: Promise.withResolvers(), done: Promise.withResolvers() }
  stored = undefined
  vi.spyOn(window, 'fetch').mockImplementation(async (input, init) => {
    if (String(input).endsWith('/drafts')) {
      // Echoes what was sent, with another `updatedAt` than the empty one of `aDraft`, and keeps
      // it for the test to read.
      stored = { ...JSON.parse(String(init?.body)), updatedAt: 'later' }
      return Response.json(stored)
    }
    if (String(input).endsWith('/vault')) {
      uploads.begun.resolve()
      await uploads.done.promise
      return Response.json({ id: 'mine', url: '/media/mine.png' })
    }
    if (!String(input).endsWith('/agent/slide-image')) return Response.json({}, { status: 404 })
    await made.promise
    // An order that was aborted while it waited fails, as it would with a real `fetch`, instead of
    // delivering its picture.
    init?.signal?.throwIfAborted()
    return Response.json({ url: '/media/new.png' })
  })
})
afterEach(() => vi.restoreAllMocks())

test.each([...rows, ...undone])(
  'a picture is on its way, and its person presses $press',
  async ({ does, gives }) => {
    const app = createApp({ id: 'main', name: 'Loma' })
    app.commands.loadDraft(aDraft('open', ['A', 'B']))
    const { deck, editor, draw, commands } = openEditor(app)
    const order = orderPicture(deck, deck.slides()[0]!, { editor, prompt: 'Tea' })
    // Turns success and failure into a plain value at once. A rejection is thereby handled before
    // it can occur, and one assertion serves both outcomes.
    const answer = order.then(
      () => 'shown',
      (error) => error.message,
    )
    does?.(commands, app)
    draw()
    made.resolve()

    expect(await answer).toBe(gives.includes('new') ? 'shown' : 'Bild in deiner Bildsammlung gespeichert.')
    // A posted draft takes precedence over the open one.
    const { slides } = stored ?? app.get().draft
    // Shortens a slide to its title and the file's stem: title A with `/media/new.png` becomes “A
    // new”.
    const pictures = slides.map(({ title, image }) => `${title} ${/(\w+)\.png/.exec(image)?.[1]}`)
    expect(pictures.join(', ')).toBe(gives)
  },
)

test('a picture that takes five minutes still comes to its slide', async () => {
  // Tests the limit without waiting: more than 300,000 ms, which is five minutes, gets a signal
  // that stays open, while exactly five minutes or less gets one that has already aborted.
  const timeLimit = (ms: number) => (ms > 300_000 ? new AbortController().signal : AbortSignal.abort())
  vi.spyOn(AbortSignal, 'timeout').mockImplementation(timeLimit)
  const app = createApp({ id: 'main', name: 'Loma' })
  app.commands.loadDraft(aDraft('open', ['A']))
  const { deck, editor } = openEditor(app)
  const order = orderPicture(deck, deck.slides()[0]!, { editor, prompt: 'Tea' })
  made.resolve()
  expect((await order).image).toBe('/media/new.png')
})

test('a picture that arrives while the one before it is cropped keeps its own crop, also after “Cancel”', async () => {
  const app = createApp({ id: 'main', name: 'Loma' })
  const draft = aDraft('open', ['A'])
  const [slide] = draft.slides
  const imageCrop = { x: 0.5, y: 0.5, zoom: 2 }
  // The old picture starts with a zoom of 2. That crop must not be put on the new picture when
  // cropping is cancelled.
  app.commands.loadDraft({ ...draft, slides: [{ ...slide!, design: { imageCrop } }] })
  const { deck, editor, draw, commands } = openEditor(app)
  const order = orderPicture(deck, deck.slides()[0]!, { editor, prompt: 'Tea' })
  commands.startCrop()
  made.resolve()
  await order
  draw()
  commands.cancelCrop()
  const [shown] = app.get().draft.slides
  expect([shown?.image, shown?.design?.imageCrop]).toEqual(['/media/new.png', undefined])
})

test('whoever takes back the crop of one photo keeps those that they have made since on other slides', () => {
  const app = createApp({ id: 'main', name: 'Loma' })
  const draft = aDraft('open', ['A', 'B'])
  app.commands.loadDraft({ ...draft, slides: draft.slides.map((slide) => ({ ...slide, design: {} })) })
  const { deck, draw, commands } = openEditor(app)
  // Taken before either photo is changed and handed to `cancelCrop` after both are. Going back to
  // the whole slideshow of this moment would also lose “top” on slide B.
  const start = commands.cropStart(deck.slides()[0]!)
  for (const index of [0, 1]) {
    commands.goTo(index)
    commands.seal()
    commands.updateDesign({ imageFocal: 'top' })
    draw()
  }
  commands.goTo(0)
  commands.cancelCrop(start)
  draw()
  expect(app.get().draft.slides.map(({ design }) => design?.imageFocal)).toEqual([undefined, 'top'])
})

test('whoever looks at an earlier state while a picture arrives can still redo what they wrote', async () => {
  const app = createApp({ id: 'main', name: 'Loma' })
  app.commands.loadDraft(aDraft('open', ['A', 'B']))
  const { deck, editor, draw, commands } = openEditor(app)
  const order = orderPicture(deck, deck.slides()[0]!, { editor, prompt: 'Tea' })
  for (const [index, title] of ['Mine', 'Mine, too'].entries()) {
    commands.updateSlide({ title }, index)
    draw()
    commands.seal()
  }
  // Both titles are undone when the picture comes, and the states to be redone were recorded with
  // `old.png`. Redo must bring back the titles without bringing back that picture.
  for (const step of [commands.undo, commands.undo]) {
    step()
    draw()
  }
  made.resolve()
  await order
  draw()
  for (const step of [commands.redo, commands.redo]) {
    step()
    draw()
  }
  expect(app.get().draft.slides).toMatchObject([
    { title: 'Mine', image: '/media/new.png' },
    { title: 'Mine, too', image: '/media/old.png' },
  ])
})

// Both answers change the first title, the one whose edit was undone; the second leaves the other
// slide's text as it was. Redo would put “Am frühen Morgen Wasser trinken” beside the answer's
// texts, so it has to change nothing.
test.each([
  { answer: 'a translation', texts: ['Drink water in the morning', 'Then go for a walk'] },
  { answer: 'a shorter text', texts: ['Wasser am Morgen', 'Dann spazieren gehen'] },
])('what was undone before $answer has no redo that mixes both', async ({ texts }) => {
  const app = createApp({ id: 'main', name: 'Loma' })
  app.commands.loadDraft(aDraft('open', ['Am Morgen Wasser trinken', 'Dann spazieren gehen']))
  const { editor, draw, commands } = openEditor(app)
  commands.updateSlide({ title: 'Am frühen Morgen Wasser trinken' }, 0)
  draw()
  commands.undo()
  draw()
  const slides = app.get().draft.slides.map((slide, index) => ({ ...slide, title: texts[index]! }))
  receive(app, editor, 'answer', { slides })
  draw()
  commands.redo()
  expect(app.get().draft.slides.map(({ title }) => title)).toEqual(texts)
})

test('what was undone before an answer can be redone, apart from an earlier answer in the same place', () => {
  const app = createApp({ id: 'main', name: 'Loma' })
  app.commands.loadDraft(aDraft('open', ['Am Morgen Wasser trinken', 'B', 'C']))
  const { editor, draw, commands } = openEditor(app)
  const act = (step: () => void) => {
    step()
    draw()
    commands.seal()
  }
  const answer = (title: string) => {
    // Read at the time of the call, so the answer replaces the first title and leaves the others
    // as undo has left them.
    const { slides } = app.get().draft
    act(() => receive(app, editor, 'answer', { slides: slides.with(0, { ...slides[0]!, title }) }))
  }
  act(() => commands.updateSlide({ title: 'Mine' }, 1))
  act(() => commands.updateSlide({ title: 'Mine, too' }, 2))
  act(commands.undo)
  answer('Wasser am Morgen')
  act(commands.undo)
  act(commands.undo)
  answer('Drink water in the morning')
  // Three steps were undone: “Mine, too”, the first answer and “Mine”. Three redos may bring back
  // the two edits by hand, but not “Wasser am Morgen” over the later answer.
  for (let count = 0; count < 3; count++) act(commands.redo)
  expect(app.get().draft.slides.map(({ title }) => title)).toEqual([
    'Drink water in the morning',
    'Mine',
    'Mine, too',
  ])
})

test('a slideshow that was written anew twice has no redo that mixes both', async () => {
  const app = createApp({ id: 'main', name: 'Loma' })
  app.commands.loadDraft(aDraft('open', ['A', 'B']))
  const { editor, draw, commands } = openEditor(app)
  const rewrite = async (titles: string[]) => {
    await answerSlides(app, editor, () => aDraft('', titles).slides, { isAnew: true })
    draw()
  }
  // Undo returns to A and B and leaves C, D, E to be redone. The second rewrite must end that, so
  // the redo after it keeps F, G, H.
  await rewrite(['C', 'D', 'E'])
  commands.undo()
  draw()
  await rewrite(['F', 'G', 'H'])
  commands.redo()
  expect(app.get().draft.slides.map(({ title }) => title)).toEqual(['F', 'G', 'H'])
})

test.each([
  {
    who: 'the assistant',
    draws: ({ deck, editor }: EditorHands) =>
      orderPicture(deck, deck.slides()[0]!, { editor, prompt: 'Tea' }),
  },
  {
    who: 'a creation',
    async draws({ deck, editor }: EditorHands, app: AppController) {
      // Waits before reading the slides, so the merge sees the `c1:0` mark that the test sets
      // after calling `draws`. The late image is filed under that same key.
      await made.promise
      const late = { slides: [], lateImages: { 'c1:0': '/media/new.png' } }
      receive(app, editor, 'edits of others', { slides: mergeLateImages(deck.slides(), late) })
    },
  },
])(
  'a photo that is still being uploaded shows, although $who has made a picture by then',
  async ({ draws }) => {
    const app = createApp({ id: 'main', name: 'Loma' })
    const draft = aDraft('open', ['A', 'B'])
    app.commands.loadDraft({ ...draft, slides: draft.slides.with(0, { ...draft.slides[0]!, image: '' }) })
    const hands = openEditor(app)
    // Whether this order succeeds or is refused doesn't matter here, only which picture shows in
    // the end.
    const drawn = draws(hands, app).catch(() => {})
    const { slides, editor } = app.get().draft
    changeDraft(app, editor, { slides: slides.with(0, { ...slides[0]!, imagePending: 'c1:0' }) })
    const canvas = new OffscreenCanvas(1, 1)
    // Chromium refuses to convert a canvas that has no rendering context, so one is requested
    // although nothing is drawn.
    canvas.getContext('2d')
    const files = [new File([await canvas.convertToBlob()], 'mine.png', { type: 'image/png' })]
    const chosen = { target: { files, value: '' } } as unknown as ChangeEvent<HTMLInputElement>
    const uploading = app.commands.uploadImage(chosen, (slide) => slide)
    // The order matters: the upload is under way before the other picture is released, and
    // finishes after that one has been dealt with. The person's own photo therefore arrives last
    // and must win.
    await uploads.begun.promise
    made.resolve()
    await drawn
    uploads.done.resolve()
    await uploading
    expect(app.get().draft.slides[0]!.image).toBe('/media/mine.png')
  },
)

test.each([
  { meanwhile: 'nothing else', keeps: 'new' },
  { meanwhile: 'a photo of their own', does: replace, keeps: 'chosen' },
])(
  'what the assistant has ordered is not paid for twice when its person has chosen $meanwhile since, and shows $keeps',
  async ({ does, keeps }) => {
    const app = createApp({ id: 'main', name: 'Loma' })
    app.commands.loadDraft(aDraft('open', ['A', 'B']))
    const { deck, editor, commands } = openEditor(app)
    const order = (prompt: string) => orderPicture(deck, deck.slides()[0]!, { editor, prompt })
    // May fail once the person has chosen a photo of their own, as in the “replace” row above; the
    // failure is swallowed because the second order is what counts.
    const first = order('Tea').catch(() => {})
    does?.(commands)
    const second = order('Coffee').catch((error) => error.message)
    made.resolve()
    await first
    expect(await second).toBe('Das Bild dieser Slide entsteht gerade.')
    expect(deck.slides()[0]!.image).toBe(`/media/${keeps}.png`)
    // With the first order finished, the same request goes through: the refusal lasts no longer
    // than the picture is being made.
    expect(await order('Coffee')).toMatchObject({ index: 0 })
  },
)
