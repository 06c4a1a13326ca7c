/*
 * Sends requests to the real studio routes and the real slide generation, over a document store in
 * memory. The model, the photo collections and the post analysis are replaced by functions the
 * tests control. Posts and mocks are shared by all tests, so a test that changes a mock's lasting
 * behaviour has to put it back. The analysis promise is settled once, inside the test on preparing
 * a post.
 */
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import type { JsonRecord } from '../../src/models/core/json.ts'
import { styleCoverSlide } from '../../src/models/creator/preview-deck.ts'
import { normalizeWorkspaceId, type Workspace } from '../../src/models/workspace/workspaces.ts'
import { type ServedRoutes, serveRoutes } from '../../tests/support/serve-routes.ts'
import { openDocumentStore } from '../core/document-store.ts'
import { createStudioGeneration } from './studio-generation.ts'
import { createStudioRoutes } from './studio-routes.ts'

const store = openDocumentStore({ file: ':memory:' })
/**
 * Null means that no creation is running. The return type is spelled out so that a later test can
 * return a busy answer as well.
 */
const busy = vi.fn(
  (): { error: string; code: 'slideshow-adaptation-busy'; adaptationId: string } | null => null,
)
/**
 * Gives exactly as many slides as the request asks for, titled by position. A slideCount of 2
 * yields S0 and S1, so the length of a reply shows which count reached the model.
 */
const generate = vi.fn(
  async (request: JsonRecord): Promise<JsonRecord> => ({
    engine: 'test',
    slides: Array.from({ length: Number(request.slideCount) }, (_, index) => ({
      title: `S${index}`,
      body: '',
      imagePrompt: 'a lamp',
    })),
  }),
)
const collections = {
  // Every id but "ic-empty" has one photo, "ic-gone" included. Usage is left out, as the interface
  // allows.
  owned: (id: string) => ({ items: id === 'ic-empty' ? [] : [{ url: '/media/own.jpg' }] }),
  draw: vi.fn((_id: string, _workspace: string, count: number) => Array(count).fill('/media/own.jpg')),
}
/**
 * Stays pending until a test resolves it, which keeps a warm-up running long enough to be
 * observed.
 */
const analysis = Promise.withResolvers<JsonRecord>()
let service: ServedRoutes
beforeAll(async () => {
  service = await serveRoutes(
    createStudioRoutes({
      store,
      creationBusy: busy,
      brands: {
        workspaceFor: (id) =>
          ({ id: normalizeWorkspaceId(id), brand: 'Marke', benefit: 'Nutzen' }) as Workspace,
        contentLanguageFor: (_workspace, requested) => (requested === 'en' ? 'en' : 'de'),
      },
      writeSlides: createStudioGeneration({
        ...{ store, generate, collections },
        // Changes the path in a visible way, so a test can tell that this step ran. Paths without
        // the starter prefix, such as /media/own.jpg, stay as they are.
        keepStarterPhotos: async (slides) =>
          slides.map((slide) => ({
            ...slide,
            image: String(slide.image).replace('/ui/starter/', '/media/starter-'),
          })),
        legible: async (slides) => [...slides],
      }),
      // No test applies a template; a request that got here would fail.
      draftFromTemplate: () => Promise.reject(new Error('unused')),
      savePostImages: async () => {},
      analyzePost: () => analysis.promise,
    }),
  )
  // Post 7 has three files and three analysed slides, so it is complete. Post 8 has the files but
  // no analysed slides. Post 9 is complete but belongs to another workspace, so only ownership can
  // be the reason to refuse it.
  const files = [1, 2, 3].map((index) => ({ index, url: `/media/7-${index}.jpg` }))
  const slides = files.map(({ index }) => ({ meaning: `original ${index}` }))
  store.put('post', { id: '7', workspaceId: 'main', files, blueprint: { slides } })
  store.put('post', { id: '8', workspaceId: 'main', files, blueprint: { slides: [] } })
  store.put('post', { id: '9', workspaceId: 'acme', files, blueprint: { slides } })
})
afterAll(() => service.stop())

/**
 * The input is spread last, so a test can override the topic.
 */
const write = (input: object) => service.ask('/api/studio/generate', { topic: 'Kaffee', ...input })

test('an idea gets texts, its look and the photos of a collection', async () => {
  const photos = { source: 'collection', collectionId: 'ic-own' }
  const { body } = await write({ ai: true, slideCount: 3, creatorOptions: { photos } })
  expect(generate).toHaveBeenLastCalledWith(
    expect.objectContaining({
      task: 'creator-plan',
      brand: 'Marke',
      format: 'Passend zum Thema',
      language: 'de',
    }),
    expect.anything(),
  )
  expect(body.slides).toHaveLength(3)
  // The empty design matches any object; it only requires that a design is there.
  expect(body.slides[0]).toMatchObject({ image: '/media/own.jpg', imageSource: 'collection', design: {} })
  expect(body.carouselLexicon).toMatchObject({ profileId: 'everyday-editorial' })

  // Deleted while the texts were written.
  collections.draw.mockImplementationOnce(() => {
    throw new Error('Sammlung nicht gefunden.')
  })
  // The collection was read before the texts were written and held one photo, so the fallback
  // repeats it on all three slides.
  const late = await write({ ai: true, slideCount: 3, creatorOptions: { photos } })
  expect(late.body.slides).toMatchObject(Array(3).fill({ image: '/media/own.jpg' }))
})

