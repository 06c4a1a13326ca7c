/*
 * Plays the editor's commands on small decks without a page and checks what the slides hold
 * afterwards. openDeck replaces the mounted editor with plain variables: each write goes through
 * setSlides, which swaps the slides and lets a real history observe them, and an undo comes back
 * the same way. As nothing is rendered, the tests call deck.drawn() where the editor would have
 * drawn; this drops the deck's own copy of what was written. One long test makes random edits from
 * a fixed seed, while the others follow short sequences of stickers, looks, text styles and late
 * answers.
 */
import { expect, test, vi } from 'vitest'
import type { StudioEditorProps } from '../../features/frame/screen-props.ts'
import { deepCopy } from '../../models/core/deep-values.ts'
import { type ChangeDescription, describeEditorChange } from '../../models/editor/change-descriptions.ts'
import { createEditorHistory, type EditorHistory } from '../../models/editor/editor-history.ts'
import { createEditorContext } from '../../models/editor/slide-operations.ts'
import { TEXT_LOOK_CHOICES } from '../../models/editor/text-look-choices.ts'
import type { LuminanceSample } from '../../models/slide/contrast-sampling.ts'
import { normalizeLayers, normalizeReferenceDesign } from '../../models/slide/design-contract.ts'
import { setUnderlined } from '../../models/slide/editorial-underline.ts'
import type { Slide, TextLook, TextRole } from '../../models/slide/slide-types.ts'
import { openStoredSlides, SLIDE_TEXT_LENGTH } from '../../models/slide/stored-slide.ts'
import { createEditorCommands } from './editor-commands.ts'
import type { EditorCommands, EditorState } from './editor-state.ts'
import { activeTextPreset, TEXT_PRESETS, textPresetChanges } from './inspector/text-presets.ts'
import { createOpenDeck } from './open-deck.ts'

const icon = { kind: 'icon', name: 'heart' } as const

/** The editor's commands on a deck of its own, without a page. */
function openDeck(slides: Slide[], light: LuminanceSample | null = null) {
  const editor = createEditorContext()
  const { slideKeys } = editor
  let props = {
    editor,
    slides,
    slideIndex: 0,
    theme: 'paper',
    notify: () => {},
    // An undo calls these setters along with the one for the slides. They do nothing, because the
    // tests check only the slides and each observed state has the same theme. setTexts can be left
    // out, since the observed states have no texts.
    setTheme: () => {},
    setStudioImage: () => {},
    setSourceImageRights: () => {},
  } as unknown as StudioEditorProps
  let state = { selectedId: null, multi: [], publishChannels: ['tiktok'] } as unknown as EditorState
  const history: EditorHistory<ChangeDescription> = createEditorHistory({
    describe: describeEditorChange,
    slideKeys,
  })
  const observe = () => history.observe({ slides: props.slides, theme: 'paper', studioImage: '' }, '')
  // Takes a value or a function, as a React setter does, but applies it at once. The history sees
  // each write separately; what belongs to one undo step is decided there.
  props.setSlides = (next) => {
    const changed = typeof next === 'function' ? next(props.slides) : next
    props = { ...props, slides: changed }
    observe()
  }
  // The place is looked up by the slide's key when the answer comes, so a slide that has moved
  // since is still reached.
  props.answerSlide = async (asked, change) => {
    const index = slideKeys.find(asked, props.slides)
    props.setSlides((current) => current.with(index, change(current[index]!, index)))
    return 'shown'
  }
  props.setSlideIndex = (next) => {
    props = { ...props, slideIndex: typeof next === 'function' ? next(props.slideIndex) : next }
  }
  // The untouched deck comes first, as the state that an undo can lead back to.
  observe()
  const host = {
    // These are functions because props and state are replaced with every change; an object handed
    // over once would soon be out of date.
    props: () => props,
    state: () => state,
    update: (patch: Partial<EditorState>) => {
      state = { ...state, ...patch }
    },
    history: () => history as never,
    viewport: () => null,
    // Every place on every slide is as light as the sample given to openDeck, and null means that
    // there is no sample. Fixes come back unchanged.
    checks: () => ({ luminance: () => light, fixesNow: (fixes: unknown) => fixes }) as never,
  }
  const deck = createOpenDeck(host)
  // An undo thus writes through setSlides like any edit and is observed, too.
  history.setRestore(deck.restore)
  return { deck, history, commands: createEditorCommands(host, deck) }
}

