import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import type { JsonRecord } from '../../src/models/core/json.ts'
import type { BlueprintSlide } from '../../src/models/references/blueprint.ts'
import type { ReferencePost } from '../../src/models/references/reference-post.ts'
import type { RemixOptions } from '../../src/models/remix/remix-options.ts'
import type { RemixSlideText } from '../../src/models/remix/remix-text.ts'
import {
  FAKE_KEY,
  type FakeProviders,
  type ProviderRequest,
  startFakeProviders,
} from '../../tests/support/fake-providers.ts'
import {
  analysedPost,
  saveTemplatePost,
  TEMPLATE_ID,
  TEMPLATE_TEXTS,
} from '../../tests/support/template-post.ts'
import { createAiChoice } from '../ai/ai-choice.ts'
import { createAiDispatch } from '../ai/ai-dispatch.ts'
import { createAiPreferences } from '../ai/ai-preferences.ts'
import { createAiRouter } from '../ai/ai-router.ts'
import { type CoreStore, openDocumentStore } from '../core/document-store.ts'
import type { ServiceCore } from '../core/service-core.ts'
import { readLocalMedia } from '../media/local-media.ts'
import { createMediaStore } from '../media/media-store.ts'
import { createPostImages } from '../media/post-images.ts'
import { structuredBreakdownTask } from '../references/breakdown-task.ts'
import { createReferences, type References } from '../references/index.ts'
import { referenceTask } from '../references/reference-contract.ts'
import { structuredRemixTask } from './remix-tasks.ts'
import { generateRemixText } from './remix-text.ts'
import { buildRemixTextRequest } from './text-request.ts'

// One captured post, from its saved pictures to finished texts. Only the model's own words are made up here: they
// come over the provider's protocol, which refuses what the real one refuses.

type Task = 'reference' | 'breakdown' | 'texts' | 'rewrite'
/**
 * An object is sent as JSON; a string is sent exactly as it stands, which lets a test answer with
 * something that can't be parsed.
 */
type Reply = (prompt: string) => unknown

/**
 * Started once for all tests, so its list of requests isn't a fresh one in each test, unlike
 * `asked`.
 */
let providers: FakeProviders
let data: string
let store: CoreStore
let references: References
let generate: ReturnType<typeof createAiDispatch>['generateSelected']
/** What the model was asked, in order. */
let asked: { task: Task; prompt: string; pictures: number }[]
let replies: Record<Task, Reply>

beforeAll(async () => {
  providers = await startFakeProviders()
})
afterAll(() => providers.stop())
beforeEach(async () => {
  // Pictures are real files below this folder, so a test can damage or delete one by its path.
  data = await mkdtemp(join(tmpdir(), 'radarez-template-'))
  store = openDocumentStore({ file: ':memory:' })
  // Both choices name the same provider, so questions with and without pictures reach the same
  // fake protocol.
  store.put('settings', { id: 'main', textProvider: 'openai', visionProvider: 'openai' })
  await saveTemplatePost({ store, data })
  vi.stubGlobal('fetch', providers.fetch)
  asked = []
  replies = { reference: analyse, breakdown: explain, texts: write, rewrite: () => ({}) }
  // Runs for each request before it is answered. The question is noted first, so questions with a
  // bad answer count too, and the reply is looked up only now, so a test may swap it between two
  // calls.
  providers.behave = (request) => {
    const question = readQuestion(request)
    asked.push(question)
    const answer = replies[question.task](question.prompt)
    providers.answer = typeof answer === 'string' ? answer : JSON.stringify(answer)
    return 'good'
  }
  const details = () => Promise.reject(new Error('Not asked here.'))
  // Every provider gets the same key, and nothing counts as tested before.
  const credentials = { get: async () => FAKE_KEY, markTested: vi.fn(), lastTest: () => null, details }
  generate = createAiDispatch({
    data,
    router: createAiRouter({ credentials }),
    preferencesOf: createAiPreferences(store),
    choiceFor: createAiChoice(store),
    tasks: {
      modules: [structuredRemixTask, structuredBreakdownTask],
      described: { reference: referenceTask },
      offline: [],
    },
  }).generateSelected
  // The clock is fixed, and both ways to ask a model lead to the same dispatch, so every question
  // ends up in `asked`.
  references = createReferences({
    core: { store, data, now: () => '2026-12-01T10:00:00.000Z' } as ServiceCore,
    readMedia: readLocalMedia,
    savePostImages: createPostImages({
      store,
      media: createMediaStore({ mediaDir: join(data, 'media'), cacheDir: join(data, 'cache') }),
      // Nothing can be downloaded, so a picture whose local file is gone stays gone.
      imageDownload: () => Promise.reject(new Error('HTTP 403')),
    }),
    generateSelected: generate,
    generateReadingFirst: generate,
  })
})
afterEach(async () => {
  vi.unstubAllGlobals()
  // The store is closed and the global `fetch` restored before the folder goes, so the next test
  // starts from nothing.
  store.close()
  await rm(data, { recursive: true })
})

