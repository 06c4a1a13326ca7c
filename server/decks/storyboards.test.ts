import { expect, test, vi } from 'vitest'
import type { AiRequest } from '../../src/models/ai/structured-task.ts'
import type { JsonRecord } from '../../src/models/core/json.ts'
import { DRAWING_CUT_OFF } from '../../src/models/creation/creation-job.ts'
import { prepareCreatorSlides } from '../../src/models/creator/art-direction.ts'
import { creatorPlanTask } from '../../src/models/creator/creator-plan.ts'
import { pictureOrder } from '../../src/models/creator/picture-scene.ts'
import type { SimilaritySummary } from '../../src/models/remix/remix-text.ts'
import { approvedCreatorPlan } from '../../src/models/storyboard/approved-plan.ts'
import { normalizeBrief } from '../../src/models/storyboard/storyboard-brief.ts'
import {
  cardsFromCreatorPlan,
  type Storyboard,
  showVariant,
} from '../../src/models/storyboard/storyboard-cards.ts'
import type { Workspace } from '../../src/models/workspace/workspaces.ts'
import { openDocumentStore } from '../core/document-store.ts'
import { createIdeaPlanner } from './plan-create.ts'
import { storyboardCardTask } from './storyboard-card-task.ts'
import { createStoryboards, type StoryboardPlanner } from './storyboards.ts'

const cardAnswer = { title: 'Besser', body: 'Neu', imageIdea: 'a lamp' }

function setUp({ answer = async (_question: AiRequest): Promise<JsonRecord> => cardAnswer } = {}) {
  const store = openDocumentStore({ file: ':memory:' })
  const clock = { at: Date.parse('2026-10-07T08:00:00Z') }
  const planner = vi.fn<StoryboardPlanner>(async ({ slideCount }) => ({
    slides: cardsFromCreatorPlan({
      slides: Array.from({ length: slideCount }, (_, index) => ({
        title: `Slide ${index + 1}`,
        body: 'Text',
        imagePrompt: `scene ${index + 1}`,
        role: 'insight',
      })),
    }),
    plannerState: { musicMood: 'warm', sourceTexts: ['Slide 2'] },
    engine: 'test',
  }))
  const storyboards = createStoryboards({
    store,
    now: () => new Date(clock.at++).toISOString(),
    planners: { create: planner, remix: planner },
    generate: answer,
    checkTexts: (sources, [variant]) =>
      ({
        flagged: variant?.slides.flatMap(({ title }, index) => (sources.includes(title) ? [{ index }] : [])),
      }) as SimilaritySummary,
  })
  const plan = (workspaceId = 'main', options: JsonRecord | null = null) =>
    storyboards.plan({ workspaceId, brief: { topic: 'Kaffee', slideCount: 3 }, options })
  /** Approved and handed to a creation in this state. */
  async function build(job: JsonRecord): Promise<Storyboard> {
    const { id } = await plan()
    store.put('adaptation-job', { id: 'job', workspaceId: 'main', ...job })
    return storyboards.markBuilding(storyboards.approve(id, 'main'), 'job')
  }
  return { store, clock, storyboards, planner, plan, build }
}

test('the AI hears all of a long idea, of which the brief shows the beginning, until its person changes that', async () => {
  const idea = `${'Ein Abendessen für müde Eltern. '.repeat(15)}Ohne Nüsse!`
  const brief = normalizeBrief({ topic: idea, hook: 'Pizza?', audience: 'Eltern' }, 'create')
  const benefit = `${'Wir kochen für dich. '.repeat(46)}Ohne Zucker!`
  const generate = vi.fn(async (question: AiRequest) => {
    const prompt = creatorPlanTask.describe(question)
    expect(prompt).toContain(`${benefit} · Zielgruppe: Eltern`)
    return { slides: [] }
  })
  const plan = createIdeaPlanner({ generate, workspaceFor: () => ({ brand: 'Nook', benefit }) as Workspace })
  await plan(brief, { workspaceId: 'main', options: { idea } })
  await plan({ ...brief, topic: 'Frühstück' }, { workspaceId: 'main', options: { idea } })
  const topics = generate.mock.calls.map(([{ topic }]) => topic)
  expect(topics).toEqual([`${idea}\nHook-Idee: Pizza?`, 'Frühstück\nHook-Idee: Pizza?'])
})

