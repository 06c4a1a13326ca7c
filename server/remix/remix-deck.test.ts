/*
 * Checks how a user's wishes become a deck: which template slides stay, in what order, and what
 * inserted slides contain. Answers written like those of a model go through readEditPlan, which
 * tidies them, and then to remixDeck, whose slots are the basis for inserted slides and wished
 * stickers. The later tests start from the typed sentence instead and cover the choice between the
 * model's plan and the keyword plan. Slide numbers in a plan count from 1, while positions in a
 * deck count from 0.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import type { JsonRecord } from '../../src/models/core/json.ts'
import { normalizeLayers, normalizeReferenceDesign } from '../../src/models/slide/design-contract.ts'
import type { Workspace } from '../../src/models/workspace/workspaces.ts'
import { readEditPlan } from './instructions-task.ts'
import { changesDeck, insertedRemixSlide, remixDeck, wishedStickers } from './remix-deck.ts'
import { interpretRemixInstructions } from './remix-instructions.ts'

const workspace = {
  id: 'main',
  brand: 'Backstube',
  benefit: 'Brot für alle',
  cta: 'Folge uns',
  website: 'https://www.backstube.example/',
  logo: '/media/logo.png',
} as Workspace

/**
 * Each case adds its own `after`; an entry with only `after` is dropped as empty.
 */
const custom = { purpose: 'custom', title: 'Neu' }
/** `2` is the second slide of the template, `+Neu` one that was put in. */
const decks: { wish: string; answer: object; slideCount?: number; gives: string }[] = [
  { wish: 'nothing moves', answer: {}, gives: '1 2 3 4' },
  { wish: 'two slides change places and one goes', answer: { order: [2, 1, 4] }, gives: '2 1 4' },
  { wish: 'numbers that make no sense', answer: { order: [2, 2, 9, null, '1'] }, gives: '2 1' },
  { wish: 'a slide before the first', answer: { insert: [{ ...custom, after: 0 }] }, gives: '+Neu 1 2 3 4' },
  {
    wish: 'two slides after the first, which is last now',
    answer: { order: [2, 1], insert: ['A', 'B'].map((title) => ({ ...custom, title, after: 1 })) },
    gives: '2 1 +A +B',
  },
  {
    wish: 'a slide after one that goes',
    answer: { order: [1, 2], insert: [{ ...custom, after: 4 }] },
    gives: '1 2 +Neu',
  },
  { wish: 'a slide that nobody described', answer: { insert: [{ after: 1 }] }, gives: '1 2 3 4' },
  {
    wish: 'one more than a slideshow holds',
    answer: { insert: [{ ...custom, after: 1 }] },
    slideCount: 35,
    gives: Array.from({ length: 35 }, (_, index) => index + 1).join(' '),
  },
]
// The expected strings fix the rules. An order leaves out the slides it doesn't name, and no order
// keeps them all. In [2, 2, 9, null, '1'] the repeated 2, the 9 and the null fall away, and the
// text '1' counts as a number. `after` means a template slide wherever it stands now; if that
// slide is gone, the new one goes to the end. A deck of 35 takes no more.
for (const { wish, answer, slideCount = 4, gives } of decks) {
  test(`${wish}: ${gives.slice(0, 20)}`, () => {
    const deck = remixDeck(readEditPlan(answer, slideCount), slideCount)
    expect(
      deck.map((slot) => (slot.kind === 'source' ? slot.sourceIndex + 1 : `+${slot.title}`)).join(' '),
    ).toBe(gives)
  })
}