/**
 * Tells the tasks apart by the top-level fields of the schema the answer must follow. A schema
 * with none of the three known fields counts as a rewrite, so a new task needs a branch of its own
 * here.
 */
function readQuestion({ body }: ProviderRequest): (typeof asked)[number] {
  const fields = Object.keys(body.text.format.schema.properties)
  const task = fields.includes('blueprint')
    ? 'reference'
    : fields.includes('breakdown')
      ? 'breakdown'
      : fields.includes('variants')
        ? 'texts'
        : 'rewrite'
  // A request may hold several messages with several parts each; they are flattened so that text
  // and pictures can be counted across all of them.
  const parts: JsonRecord[] = body.input.flatMap(({ content }: JsonRecord) => content)
  return {
    task,
    prompt: parts.map(({ text }) => text ?? '').join('\n'),
    pictures: parts.filter(({ type }) => type === 'input_image').length,
  }
}

/**
 * Positions count from 1, as in "source positions 3, 4 in", which gives [3, 4]. A prompt without
 * that phrase gives [0], not an empty list, because an empty text converts to 0.
 */
function positionsIn(prompt: string): number[] {
  const [, positions = ''] = /source positions ([\d, ]+) in/.exec(prompt) ?? []
  return positions.split(', ').map(Number)
}

/**
 * Answers for just the slides the prompt asks about, so it fits whichever batch comes in.
 */
const analyse: Reply = (prompt) => analysedPost(positionsIn(prompt))

/** In words of its own, as models answer. */
const explain: Reply = () => ({
  breakdown: {
    slides: TEMPLATE_TEXTS.map((_, index) => ({
      role: [
        'Einstieg',
        'Kontext',
        'Tipp 1',
        'tip',
        'Beweis',
        'plot twist',
        'Payoff: Fazit',
        'Call-to-Action',
      ][index],
      job: `Aufgabe ${index + 1}`,
      text: 'misread',
      mentionsProduct: index === 4,
    })),
    hookType: 'Fehler-Warnung',
    hookFormula: 'Five corners of your flat',
    format: 'Listicle / Tips',
    ctaType: 'follow for more',
    tips: ['1. Nutze eigene Fotos', '- nutze eigene Fotos'],
  },
})

/**
 * The tests recognise these texts by "Teig" and "sourdough", so those words must stay in the
 * titles.
 */
const ownTexts = {
  German: { title: 'Weck morgens zuerst deinen Teig', body: 'Danach heizt der Ofen, und der Kaffee kocht.' },
  English: {
    title: 'Wake your sourdough before breakfast',
    body: 'Then heat the oven and brew some coffee.',
  },
}

/**
 * Every slide gets the same words but an object of its own, so a test can replace one slide
 * without touching the others.
 */
function ownSlides(language: keyof typeof ownTexts): RemixSlideText[] {
  return TEMPLATE_TEXTS.map(() => ({ ...ownTexts[language], imageSubject: 'fresh bread' }))
}

/**
 * The language is taken from the prompt, not from the test, so German texts come back only if the
 * request really asked for German.
 */
const languageOf = (prompt: string) => (prompt.includes('Write in German') ? 'German' : 'English')

/**
 * Gives two variants whatever the prompt asks for; a test that wants another number has to replace
 * `replies.texts`.
 */