const endings = [
  { job: { status: 'running', draftId: 'early' }, becomes: { status: 'building', jobId: 'job' } },
  { job: { status: 'completed', draftId: 'd' }, becomes: { status: 'built', draftId: 'd' } },
  {
    job: { status: 'blocked', error: DRAWING_CUT_OFF },
    becomes: { status: 'approved', jobId: null, droppedPictures: true },
  },
  {
    job: { status: 'cancelled', droppedPictures: true },
    becomes: { status: 'approved', jobId: null, droppedPictures: true },
  },
  { job: { status: 'cancelled', draftId: 'early' }, becomes: { status: 'built', draftId: 'early' } },
  { job: { status: 'blocked', draftId: 'early' }, becomes: { status: 'built', draftId: 'early' } },
]
for (const { job, becomes } of endings) {
  const result = job.draftId ? `with the draft "${job.draftId}"` : 'without a draft'
  test(`a build whose creation is ${job.status} ${result} leaves the plan ${becomes.status}`, async () => {
    const { storyboards, build } = setUp()
    const { id } = await build(job)
    expect(storyboards.read(id, 'main')).toMatchObject(becomes)
    if (job.draftId) expect(storyboards.forDraft(job.draftId, 'main')).toMatchObject({ id })
  })
  test(`a discard taken back finds a build whose creation is ${job.status} ${result} again`, async () => {
    const { storyboards, build } = setUp()
    const { id } = await build(job)
    storyboards.discard(id, 'main')
    expect(storyboards.restore(id, 'main')).toMatchObject(becomes)
  })
}

test('a long idea for a picture stays whole when another slide is edited, also where its card is cut at a blank', async () => {
  const { storyboards, planner, plan } = setUp()
  const imagePrompt = `${'x'.repeat(599)} and a lamp`
  const slides = cardsFromCreatorPlan({ slides: ['A', 'B'].map((title) => ({ title, imagePrompt })) })
  planner.mockResolvedValue({ slides, plannerState: null, engine: null })
  const { id } = await plan()
  storyboards.update(id, 'main', { slides: [{ id: slides[0]?.id }, { id: slides[1]?.id, title: 'C' }] })
  expect(approvedCreatorPlan(storyboards.read(id, 'main'))).toMatchObject({
    slides: [{ imagePrompt }, { imagePrompt }],
  })
})

test('a build starts only from what was approved, and every edit takes the approval back', async () => {
  const { storyboards, plan } = setUp()
  const { id, slides } = await plan()
  const gate = () => storyboards.approvedFor(id, 'main', 'create')
  expect(gate).toThrow(expect.objectContaining({ status: 409, code: 'storyboard-not-approved' }))
  storyboards.approve(id, 'main')
  expect(gate()).toMatchObject({ status: 'approved' })
  expect(() => storyboards.approvedFor(id, 'main', 'remix')).toThrow('gehört zu einer anderen Erstellung')

  // The same words, saved once more by a page that was left.
  storyboards.update(id, 'main', { slides: slides.map(({ id }) => ({ id })), base: slides })
  expect(gate()).toMatchObject({ status: 'approved' })

  const other = slides.with(1, { ...slides[1]!, title: 'Anders' })
  expect(storyboards.update(id, 'main', { slides: other })).toMatchObject({
    status: 'draft',
    approvedAt: null,
  })
  expect(gate).toThrow('Gib zuerst das Storyboard frei')
  storyboards.update(id, 'main', { slides: [{ id: slides[2]?.id }, { id: slides[0]?.id, title: 'Anders' }] })
  const { slides: built } = approvedCreatorPlan(storyboards.approve(id, 'main'))
  expect(built).toMatchObject([
    { title: 'Slide 3', imagePrompt: 'scene 3' },
    { title: 'Anders', imagePrompt: 'scene 1' },
  ])
  const orders = prepareCreatorSlides({ slides: built }, { isApproved: true }).map((slide) =>
    pictureOrder(slide, slide),
  )
  expect(orders).toEqual([
    expect.stringMatching(/Scene: scene 3$/),
    expect.stringMatching(/Scene: scene 1\. .*“Anders/),
  ])
})