test('a closing slide shows logo, name and payoff, and can be saved', () => {
  const [entry] = readEditPlan({
    insert: [
      {
        after: 3,
        purpose: 'logo-payoff',
        useLogo: true,
        overlay: { text: 'x'.repeat(40), font: 'comic', rotation: 200 },
      },
    ],
  }).insert
  // The neighbour lends its design, but its text zone, hidden title and high body would spoil a
  // closing slide, so these must be replaced. Of the benefit only the first sentence may appear,
  // not the notes on audience and tone.
  const slide = insertedRemixSlide({
    entry: entry!,
    neighbour: { design: { textZone: 'top', titleVisible: false, bodyY: 0.1, ink: '#ffffff' } },
    position: 3,
    workspace: { ...workspace, benefit: 'Brot für alle. Zielgruppe: Nachbarn. Ton: warm.' },
    imagePrompt: ({ subject }) => subject,
  })
  expect(slide).toMatchObject({ title: 'Backstube', body: 'Brot für alle.', textIndex: null })
  expect(slide.design).toMatchObject({ ink: '#ffffff', textZone: 'bottom', titleVisible: true })
  // The neighbour's `bodyY` of 0.1 must not survive, or the payoff could stand above the name.
  expect(slide.design.bodyY).toBeGreaterThan(slide.design.titleY!)
  expect(normalizeReferenceDesign(slide.design)).toBeTruthy()
  // Ids end in the position plus one, so position 3 gives 4. The unknown font turned into
  // "script", and the rotation of 200 was limited to 90.
  expect(normalizeLayers(slide.layers)).toMatchObject([
    { id: 'brand-logo-4', src: '/media/logo.png' },
    { id: 'overlay-text-4', font: 'script', rotation: 90, y: 0.392, height: 0.216 },
  ])
})

test('a brand that nobody has named yet is called nothing on its closing slide, which still has a title', () => {
  const textsOf = (brand: string, entry = {}) => {
    const request = { position: 3, workspace: { ...workspace, brand }, imagePrompt: () => '' }
    const { title, body } = insertedRemixSlide({ entry: { purpose: 'logo-payoff', ...entry }, ...request })
    return [title, body]
  }
  // Both names are placeholders and count as no name. The benefit then moves up to the title and
  // isn't repeated in the body; with a title of its own, as below, the slide keeps it in the body.
  for (const brand of ['My brand', 'Meine Marke']) expect(textsOf(brand)).toEqual(['Brot für alle', ''])
  expect(textsOf('My brand', { title: 'Bis bald' })).toEqual(['Bis bald', 'Brot für alle'])
})

test('an AI that writes the closing slide hears no name that nobody has given', async () => {
  const generate = vi.fn(async (_question: object) => ({}))
  const unnamed = { ...workspace, brand: 'My brand' }
  const wish = { instructions: 'Am Ende unser Logo', slideCount: 3, language: 'de', workspace: unnamed }
  await interpretRemixInstructions({ ...wish, generate })
  // The empty brand must already be in the question, since a placeholder sent to the model could
  // return in its texts.
  expect(generate.mock.lastCall?.[0]).toMatchObject({ brand: '', benefit: 'Brot für alle' })
})

test('a slide that asks to follow names the website', () => {
  const request = { position: 0, workspace, imagePrompt: () => '' }
  expect(insertedRemixSlide({ entry: { purpose: 'cta' }, ...request })).toMatchObject({
    title: 'backstube.example',
    body: 'Folge uns',
  })
  // Approved words stay as they are.
  expect(insertedRemixSlide({ entry: { purpose: 'cta', approved: true }, ...request }).title).toBe('')
})

test('a wished sticker belongs to the place of its slide', () => {
  // A sticker alone is enough to make an entry count as described, though it has no purpose or
  // title.
  const plan = readEditPlan({ insert: [{ after: 3, sticker: 'a loaf with a face' }] }, 3)
  // The new slide is fourth: the placement names it by index 3, the key by its number 4.
  expect(wishedStickers(remixDeck(plan, 3))).toMatchObject({
    items: [{ key: 'wish-4', wished: true }],
    placements: [{ slide: 3, key: 'wish-4', placement: 'over' }],
  })
})

/**
 * The limit of 30 milliseconds lets a test with a silent model end quickly.
 */
const interpret = (instructions: string, generate: () => Promise<object>, signal?: AbortSignal) =>
  interpretRemixInstructions({
    instructions,
    slideCount: 7,
    language: 'de',
    workspace,
    generate: async () => ({ ...(await generate()) }),
    signal,
    timeoutMs: 30,
  })