// Elements take the focus with the next frame; there is none here.
vi.stubGlobal('requestAnimationFrame', () => 0)
vi.stubGlobal('matchMedia', () => ({ matches: false }))
vi.stubGlobal('HTMLElement', class {})
// No field has the focus, and any element that is created offers no drawing context.
vi.stubGlobal('document', { activeElement: null, createElement: () => ({ getContext: () => null }) })

/** The same numbers in every run. */
function randomNumbers(seed: number): () => number {
  // Each state follows from the one before, and dividing by the modulus gives a number from 0 up
  // to but not including 1, so that it can safely pick an index. The seed 7 leads to the state
  // 1282168116 and thus to about 0.597. Large products are rounded, but in the same way in every
  // run.
  let state = seed
  return () => {
    state = (state * 1_103_515_245 + 12_345) % 2_147_483_648
    return state / 2_147_483_648
  }
}

test('a sticker that arrives late leaves its person at the text that they have chosen since', async () => {
  const { deck, commands } = openDeck(openStoredSlides([{ title: 'One', body: '', design: {} }]))
  commands.openTab('stickers')
  // This choice comes after the tab was opened, so the sticker is added without taking the
  // selection.
  commands.select('title')
  await commands.insertSticker(icon)
  expect([deck.slide()?.layers.length, deck.selectedId()]).toEqual([1, 'title'])
  // Nothing is chosen after the tab is opened this time, so the second sticker becomes the
  // selection.
  commands.openTab('stickers')
  await commands.insertSticker(icon)
  expect(deck.selectedId()).toBe(deck.slide()?.layers[1]?.id)
})

test('a sticker that was picked while another one was cut out stays', async () => {
  const sticker = (name: string) =>
    ({ kind: 'image', url: `/media/${name}.png`, width: 9, height: 9, name }) as const
  const { deck, commands } = openDeck(openStoredSlides([{ title: 'One', body: '', design: {} }]))
  await commands.insertSticker(sticker('cup'))
  // The slide as it was with the cup on it. The cut-out is handed in for this state after the
  // kettle has taken the cup's place, and must therefore be dropped. The spoon comes without such
  // a state and replaces what is there.
  const asked = deck.slide()
  const { id } = asked!.layers[0]!
  const shown = () => deck.slide()?.layers.map((layer) => layer.type === 'image' && layer.src)
  await commands.replaceSticker(id, sticker('kettle'))
  await commands.replaceSticker(id, sticker('cut-out'), asked)
  expect(shown()).toEqual(['/media/kettle.png'])
  await commands.replaceSticker(id, sticker('spoon'))
  expect(shown()).toEqual(['/media/spoon.png'])
})

test('arrows move all that is selected together, as far as each of it can go, but for what is locked', () => {
  const { deck, commands } = openDeck(openStoredSlides([{ title: 'One', body: '', design: {} }]))
  for (let count = 0; count < 3; count++) commands.addLine()
  const [first, second, third] = deck.slide()!.layers.map(({ id }) => id)
  // Leaves this line only 0.05 of room below it: 0.9 + 0.05 ends at 0.95.
  commands.updateLayer(second!, { y: 0.9, height: 0.05 })
  commands.toggleLock(third)
  const places = () => deck.slide()!.layers.map(({ x, y }) => [x, y])
  commands.selectMany([first!, second!, third!])
  commands.run({ command: 'nudge', dx: 108, dy: 135 })
  // To the right, both go the full 0.1. Down, the second line reaches the edge after 0.05, from
  // 0.9 to 0.95, and the first stops with it instead of going on alone. The locked third stays
  // where it was, though it is selected.
  expect(places()).toEqual([
    [0.22, 0.63],
    [0.22, 0.95],
    [0.12, 0.58],
  ])
})

test('a text that is shown below a heading alone is as readable as that', () => {
  // The body has no colour of its own, and the ink differs from the heading's colour. The test
  // thus shows which of the two a body takes when it is switched on.
  const design = { titleColor: '#1a1a1a', ink: '#ffffff', bodyVisible: false }
  const { deck, commands } = openDeck(openStoredSlides([{ title: 'Carrots', body: '', design }]))
  commands.setVisible('body', true)
  expect(deck.slide()?.design).toMatchObject({ bodyVisible: true, bodyColor: '#1a1a1a' })
})