test('a plan that a full disk refused is paid for once, and there once it is asked for again', async () => {
  const { store, planner, plan } = setUp()
  const full = Object.assign(new Error('disk full'), { code: 'ENOSPC' })
  const put = vi.spyOn(store, 'put').mockImplementation(() => {
    throw full
  })
  for (let tries = 0; tries < 2; tries++) await expect(plan()).rejects.toBe(full)
  put.mockRestore()
  expect(await plan()).toMatchObject({ status: 'draft', brief: { topic: 'Kaffee' } })
  expect(planner).toHaveBeenCalledTimes(1)
  await plan()
  expect(planner).toHaveBeenCalledTimes(2)
})

test('edits that do not fit the plan change nothing', async () => {
  const { storyboards, plan } = setUp()
  const { id, slides } = await plan()
  const [first, second] = slides
  for (const { edit, says } of [
    { edit: 'all', says: 'Ungültiges Storyboard.' },
    { edit: [first], says: 'mindestens 2 Slides' },
    { edit: [first, first], says: 'hat sich geändert' },
    { edit: [first, second, { id: 'foreign' }], says: 'hat sich geändert' },
  ]) {
    expect(() => storyboards.update(id, 'main', { slides: edit })).toThrow(says)
  }
  expect(storyboards.read(id, 'main').slides).toEqual(slides)
  expect(() => storyboards.read(id, 'acme')).toThrow('nicht gefunden')
})

test('a rewritten card joins what was edited while the AI wrote', async () => {
  const writing = Promise.withResolvers<JsonRecord>()
  const { storyboards, plan } = setUp({ answer: () => writing.promise })
  const { id, slides } = await plan()
  const [first, second, third] = slides
  const rewriting = storyboards.regenerate(id, 'main', 1.4)
  storyboards.update(id, 'main', { slides: [{ id: third?.id, title: 'Neuer Anfang' }, first, second] })
  writing.resolve(cardAnswer)
  expect((await rewriting).slides.map(({ title }) => title)).toEqual(['Neuer Anfang', 'Slide 1', 'Besser'])
})

test('a rewritten card keeps what AI leaves out', async () => {
  const { storyboards, plan } = setUp({
    answer: async (question) => ({ ...storyboardCardTask(question).validate({ title: 'Besser' }) }),
  })
  const { slides } = await storyboards.regenerate((await plan()).id, 'main', 0)
  expect(slides[0]).toMatchObject({ title: 'Besser', body: 'Text', imageIdea: 'scene 1' })
})

test('a rewritten card keeps as many words as its AI was allowed', async () => {
  const words = (count: number) => Array.from({ length: count }, (_, index) => `w${index}`).join(' ')
  const { storyboards, plan } = setUp({
    async answer(question) {
      const { prompt } = storyboardCardTask(question)
      const limit = (text: RegExp) => Number(text.exec(prompt)?.[1] ?? Number.POSITIVE_INFINITY)
      const most = limit(/title of at most (\d+)/)
      const rest = Math.min(limit(/body of at most (\d+)/), limit(/never more than (\d+)/) - most)
      return { title: words(most), body: words(rest), imageIdea: '' }
    },
  })
  const { id } = await plan()
  for (const position of [0, 1]) {
    const { title, body } = (await storyboards.regenerate(id, 'main', position)).slides[position]!
    expect([title, body].join()).not.toContain('…')
  }
})