/**
 * Plans are compared in part, so a field that a case doesn't list isn't checked. "Folie 4 kürzer"
 * must leave both directions empty, or a wish for one slide would change them all.
 */
const keywords: { text: string; plan: object }[] = [
  {
    text: 'Alle Bilder in Schwarzweiß. Füge noch eine neue Folie mit dem Logo hinzu.',
    plan: {
      imageDirection: 'Alle Bilder in Schwarzweiß.',
      textDirection: '',
      insert: [{ after: 7, purpose: 'logo-payoff', useLogo: true }],
    },
  },
  {
    text: 'Färbe alle Bilder rot und füge noch eine Folie mit unserem Logo hinzu',
    plan: { imageDirection: 'Färbe alle Bilder rot', insert: [{ purpose: 'logo-payoff' }] },
  },
  {
    text: 'Make all photos darker and add a slide with our logo',
    plan: { imageDirection: 'Make all photos darker', insert: [{ purpose: 'logo-payoff' }] },
  },
  {
    text: 'Färbe alle Bilder rot und füge am Ende eine Folie mit unserem Logo hinzu',
    plan: {
      imageDirection: 'Färbe alle Bilder rot',
      textDirection: '',
      insert: [{ purpose: 'logo-payoff' }],
    },
  },
  { text: 'Remove slide 3 and make the photos warmer', plan: { imageDirection: 'make the photos warmer' } },
  { text: 'Folie 4 kürzer', plan: { imageDirection: '', textDirection: '', insert: [] } },
  { text: 'mach alles grün und eine lockere Sprache', plan: { imageDirection: 'mach alles grün' } },
  { text: 'Sprich die Leser direkt an', plan: { textDirection: 'Sprich die Leser direkt an' } },
]
for (const { text, plan } of keywords) {
  test(`without an answer, keywords must do: ${text}`, async () => {
    // A promise that never settles can only end through the time limit; the failing call below
    // ends at once. Both must lead to the same plan.
    const never = () => new Promise<object>(() => {})
    expect(await interpret(text, never)).toMatchObject({ source: 'fallback', text, ...plan })
    const failing = () => Promise.reject(new Error('No.'))
    expect(await interpret(text, failing)).toMatchObject(plan)
  })
}

test('no wish asks nobody, and whoever stops gets no plan', async () => {
  const generate = vi.fn(async () => ({ order: [1] }))
  // Blank text gives null rather than an empty plan, and costs no question.
  expect(await interpret('  ', generate)).toBeNull()
  expect(generate).not.toHaveBeenCalled()
  expect(await interpret('Nur die erste', generate)).toMatchObject({ source: 'ai', order: [1] })
  // The same kind of failure that leads to keywords elsewhere is passed on here, because the
  // signal is already aborted and nobody waits for a plan.
  const stopped = () => Promise.reject(new Error('Stopped.'))
  await expect(interpret('Nur die erste', stopped, AbortSignal.abort())).rejects.toThrow('Stopped.')
  // A direction for pictures leaves the slides and their order alone, so it doesn't count as a
  // change of the deck.
  expect(changesDeck(readEditPlan({ imageDirection: 'darker' }))).toBe(false)
})

test('a wish for single slides counts though the model thinks about it for a minute', async () => {
  vi.useFakeTimers()
  // Runs even if the test fails, so fake time can't leak into other tests.
  onTestFinished(() => void vi.useRealTimers())
  const generate = () =>
    new Promise<JsonRecord>((resolve) => setTimeout(resolve, 60_000, { order: [2, 1, 3] }))
  const wish = { instructions: 'Tausche Slide 1 und 2', slideCount: 3, language: 'de', workspace }
  // No `timeoutMs` is given, unlike in `interpret`, so this checks the built-in waiting time for a
  // wish that names slides.
  const plan = interpretRemixInstructions({ ...wish, generate })
  // The asynchronous variant lets promises settle between timers; the model's answer arrives
  // exactly at the end of the minute.
  await vi.advanceTimersByTimeAsync(60_000)
  expect(await plan).toMatchObject({ source: 'ai', order: [2, 1, 3] })
})