test('of a slide that is split in two, the second has neither the heading nor the line under it', () => {
  const slides = openStoredSlides([{ title: 'One', body: 'First thought. Second thought.', design: {} }])
  // The underline is a layer of the slide. After the split, the first half still has it, and the
  // second has neither layer nor title.
  const { deck, commands } = openDeck(slides.map((slide) => setUnderlined(slide, true)))
  commands.applyFix({ slideIndex: 0 } as never, { label: '', split: true })
  const shown = deck.slides().map(({ title, body, layers }) => [title, body, layers.length])
  expect(shown).toEqual([
    ['One', 'First thought.', 1],
    ['', 'Second thought.', 0],
  ])
})

test('whatever is done can be stored, and undone and redone to the same slides', async () => {
  const random = randomNumbers(7)
  const pick = <Value>(values: readonly Value[]) => values[Math.floor(random() * values.length)]!
  // Three different beginnings: plain texts with an empty design, a title with coloured words and
  // a look, and a slide that is given without any design.
  const slides = openStoredSlides([
    { title: 'One', body: 'Two', design: {} },
    { title: '[[#ff0000|Red]] words', body: '', design: { titleTextLook: 'tiktok-box' } },
    { title: 'Plain', body: 'Old slide' },
  ])
  const { deck, history, commands } = openDeck(slides)
  // Small steps and ones far out of range, such as 400 for an opacity. The commands have to bring
  // them into range, or the checks in the loop fail.
  const step = () => pick([-3, -0.5, 0.3, 2, 50, 400])
  const edits: ((commands: EditorCommands) => unknown)[] = [
    () => commands.addText(),
    () => commands.addLine(),
    () => commands.insertSticker(icon, { drop: { x: random(), y: random() } }),
    () =>
      commands.run({
        command: pick(['next', 'select-all', 'group', 'ungroup', 'lock', 'forward', 'backward']),
      }),
    () => commands.run({ command: 'nudge', dx: step() * 100, dy: step() * 100 }),
    () => commands.align(pick(['left', 'center', 'right', null]), pick(['top', 'middle', 'bottom', null])),
    () => commands.distribute(pick(['x', 'y'])),
    () => commands.duplicateSelection(),
    () => commands.removeSelection(),
    () => commands.copyStyle(),
    () => commands.pasteStyle(),
    () => commands.setLook({ look: pick(TEXT_LOOK_CHOICES).look, boxColor: '#FF00aa' }),
    () => commands.setLookAmount(step()),
    () =>
      commands.updateDesign({
        titleFontSize: step(),
        progressCount: step(),
        titleX: step(),
        bodyOpacity: step(),
      }),
    () => commands.updateSlide({ title: pick(['', 'New', 'x'.repeat(200)]) }),
    () =>
      commands.updateLayer(deck.selectedId() ?? '', {
        x: step(),
        width: step(),
        size: step(),
        rotation: step(),
      }),
    () => commands.applyTextDesign(),
    () => commands.duplicateSlide(),
    () => commands.removeSlide(),
    () => commands.addSlide(),
    () => commands.moveSlide(deck.index(), pick([-1, 1])),
    () => commands.goTo(Math.floor(random() * deck.slides().length)),
    () => commands.undo(),
  ]
  for (let count = 0; count < 3000; count++) {
    await pick(edits)(commands)
    deck.drawn()
    // Removing slides or undoing may leave the index behind the last slide. It is checked only
    // after drawn(), when index and slides both come from the props again.
    if (deck.index() >= deck.slides().length) deck.goTo(0)
    // Ends the gesture in every round, so that edits of different rounds can't merge into one undo
    // step.
    commands.seal()
    deck.drawn()
    for (const { title, design, layers } of deck.slides()) {
      // What is longer would be cut on the next visit.
      expect(title.length).toBeLessThanOrEqual(SLIDE_TEXT_LENGTH.title)
      // Both refuse what the service refuses.
      expect(normalizeReferenceDesign(design)).toEqual(design)
      // Normalizing once more must change nothing, for the layers as for the design above:
      // whatever the commands leave is already in its stored form.
      expect(normalizeLayers(layers)).toEqual(layers)
    }
  }
  // A copy, so that the comparison at the end can't be met by objects that were changed along the
  // way.
  const end = deepCopy(deck.slides())
  let steps = 0
  while (history.canUndo) {
    commands.undo()
    steps++
  }
  while (history.canRedo) commands.redo()
  deck.drawn()
  // The exact count keeps the test honest: with nothing to undo, both loops would end at once and
  // the slides would match without having been restored.
  expect(steps).toBe(99)
  expect(deck.slides()).toEqual(end)
})