const write: Reply = (prompt) => ({
  variants: [1, 2].map(() => ({ slides: ownSlides(languageOf(prompt)) })),
  musicMood: 'calm',
})

/**
 * Goes the whole way: analysis, breakdown, request, texts. The analysis must come first, as the
 * request needs its blueprint. `options` is spread last and so wins over the defaults, for example
 * to ask for one variant instead of two.
 */
async function writeTexts(language: 'de' | 'en', options: Partial<RemixOptions> = {}) {
  const post = await references.analyzePost(TEMPLATE_ID)
  const breakdown = await references.ensureBreakdown(TEMPLATE_ID, { language })
  const request = buildRemixTextRequest({
    job: {
      workspaceId: 'main',
      remix: { mode: 'format', variants: 2, keepHook: true, ...options },
      remixInstructions: { textDirection: 'Call the reader a friend' },
    },
    source: post,
    blueprint: post.blueprint!,
    breakdown,
    indices: TEMPLATE_TEXTS.map((_, index) => index),
    settings: { brand: 'Backstube', benefit: 'Brot für alle', language },
  })
  return generateRemixText({ request, generate })
}

const questions = (task: Task) => asked.filter((question) => question.task === task)

test('a captured post becomes a template, an explanation and two texts each in German and English', async () => {
  const german = await writeTexts('de')
  const english = await writeTexts('en')

  // Each row holds two positions and then the number of pictures sent. Batches may arrive in any
  // order, hence the sorting. There are four rows although writeTexts ran twice, so the second run
  // used the saved analysis.
  const pairs = questions('reference').map(({ prompt, pictures }) => [...positionsIn(prompt), pictures])
  expect(pairs.sort()).toEqual([
    [1, 2, 2],
    [3, 4, 2],
    [5, 6, 2],
    [7, 8, 2],
  ])
  const post = store.get<ReferencePost>('post', TEMPLATE_ID)
  expect(post?.blueprint?.slides).toHaveLength(8)
  // The words were read already, so no picture travels again, and the model's own reading doesn't count.
  expect(questions('breakdown').map(({ pictures }) => pictures)).toEqual([0])
  // The loose words of `explain` come back as fixed ones: "Einstieg" as hook, "Tipp 1" and "tip"
  // both as value, "Fehler-Warnung" as mistake. The hook formula it gave is replaced, and
  // `productSlide` counts from 1, so index 4 turns into 5.
  expect(post?.breakdown).toMatchObject({
    slides: [
      { role: 'hook', text: TEMPLATE_TEXTS[0] },
      { role: 'setup' },
      { role: 'value' },
      { role: 'value' },
      { role: 'proof' },
      { role: 'twist' },
      { role: 'payoff' },
      { role: 'cta', text: TEMPLATE_TEXTS[7] },
    ],
    hookType: 'mistake',
    hookFormula: 'Der Fehler, der dich [Ziel] kostet',
    format: 'listicle',
    ctaType: 'follow',
    facts: { productSlide: 5, ctaSlide: 8 },
    input: 'text',
    provider: 'openai',
  })
  // Two tips went in, differing only in their list mark and a capital letter, and three come out,
  // so the model's answer isn't the only source.
  expect(post?.breakdown?.tips).toHaveLength(3)
  expect(post?.templateTags).toMatchObject({ format: 'listicle', slideCount: 8 })

  for (const { variants, similarity } of [german, english]) {
    expect(variants.map(({ slides }) => slides.length)).toEqual([8, 8])
    // The made-up texts must be far enough from the template to pass at the first try, or the
    // other tests would see rewrites they don't expect.
    expect(similarity).toMatchObject({ retried: false, flagged: [] })
  }
  expect(german.slides[3]?.title).toContain('Teig')
  expect(english.slides[3]?.title).toContain('sourdough')
  // The structure of the template travels; its words don't.
  const [{ prompt } = { prompt: '' }] = questions('texts')
  // The fifth slide was called "Beweis" by the model; the prompt carries the tidied role.
  expect(prompt).toContain('slide 5: proof')
  for (const text of TEMPLATE_TEXTS.slice(0, 7)) expect(prompt).not.toContain(text)
})