test('a long card is rewritten as a long one, and as its person wished for all texts and for this one', async () => {
  let prompt = ''
  const { store, storyboards, plan } = setUp({
    async answer(question) {
      prompt = storyboardCardTask(question).prompt
      return cardAnswer
    },
  })
  const { id, ...planned } = await plan('main', { hookStyle: 'question' })
  const recipe = '200 g Skyr und 80 g Beeren. '.repeat(10)
  const slides = planned.slides.map((card, sourceIndex) => ({ ...card, sourceIndex, body: recipe }))
  const wishes = [2, 3].map((slide) => ({ slide, textInstruction: `Wish for slide ${slide}` }))
  const remixInstructions = { textDirection: 'Say "du"', slides: wishes }
  store.put('storyboard', { id, ...planned, slides, plannerState: { remixInstructions } })
  await storyboards.regenerate(id, 'main', 1)
  expect(prompt).toContain('a body of at most 70 words')
  expect(prompt).toContain(JSON.stringify(['Say "du"', 'Wish for slide 2']))
  await storyboards.regenerate(id, 'main', 0)
  expect(prompt).toContain('one short, honest question')
})

test('a rewritten card stays in its text variant while its person looks at the other one', async () => {
  const writing = Promise.withResolvers<JsonRecord>()
  const { store, storyboards, plan } = setUp({ answer: () => writing.promise })
  const { id, ...planned } = await plan()
  const other = { title: 'Zweite Fassung', body: 'Text', imageIdea: 'a door', variant: 1 as const }
  const slides = planned.slides.map((card) => ({ ...card, other }))
  store.put('storyboard', { id, ...planned, slides })
  const rewriting = storyboards.regenerate(id, 'main', 0)
  storyboards.update(id, 'main', { slides: showVariant(slides, 1) })
  writing.resolve(cardAnswer)
  expect((await rewriting).slides[0]).toMatchObject({
    title: 'Zweite Fassung',
    other: { ...cardAnswer, variant: 0 },
  })
})

const overtaken = [
  {
    by: 'a build that began',
    says: 'wird schon gebaut',
    act: ({ storyboards }: ReturnType<typeof setUp>, { id }: Storyboard) =>
      storyboards.markBuilding(storyboards.approve(id, 'main'), 'job'),
  },
  {
    by: 'words that the user typed into the same card',
    says: 'hat sich geändert',
    act: ({ storyboards }: ReturnType<typeof setUp>, { id, slides }: Storyboard) =>
      storyboards.update(id, 'main', { slides: slides.with(0, { ...slides[0]!, title: 'Meins' }) }),
  },
]
for (const { by, says, act } of overtaken) {
  test(`a rewritten card never overwrites ${by}`, async () => {
    const writing = Promise.withResolvers<JsonRecord>()
    const all = setUp({ answer: () => writing.promise })
    const storyboard = await all.plan()
    const rewriting = all.storyboards.regenerate(storyboard.id, 'main', 0)
    const now = act(all, storyboard)
    writing.resolve(cardAnswer)
    await expect(rewriting).rejects.toThrow(says)
    expect(all.storyboards.read(storyboard.id, 'main')).toEqual(now)
  })
}

test('a card that says what an original says is named until its words are others', async () => {
  const { storyboards, plan } = setUp()
  const { id, slides } = await plan()
  expect(slides.map(({ tooClose }) => tooClose)).toEqual([undefined, true, undefined])
  const edit = slides.map(({ id }, index) => ({ id, ...(index === 1 && { title: 'Anders' }) }))
  expect(storyboards.update(id, 'main', { slides: edit }).slides[1]?.tooClose).toBeUndefined()
})

test('two windows keep what each has written, and only what a person sees is approved', async () => {
  const { storyboards, plan } = setUp()
  const { id, slides: base, updatedAt } = await plan()
  const [first, second, third] = base
  storyboards.update(id, 'main', { base, slides: [{ ...first, title: 'Vom einen' }, second, third] })
  const joined = storyboards.update(id, 'main', {
    base,
    slides: [first, { ...second, title: 'Vom anderen' }],
  })
  expect(joined.slides.map(({ title }) => title)).toEqual(['Vom einen', 'Vom anderen'])
  expect(() => storyboards.approve(id, 'main', updatedAt)).toThrow('hat sich geändert')
  expect(storyboards.approve(id, 'main', joined.updatedAt).status).toBe('approved')

  // The one that was taken out comes back with the words that another window wrote on it.
  const late = [first, second, { ...third, title: 'Doch noch' }]
  expect(storyboards.update(id, 'main', { base, slides: late }).slides).toMatchObject([
    { title: 'Vom einen' },
    { title: 'Vom anderen' },
    { title: 'Doch noch', raw: { imagePrompt: 'scene 3' } },
  ])
})