test('taking a look off brings back what it replaced, but not what was changed since', () => {
  const words = { id: 'words', type: 'text', text: 'Sale', x: 0.1, y: 0.8, width: 0.5, color: '#123456' }
  const design = { titleFontStyle: 'serif', titleColor: '#aa0000', titleAlign: 'left' }
  const { deck, commands } = openDeck(
    openStoredSlides([{ title: 'One', body: 'Two', design, layers: [words] }]),
  )
  const before = deepCopy(deck.slides()[0]!)
  commands.setSlideLook({ look: 'tiktok-box' })
  deck.drawn()
  commands.setSlideLook({ look: 'tiktok-classic' })
  deck.drawn()
  // As the box had it.
  commands.updateDesign({ titleColor: '#000000' })
  deck.drawn()
  // Two looks lie between, yet font and alignment come back from before the first. The colour was
  // set by hand after the last look and so stays, although the box had written the same value.
  commands.setSlideLook({ look: null })
  deck.drawn()
  const [after] = deck.slides()
  expect(after?.design).toMatchObject({ titleFontStyle: 'serif', titleAlign: 'left', titleColor: '#000000' })
  expect(after?.design?.titleTextLook).toBeUndefined()
  expect(after?.layers).toEqual(before.layers)
})

test('a look that was chosen in the video studio or here is changed and taken off in either place', () => {
  const design = { titleFontStyle: 'serif', titleColor: '#aa0000', titleAlign: 'left' } as const
  const { deck, commands } = openDeck(openStoredSlides([{ title: 'One', body: '', design }]))
  const here = (look: TextLook | null) => commands.setSlideLook({ look, boxColor: '#ffd84d' })
  // withSlideLook doesn't write: it takes the slides and returns the changed one, which is the
  // whole deck here.
  const inStudio = (look: TextLook | null) =>
    deck.changeSlides((slides) => [commands.withSlideLook(slides, 0, look)])
  // Both orders are tried, so what one place remembers of the replaced style must be usable by the
  // other.
  for (const [choose, takeOff] of [
    [here, inStudio],
    [inStudio, here],
  ] as const) {
    choose('tiktok-box')
    deck.drawn()
    takeOff(null)
    deck.drawn()
    expect(deck.slide()?.design).toMatchObject(design)
  }
  here('tiktok-box')
  commands.updateDesign({ titleLookAmount: 0.4 })
  deck.drawn()
  inStudio('tiktok-bar')
  // The colour of the box passes on to the bar, but the amount of 0.4 belonged to the box alone.
  // An amount that isn't set counts as 1.
  const { titleBoxColor, titleLookAmount = 1 } = deck.slide()?.design ?? {}
  expect([titleBoxColor, titleLookAmount]).toEqual(['#ffd84d', 1])
})

test('white words with a shadow are white again after a box was tried', () => {
  const design = { titleTextLook: 'tiktok-plain', titleColor: '#ffffff', titleFontWeight: 500 }
  const { deck, commands } = openDeck(openStoredSlides([{ title: 'One', body: '', design }]))
  // What returns at the end must be from before the box. If the bar remembered the box's letters
  // as the original ones, the white and the weight of 500 would be lost.
  for (const look of ['tiktok-box', 'tiktok-bar', null] as const) {
    commands.setSlideLook({ look })
    deck.drawn()
  }
  expect(deck.slide()?.design).toMatchObject({ titleColor: '#ffffff', titleFontWeight: 500 })
})