test('slides that come out like the template are written again, once, and named if they stay so', async () => {
  // One copy is exact; the other differs in capitals, punctuation and an emoji, which must not
  // hide it.
  const copies = [TEMPLATE_TEXTS[2], `${TEMPLATE_TEXTS[5].toUpperCase()}!!! 🎉`]
  replies.texts = () => {
    // Both variants start with harmless texts, and one slide of each is then replaced: index 1 in
    // the first, index 5 in the second. These are the two places that the rewrite has to name.
    const [first, second] = [1, 2].map(() => ({ slides: ownSlides('English') }))
    first!.slides[1] = { title: '', body: copies[0]!, imageSubject: 'fresh bread' }
    second!.slides[5] = { title: '', body: copies[1]!, imageSubject: 'fresh bread' }
    return { variants: [first, second], musicMood: null }
  }
  // Only one of the two comes out better.
  replies.rewrite = () => ({
    slides: [
      {
        key: '0:1',
        title: 'Flour on the shelf stays fresh for months when the jar is closed well',
        body: '',
      },
      { key: '1:5', title: TEMPLATE_TEXTS[5], body: '' },
      { key: '1:6', title: 'Nobody asked for this one', body: '' },
    ],
  })
  // The highlight comes from here, the wish about the reader from the defaults in writeTexts. Both
  // must reach the rewrite as well, or a rewritten slide would lose what the user asked for.
  const { variants, similarity } = await writeTexts('en', { highlight: 'Bread for beginners' })
  expect(questions('rewrite')).toHaveLength(1)
  for (const wish of ['Bread for beginners', 'Call the reader a friend']) {
    expect(questions('rewrite')[0]?.prompt).toContain(JSON.stringify(wish))
  }
  // The first copy stands on another slide than the one it was taken from.
  expect(questions('rewrite')[0]?.prompt).toContain(`"avoid":"${TEMPLATE_TEXTS[2]}"`)
  // A key is variant and slide index, both from 0, so "0:1" is this slide. The rewrite sent no
  // image subject, and the old one is kept.
  expect(variants[0]?.slides[1]).toMatchObject({
    title: expect.stringContaining('Flour'),
    imageSubject: 'fresh bread',
  })
  // The answer also held "1:6", a slide that wasn't up for rewriting; its text is ignored.
  expect(variants[1]?.slides[6]?.title).toContain('sourdough')
  // `rewritten` counts "0:1" and "1:5", although the second came back with the template's words
  // and is therefore still flagged.
  expect(similarity).toMatchObject({
    retried: true,
    rewritten: 2,
    flagged: [{ variant: 1, index: 5, reason: 'similar' }],
  })
})

test('a close version says the same in its own words; wishes win over the template', async () => {
  const post = await references.analyzePost(TEMPLATE_ID)
  const wish = {
    kind: 'source',
    sourceIndex: 6,
    textInstruction: 'Name the paint',
    imageDirection: '',
  } as const
  // `indices` picks template slides 7 and 1 in that order, and the deck wish belongs to the first
  // of them by its source index 6. No breakdown is passed, which this mode can do without.
  const request = buildRemixTextRequest({
    job: {
      remix: { mode: 'faithful', keepHook: false, highlight: 'Camper vans' },
      remixBrief: { audience: 'Young families', hook: 'Start with the rain', tone: 'Dry' },
      remixDeck: [wish],
      remixInstructions: { textDirection: 'Address the reader directly' },
    },
    source: post,
    blueprint: post.blueprint!,
    breakdown: null,
    indices: [6, 0],
    settings: { brand: 'Backstube', language: 'en' },
  })
  // Two slides, to match the two indices; the default reply would bring eight.
  replies.texts = () => ({ variants: [{ slides: ownSlides('English').slice(0, 2) }] })
  await generateRemixText({ request, generate })
  const [{ prompt } = { prompt: '' }] = questions('texts')
  // Here the source text is part of the prompt, while the `format` mode in the first test must
  // keep the template's words out.
  expect(prompt).toContain(`copy): ${JSON.stringify(TEMPLATE_TEXTS[6])}`)
  expect(prompt).toMatch(/wish for this slide .*"Name the paint"/)
  for (const typed of [
    'Address the reader directly',
    'Camper vans',
    'Young families',
    'Start with the rain',
    'Dry',
  ]) {
    // Typed wishes are looked for in their JSON form, that is, in quotation marks.
    expect(prompt).toContain(JSON.stringify(typed))
  }
  // The brand is in the settings, yet a close version must not bring it into the prompt.
  expect(prompt).not.toMatch(/Backstube|hook formula/)
  // The fallback of 99 keeps a missing second budget from making the comparison pass easily.
  expect(request.textBudgets?.[0]?.slideWords).toBeGreaterThan(request.textBudgets?.[1]?.slideWords ?? 99)
})