test('a slideshow of words alone stands on the colour that its preview has shown', async () => {
  const creatorOptions = { style: 'editorial', mood: 'mystic' }
  const { body } = await write({ ai: true, slideCount: 2, creatorOptions })
  // The expected colour comes from the preview's own function, so the test holds whatever colour
  // that mood has.
  const { design } = styleCoverSlide({ creatorOptions })
  expect(body.slides).toMatchObject(Array(2).fill({ image: '', design: { background: design.background } }))
})

test('texts for a captured post know which original they stand for', async () => {
  const { body } = await write({ ai: true, sourceId: '7', slideCount: 2, sourceIndices: [2, 0] })
  expect(body.slides).toMatchObject([
    { sourceIndex: 2, sourceSlide: 3 },
    { sourceIndex: 0, sourceSlide: 1 },
  ])
  // The model, too, gets only the two chosen originals, in the chosen order.
  expect(generate.mock.lastCall?.[0]).toMatchObject({
    source: { blueprint: { slides: [{ meaning: 'original 3' }, { meaning: 'original 1' }] } },
  })
})

test('whoever has begun with a single slide has that one rewritten', async () => {
  // If a count of 1 were not accepted, it would fall back to 5 slides, and the match against a
  // one-element array would fail on length.
  const { body } = await write({ ai: true, slideCount: 1, currentSlides: [{ title: 'Hallo', body: '' }] })
  expect(body.slides).toMatchObject([{ title: 'S0' }])
})

test('without an AI an idea becomes a slideshow with photos of its subject', async () => {
  // There is no ai flag, so this takes the offline way. The brand is passed in to check below that
  // it doesn't appear in the slides.
  const { body } = await write({ topic: 'suppen für kalte Tage', slideCount: 5, brand: 'Deine Marke' })
  const shown = body.slides.map(({ title, image }: Record<string, string>) => [title, image])
  expect(shown[0]).toEqual(['Suppen für kalte Tage', '/media/starter-plate-06.jpg'])
  expect(shown.at(-1)?.[0]).toBe('Speicher dir das für später')
  // Five slides with five different pictures: no photo is repeated.
  expect(new Set(shown.map(([, image]: string[]) => image)).size).toBe(5)
  expect(JSON.stringify(body.slides)).not.toContain('Deine Marke')

  const collection = { photos: { source: 'collection', collectionId: 'ic-own' } }
  const own = await write({ slideCount: 2, creatorOptions: collection })
  expect(own.body.slides[0].image).toBe('/media/own.jpg')
  // Its collection was chosen for another look, and may be gone by now.
  const gone = { photos: { source: 'collection', collectionId: 'ic-gone' } }
  // The collection does return a photo for this id, so the empty image shows that the notes style
  // never asked for one.
  const note = await write({ slideCount: 2, creatorOptions: { style: 'notes', ...gone } })
  expect(note.body.slides?.[0].image).toBe('')
})

// No slideCount is given, so there are 5 slides. The cover and the closing slide take two, which
// leaves 3 tips. The 10 counts minutes, not slides, and stays.
test.each([
  ['5 tips for better sleep', '3 tips for better sleep'],
  ['10 minutes of yoga', '10 minutes of yoga'],
])('the cover of "%s" promises what follows', async (topic, title) => {
  expect((await write({ topic, language: 'en' })).body.slides[0].title).toBe(title)
})

/**
 * Some rows also pin the order of the checks. Post 8 is sent without the ai flag and still gets
 * the message about the analysis, which comes before the refusal of offline templates.
 */
const refused = [
  { input: { topic: ' ' }, says: 'Thema fehlt.' },
  { input: { sourceId: '9' }, says: 'Diese Vorlage gehört zu einer anderen Marke.' },
  {
    input: { sourceId: '8' },
    says: 'Bitte zuerst alle Original-Slides sichern und vollständig analysieren.',
  },
  { input: { slideCount: 7 }, says: 'Ohne KI sind höchstens 6 Vorlagen-Slides verfügbar.' },
  {
    input: { ai: true, creatorOptions: { photos: { source: 'collection', collectionId: 'ic-empty' } } },
    says: 'Die Bildsammlung ist leer. Füge zuerst Bilder hinzu.',
  },
]
for (const { input, says } of refused) {
  test(`refused before any AI is asked: ${says}`, async () => {
    // Earlier tests have called the model; clearing drops those calls but keeps the
    // implementation.
    generate.mockClear()
    expect(await write(input)).toMatchObject({ status: 400, body: { error: says } })
    expect(generate).not.toHaveBeenCalled()
  })
}

test('a post is prepared once while somebody chooses what to make of it', async () => {
  const warm = (id: string) => service.ask(`/api/posts/${id}/warm-remix`, {})
  expect(await warm('7')).toEqual({ status: 202, body: { started: true } })
  // The first warm-up still waits for the analysis, so its id is taken and no second one starts.
  expect((await warm('7')).body).toEqual({ started: false })
  expect((await warm('9')).status).toBe(404)
  analysis.resolve({ blueprint: {} })
  // Waits for the same promise as the warm-up. By the time this reply arrives the warm-up has
  // ended and released the id, so the next one can start.
  expect((await service.ask('/api/posts/7/analyze', {})).body).toEqual({ blueprint: {} })
  expect((await warm('7')).body).toEqual({ started: true })
})

test('beside a running creation only the AI has no time', async () => {
  busy.mockReturnValue({ error: 'Später.', code: 'slideshow-adaptation-busy', adaptationId: 'a' })
  expect([(await write({ ai: true })).status, (await write({ ai: false })).status]).toEqual([409, 200])
  // The mock is shared, and its return value would otherwise stay busy.
  busy.mockReturnValue(null)
})