test('whoever tries another look and returns has the text as it was, but in a font or box that was chosen since', () => {
  const design = {
    titleTextLook: 'tiktok-plain',
    titleFontStyle: 'caveat',
    titleColor: '#1c1c1c',
    titleAlign: 'left',
    titleLookAmount: 0.3,
  }
  const words = { id: 'words', type: 'text', text: 'Sale', x: 0.1, y: 0.8, width: 0.5, color: '#123456' }
  // The same words as a box with a colour and weight of its own, so that a look's usual values
  // would show up as a difference.
  const label = { ...words, look: 'tiktok-box', boxColor: '#2f6d4d', weight: 500 }
  const slides = [
    { title: 'One', body: '', design, layers: [label] },
    { title: 'Two', body: '', design },
  ]
  const { deck, commands } = openDeck(openStoredSlides(slides))
  const { layers } = deepCopy(deck.slide()!)
  const choose = (id: string, look: TextLook | null, boxColor = '#ffffff') => {
    commands.select(id)
    commands.setLook({ look, boxColor })
    deck.drawn()
  }
  // The first round goes by way of another look, the second by way of none. Both must end at the
  // text as it was.
  for (const other of ['tiktok-bar', null] as const) {
    choose('title', other)
    choose('title', 'tiktok-plain')
    commands.applyToAll()
    deck.drawn()
    // The second slide began with the same design as the first, so applying the restored one to
    // all must leave it equal as well.
    expect(deck.slides()[1]).toMatchObject({ design })
    choose('words', other && 'tiktok-classic')
    choose('words', 'tiktok-box')
    expect(deck.slide()).toMatchObject({ design, layers })
  }

  // The bar first gets the colour that the box had, then a new one. Only the second is a choice
  // made since, so the box returns in #fe2c55 with white letters and not in its old #2f6d4d.
  choose('words', 'tiktok-bar', '#2f6d4d')
  choose('words', 'tiktok-bar', '#fe2c55')
  choose('words', 'tiktok-box', '#fe2c55')
  expect(deck.slide()?.layers).toMatchObject([{ boxColor: '#fe2c55', color: '#ffffff' }])
  // Another font is chosen as the look goes. Returning to that look must then not bring the old
  // font back.
  commands.setTextStyle('title', { titleFontStyle: 'bungee', titleTextLook: null })
  deck.drawn()
  choose('title', 'tiktok-plain')
  expect(deck.slide()?.design?.titleFontStyle).not.toBe('caveat')
})

test('a look that is new on its slide is the same on all, though others had it in another font or box', () => {
  const own = { titleTextLook: 'tiktok-box', titleFontStyle: 'caveat', titleBoxColor: '#2f6d4d' }
  // Only the second slide begins with a box, in a font and colour of its own. When the first slide
  // gets a box and applies it to all, the second must take the first one's values and not return
  // to what it once had.
  const slides = [{}, own].map((design) => ({
    title: 'One',
    body: '',
    design: { titleColor: '#ffffff', ...design },
  }))
  const { deck, commands } = openDeck(openStoredSlides(slides))
  for (const look of ['tiktok-bar', 'tiktok-box'] as const) {
    commands.select('title')
    commands.setLook({ look, boxColor: '#ffffff' })
    deck.drawn()
    commands.applyToAll()
    deck.drawn()
  }
  const { titleFontStyle, titleBoxColor, titleColor } = deck.slides()[0]!.design!
  expect(deck.slides()[1]?.design).toMatchObject({ titleFontStyle, titleBoxColor, titleColor })
})

test('an undo leads back to an earlier look, which still gives back what it had replaced', () => {
  const design = { titleColor: '#ffffff', titleFontWeight: 500 }
  const { deck, commands } = openDeck(openStoredSlides([{ title: 'One', body: '', design }]))
  for (const look of ['tiktok-box', 'tiktok-classic'] as const) {
    commands.setSlideLook({ look })
    deck.drawn()
  }
  // Leads back from the second look to the box. The colour and weight from before the box must
  // still be known there, though another look was chosen in the meantime.
  commands.undo()
  commands.setSlideLook({ look: null })
  expect(deck.slide()?.design).toMatchObject({ titleColor: '#ffffff', titleFontWeight: 500 })
})

// After the name come the light behind the text, the expected colour of a newly added text, and
// that of the title without its box. The ink is white in both rows, so on the light photo it can't
// simply be used.
test.each([
  ['a dark photo', { mean: 0.15, low: 0.01, high: 0.8 }, '#ffffff', '#ffffff'],
  ['a light photo', { mean: 0.8, low: 0.6, high: 0.95 }, '#111118', '#000000'],
])(
  'letters of a box that came with the slideshow can be read without it, and new ones, on %s',
  (_, light, ink, titleColor) => {
    // Templates have one ink for all their photos.
    const box = { ink: '#ffffff', titleTextLook: 'tiktok-box', titleColor: '#000000' }
    const slide = { title: 'One', body: '', image: '/media/night.jpg', design: box }
    const { deck, commands } = openDeck(openStoredSlides([slide]), light)
    commands.addText()
    expect(deck.slide()?.layers[0]).toMatchObject({ color: ink })
    deck.drawn()
    // The box was there from the start, so there is no earlier colour to return to; a readable one
    // has to follow from the photo.
    commands.setSlideLook({ look: null })
    expect(deck.slide()?.design).toMatchObject({ titleColor })
  },
)