test('a failed rewrite costs no text', async () => {
  // A lone "Bread" without a body is too short and is flagged for that, which sets off the
  // rewrite. `with` returns a copy in which only this slide differs.
  replies.texts = () => ({
    variants: [{ slides: ownSlides('English').with(0, { title: 'Bread', body: '', imageSubject: 'x' }) }],
  })
  // A string goes out unchanged, so the rewrite gets an answer that isn't JSON.
  replies.rewrite = () => '<html>Bad gateway'
  const { slides, similarity } = await writeTexts('en', { variants: 1 })
  expect(slides[0]?.title).toBe('Bread')
  // The failure is reported next to the texts instead of rejecting the call, so the first answer
  // is still delivered.
  expect(similarity).toMatchObject({
    flagged: [{ variant: 0, index: 0, reason: 'short' }],
    rewriteError: 'KI-Anfrage konnte nicht abgeschlossen werden.',
  })
})

test('a text that AI leaves out of a slide written again stays there', async () => {
  const slide = { title: 'Bread', body: 'Then coffee.', imageSubject: 'x' }
  replies.texts = () => ({ variants: [{ slides: ownSlides('English').with(0, slide) }] })
  // The `body` field is absent here, not empty: absent means the old body stays.
  replies.rewrite = () => ({ slides: [{ key: '0:0', title: 'Wake your dough before the sun' }] })
  const { slides } = await writeTexts('en', { variants: 1 })
  expect(slides[0]).toMatchObject({ title: 'Wake your dough before the sun', body: slide.body })
})

/**
 * Each answer goes only to the batch that holds position 5, that is, slides 5 and 6. `says` is
 * matched against the German message the user would get.
 */
const badAnalyses: { name: string; answer: (positions: number[]) => unknown; says: RegExp }[] = [
  { name: 'garbage', answer: () => 'I am sorry, but', says: /konnte nicht abgeschlossen/ },
  { name: 'half an answer', answer: () => analysedPost([5]), says: /keine gültige Referenzanalyse/ },
  {
    name: 'an answer that leaves out what a slide means',
    answer: (positions) => changedSlide(positions, { content: null }),
    says: /vollständige Inhaltsanalyse/,
  },
  {
    name: 'an answer in which nothing is said about the light',
    answer: (positions) => changedSlide(positions, { imageStyle: { medium: 'photo' } }),
    says: /vollständigen Bildstil/,
  },
]

/**
 * Changes the second slide of a batch, so the batch must have at least two. The merge is shallow:
 * passing an `imageStyle` with only `medium` drops every other field of the style.
 */
function changedSlide(positions: number[], change: object): unknown {
  const answer = analysedPost(positions) as { blueprint: { slides: object[] } }
  answer.blueprint.slides[1] = { ...answer.blueprint.slides[1], ...change }
  return answer
}

for (const { name, answer, says } of badAnalyses) {
  test(`${name} says so, and only the pictures that it was about are asked about again`, async () => {
    replies.reference = (prompt) => {
      const positions = positionsIn(prompt)
      return positions.includes(5) ? answer(positions) : analyse(prompt)
    }
    // One bad batch fails the whole analysis, and the post gets no partial blueprint.
    await expect(references.analyzePost(TEMPLATE_ID)).rejects.toThrow(says)
    expect(store.get<ReferencePost>('post', TEMPLATE_ID)?.blueprint).toBeUndefined()
    // Emptied so that the last check sees only the second attempt.
    asked = []
    replies.reference = analyse
    const { blueprint } = await references.analyzePost(TEMPLATE_ID)
    expect(blueprint?.slides.map(({ content }) => content?.visibleText)).toEqual(TEMPLATE_TEXTS)
    // The three batches that were answered well in the first attempt are reused; only slides 5 and
    // 6 are sent again.
    expect(asked.map(({ prompt }) => positionsIn(prompt))).toEqual([[5, 6]])
  })
}