test('the newest open plan of the brand is offered again for a week, and later to whoever plans the same', async () => {
  const { storyboards, plan, clock } = setUp()
  // It was begun with another idea, longer than a brief.
  const older = await plan('main', { asked: ['Tee', 3], idea: `Tee ${'und Kekse '.repeat(40)}` })
  const newer = await plan()
  await plan('acme')
  expect(storyboards.latest('main')).toMatchObject({ id: newer.id })
  expect(storyboards.latest('main', { before: newer.id })).toMatchObject({ id: older.id })
  expect(storyboards.latest('main', { before: older.id })).toBeNull()
  storyboards.discard(newer.id, 'main')
  expect(storyboards.latest('main', { kind: 'create' })).toMatchObject({ id: older.id })
  clock.at += 8 * 24 * 60 * 60 * 1000
  storyboards.followBrand({ id: 'main', brand: '' }, { brand: 'Loma' })
  expect(storyboards.latest('main')).toBeNull()
  expect(storyboards.latest('main', { choices: { asked: ['Tee', 3] } })).toBeNull()
  const choices = { asked: ['Kaffee', 3] }
  expect(storyboards.latest('main', { choices })).toMatchObject({ id: older.id, brief: { brand: 'Loma' } })
  // Taken up again, it is offered with its way to discard it, for whoever wants a new one.
  expect(storyboards.latest('main')).toMatchObject({ id: older.id })
  // A step back, nobody pays for another one.
  expect(storyboards.latest('main', { choices })).toMatchObject({ id: older.id })
})

test('a version that waits for approval is found by its post, also once the language of that is known', async () => {
  const { storyboards } = setUp()
  const plan = (sourceId: string) =>
    storyboards.plan({
      kind: 'remix',
      workspaceId: 'main',
      brief: { sourceId, slideCount: 3 },
      options: { sourceLanguage: true, uiLanguage: 'de' },
    })
  const [first, other] = [await plan('7300000000000000001'), await plan('7300000000000000002')]
  // Their interface may be in another language by then.
  const choices = { sourceLanguage: true, language: 'en', uiLanguage: 'en' }
  const found = ({ brief: { sourceId } }: Storyboard) =>
    storyboards.latest('main', { kind: 'remix', sourceId: String(sourceId), choices })?.id
  expect([found(first), found(other)]).toEqual([first.id, other.id])
})

test('no plan hides another that was worked on since, and each is found again by its own choices', async () => {
  const { store, storyboards, plan, build } = setUp()
  const coffee = await plan('main', { asked: ['Kaffee'] })
  storyboards.discard(coffee.id, 'main')
  const tea = await plan('main', { asked: ['Tee'] })
  storyboards.restore(coffee.id, 'main')
  expect(storyboards.latest('main')).toMatchObject({ id: tea.id })
  expect(storyboards.latest('main', { choices: { asked: ['Kaffee'] } })).toMatchObject({ id: coffee.id })
  expect(storyboards.latest('main', { choices: { asked: ['Milch'] } })).toBeNull()

  // While a slideshow is built, the next plan can be approved.
  await build({ status: 'running' })
  expect(storyboards.latest('main')).toMatchObject({ status: 'building' })
  expect(storyboards.latest('main', { waits: true })).toMatchObject({ id: tea.id })

  // It has become ready since, and nobody has looked yet.
  store.put('adaptation-job', { id: 'job', workspaceId: 'main', status: 'completed', draftId: 'd' })
  expect(storyboards.latest('main')).toMatchObject({ id: tea.id })
})