test('a text style takes the box of another one off, and its black letters with it', () => {
  const design = { titleFontStyle: 'serif', titleColor: '#ffffff', titleShadow: true }
  const { deck, commands } = openDeck(openStoredSlides([{ title: 'One', body: '', design }]))
  // Picked by their place, so this test depends on the order of TEXT_PRESETS. The names are local
  // ones.
  const [, , clean, box] = TEXT_PRESETS
  for (const preset of [box!, clean!]) {
    commands.setTextStyle('title', textPresetChanges('title', preset))
    deck.drawn()
  }
  // The white is the title's own from before the box, while the missing shadow comes from the
  // style chosen last.
  expect(deck.slide()?.design).toMatchObject({ titleColor: '#ffffff', titleShadow: false })
  expect(activeTextPreset(deck.slide()!.design!, 'title')).toBe('klar')
})

test('dark letters are dark again after a style with white ones was tried, and the other text keeps its style', () => {
  const design = { titleColor: '#1c2b45', bodyColor: '#1c2b45' }
  const { deck, commands } = openDeck(openStoredSlides([{ title: 'One', body: 'Two', design }]))
  const [social, editorial, clean] = TEXT_PRESETS
  const choose = (role: TextRole, preset = social!) => {
    commands.setTextStyle(role, textPresetChanges(role, preset))
    deck.drawn()
  }
  // Three styles in a row, after which the font is that of the last, but the colour is the one
  // from before the first.
  for (const preset of [social, editorial, clean]) choose('title', preset)
  expect(deck.slide()?.design).toMatchObject({ titleColor: '#1c2b45', titleFontStyle: 'inter' })
  // Each text keeps its own style: the body turns white while the title stays in its font, and the
  // title's change below leaves the body's font alone.
  choose('body')
  expect(deck.slide()?.design).toMatchObject({ titleFontStyle: 'inter', bodyColor: '#ffffff' })
  choose('title')
  expect(deck.slide()?.design).toMatchObject({ titleColor: '#ffffff', bodyFontStyle: 'social-outline' })
})

test('another weight takes the box off, and its black letters with it', async () => {
  const design = { titleFontStyle: 'serif', titleColor: '#ffffff', titleFontWeight: 500 }
  const { deck, commands } = openDeck(openStoredSlides([{ title: 'One', body: '', design }]))
  commands.setSlideLook({ look: 'tiktok-box' })
  deck.drawn()
  commands.changeFont('inter', 600)
  // changeFont isn't awaited, so the test waits for the new weight to appear before it looks at
  // the rest.
  await vi.waitFor(() => expect(deck.slide()?.design?.titleFontWeight).toBe(600))
  expect(deck.slide()?.design).toMatchObject({ titleColor: '#ffffff', titleFontStyle: 'inter' })
})

test('what arrives late reaches the slide that asked, whichever undo has brought back one that equals it', async () => {
  const { deck, commands } = openDeck(openStoredSlides([{ title: 'One', body: '' }]))
  // Seals after every change, so that each is an undo step of its own.
  const act = (change: () => void) => {
    change()
    commands.seal()
    deck.drawn()
  }
  const titles = () => deck.slides().map(({ title }) => title)
  act(() => commands.duplicateSlide(0))
  act(() => commands.updateSlide({ title: 'Edited' }, 0))
  act(() => commands.undo())
  // The edit and its undo leave two slides with equal content. The answer must reach the first,
  // which asked, and not its copy.
  await deck.answerSlide(deck.slides()[0]!, (slide) => ({ ...slide, title: 'Late' }))
  expect(titles()).toEqual(['Late', 'One'])

  act(() => commands.undo())
  // Now the second of the two equal slides asks. It moves to index 0 when the other is removed and
  // back to 1 with the undo, so neither its content nor its place identifies it; its key has to.
  const asked = deck.slides()[1]!
  act(() => commands.removeSlide(0))
  // Typed, and taken back by hand.
  act(() => commands.updateSlide({ title: 'One' }, 0))
  // Brings the removed slide back. Typing the title that was already there made no undo step, or
  // this would have undone that instead.
  act(() => commands.undo())
  await deck.answerSlide(asked, (slide) => ({ ...slide, title: 'Late' }))
  expect(titles()).toEqual(['One', 'Late'])
})