test('a template that several brands captured is read by the AI of the one that asks', async () => {
  // Only "kiln" has a model of its own. The post still names "main" as its workspace, so the model
  // shows whether the asking brand is the one that counts.
  store.put('workspace-ai', { id: 'kiln', visionProvider: 'openai', visionModel: 'gpt-6.1-sol' })
  const post = store.get<ReferencePost>('post', TEMPLATE_ID)!
  store.put('post', { ...post, workspaceId: 'main', workspaceIds: ['kiln', 'main'] })
  // The provider's list isn't emptied between tests, so only requests after this point are looked
  // at.
  const before = providers.requests.length
  await references.analyzePost(TEMPLATE_ID, { workspaceId: 'kiln' })
  const models = providers.requests.slice(before).map(({ body }) => body.model)
  // Comparing sets asks for two things: at least one request was made, and none used another
  // model.
  expect(new Set(models)).toEqual(new Set(['gpt-6.1-sol']))
})

test('a picture that can not be read is named before anyone is paid for it', async () => {
  // The file exists but holds no image, so finding it on disk isn't enough; it has to be readable.
  await writeFile(join(data, 'media', `${TEMPLATE_ID}-8.jpg`), 'no picture')
  await expect(references.analyzePost(TEMPLATE_ID)).rejects.toThrow('Originalbild 8 ist auf diesem Mac')
  // Picture 8 must not turn up in any question, not even together with its neighbour.
  expect(questions('reference').flatMap(({ prompt }) => positionsIn(prompt))).not.toContain(8)
})

test('a sloppy answer is tidied, not paid for twice', async () => {
  replies.reference = (prompt) => {
    const { blueprint } = analyse(prompt) as { blueprint: { slides: BlueprintSlide[] } }
    // Bends nearly every field of a good answer: unknown extra fields, texts that are too long, a
    // text where a list belongs, words outside the known choices, and numbers out of range.
    const slides = blueprint.slides.map((slide, place) => ({
      ...slide,
      // Counted from 1, which must not put a slide in another one's place.
      index: positionsIn(prompt)[place],
      mood: 'Nobody asked for this.',
      imageBrief: 'light '.repeat(400),
      imageStyle: {
        ...slide.imageStyle,
        lighting: 'light '.repeat(60),
        confidence: 'high',
        avoid: 'lens flare',
      },
      content: { ...slide.content, intent: 'call-to-action', uncertainty: null },
      visual: { ...slide.visual, textZone: 'center', titleColor: 'white', titleFontSize: 220 },
      decorations: Array(9).fill({ ...slide.decorations?.[0], kind: 'emoji', x: -0.02, rotation: null }),
    }))
    return { blueprint: { ...blueprint, slides, accent: 'warm gold' } }
  }
  const { blueprint } = await references.analyzePost(TEMPLATE_ID)
  expect(blueprint?.slides.map(({ content }) => content?.visibleText)).toEqual(TEMPLATE_TEXTS)
  // Values are repaired field by field: 360 characters of lighting are cut to 120, the single
  // `avoid` becomes a list, an unknown intent becomes "unknown", unusable choices become null, and
  // a font size of 220 is brought down to 160.
  expect(blueprint?.slides[7]).toMatchObject({
    imageStyle: { lighting: expect.stringMatching(/^.{120}$/), avoid: ['lens flare'] },
    content: { intent: 'unknown', uncertainty: '' },
    visual: { textZone: null, titleColor: null, titleFontSize: 160 },
  })
})

test('an answer that says nothing about the light is asked for once more, by itself', async () => {
  let sloppy = 1
  // Only the first question to arrive gets the incomplete style; its repetition and the other
  // batches get good answers. The same omission in the list of bad answers above never ends, and
  // there the analysis fails.
  replies.reference = (prompt) =>
    sloppy-- > 0 ? changedSlide(positionsIn(prompt), { imageStyle: { medium: 'photo' } }) : analyse(prompt)
  const { blueprint } = await references.analyzePost(TEMPLATE_ID)
  expect(blueprint?.slides).toHaveLength(TEMPLATE_TEXTS.length)
})

test.each([
  ['a picture without words', { visibleText: '', meaning: 'A lamp', sourceLanguage: '' }, 'A lamp'],
  ['a German text', { visibleText: 'Licht aus', meaning: 'Schlaf', sourceLanguage: 'German' }, 'Licht aus'],
])('%s needs no translation', async (_what, said, naturalTranslation) => {
  const content = { ...said, naturalTranslation: '', intent: 'context', uncertainty: '' }
  // The second slide of every batch is changed, but only the one at index 1 is checked.
  replies.reference = (prompt) => changedSlide(positionsIn(prompt), { content })
  const { blueprint } = await references.analyzePost(TEMPLATE_ID)
  // An empty translation is filled in: with the meaning if the picture has no words, with the
  // visible text itself if that is German.
  expect(blueprint?.slides[1]?.content).toMatchObject({ meaning: said.meaning, naturalTranslation })
})

test('pictures that changed while they were read leave nothing behind', async () => {
  // The post is changed while the question is being answered, between the reading of the pictures
  // and the saving of the result. A new caption is enough to make the result worthless.
  replies.reference = (prompt) => {
    const post = store.get<ReferencePost>('post', TEMPLATE_ID)!
    store.put('post', { ...post, caption: 'Another one' })
    return analyse(prompt)
  }
  await expect(references.analyzePost(TEMPLATE_ID)).rejects.toThrow('Originalbilder wurden geändert')
  expect(store.get<ReferencePost>('post', TEMPLATE_ID)?.blueprint).toBeUndefined()
})

test('a post of which a link had only the first picture saved is explained with all others that can be had, or nobody is paid', async () => {
  const post = store.get<ReferencePost>('post', TEMPLATE_ID)!
  // The record lists one file, while the other pictures still lie in the media folder under their
  // usual names.
  const linked = { ...post, files: post.files?.slice(0, 1) }
  store.put('post', linked)
  const breakdown = await references.ensureBreakdown(TEMPLATE_ID)
  expect(breakdown.slides).toHaveLength(TEMPLATE_TEXTS.length)
  expect(questions('breakdown')).toHaveLength(1)

  // Putting `linked` back also removes the breakdown saved by the previous call; without that the
  // next call could be served from the store.
  const lose = async (...slides: number[]) => {
    for (const slide of slides) await rm(join(data, 'media', `${TEMPLATE_ID}-${slide}.jpg`))
    store.put('post', linked)
  }
  // One that can't be had any more holds up nobody.
  await lose(4)
  // The fake model always describes eight slides, so seven here means that the result follows the
  // pictures that were there.
  expect((await references.ensureBreakdown(TEMPLATE_ID)).slides).toHaveLength(TEMPLATE_TEXTS.length - 1)
  await lose(2, 3, 5, 6, 7, 8)
  await expect(references.ensureBreakdown(TEMPLATE_ID)).rejects.toMatchObject({ code: 'originals-missing' })
  // Two questions for three calls: the last one, with only the first picture left, was refused
  // before anything was sent.
  expect(questions('breakdown')).toHaveLength(2)
})

test('whoever gives up leaves the work to those who still wait', async () => {
  const impatient = new AbortController()
  // Neither call is awaited here, so the second joins while the first is still running.
  const first = references.ensureBreakdown(TEMPLATE_ID, { signal: impatient.signal })
  const second = references.ensureBreakdown(TEMPLATE_ID)
  impatient.abort()
  await expect(first).rejects.toThrow('abgebrochen')
  expect(await second).toMatchObject({ input: 'images' })
  // Both callers share a single question, which the abort of the first didn't stop or repeat. The
  // post wasn't analysed before, so this time a picture travels.
  expect(questions('breakdown').map(({ pictures }) => pictures)).toEqual([1])
})
