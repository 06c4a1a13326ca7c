import { expect, test, vi } from 'vitest'
import type { JsonRecord } from '../../src/models/core/json.ts'
import { normalizeBrief } from '../../src/models/storyboard/storyboard-brief.ts'
import type { Workspace } from '../../src/models/workspace/workspaces.ts'
import { openDocumentStore } from '../core/document-store.ts'
import { createRemixPlanner, type RemixServices } from './plan-remix.ts'

const postId = '7123456789'
const french = { content: { sourceLanguage: 'French' } }

function setUp(services: object = {}) {
  const store = openDocumentStore({ file: ':memory:' })
  const files = [3, 1, 2].map((index) => ({ index, url: `/media/${postId}-${index}.jpg` }))
  store.put('post', { id: postId, workspaceId: 'main', files })
  // Only what a plan needs of everything that these services say.
  const remix = {
    normalizeRemixOptions: (options: JsonRecord) => ({ mode: 'format', ...options }),
    async analyze(_id: string, { onBatch }: { onBatch(batch: JsonRecord): void }) {
      onBatch({ batch: 0, slides: 3, prompt: 'secret' })
      return { blueprint: { slides: [french, french, french] } }
    },
    readBreakdown: () => ({ breakdown: null, fresh: false }),
    ensureBreakdown: vi.fn(async () => ({ why: 'it works' })),
    interpretRemixInstructions: vi.fn(async () => null),
    changesDeck: (plan: object) => 'deck' in plan,
    remixDeck: ({ deck }: JsonRecord) => deck,
    insertedRemixSlide: () => ({ title: 'Marke', body: 'Jetzt testen' }),
    buildRemixTextRequest: vi.fn(({ indices, job }) => ({
      variants: job.remix.variants,
      structure: indices.map((sourceIndex: number) => ({
        sourceIndex,
        role: sourceIndex === 0 ? 'hook' : 'payoff',
      })),
    })),
    generateRemixText: async ({ request }: { request: JsonRecord }) => ({
      variants: (request.variants === 2 ? ['Neu', 'Anders'] : ['Neu']).map((title) => ({
        slides: (request.structure as JsonRecord[]).map(({ sourceIndex }) => ({
          title: `${title} ${sourceIndex}`,
          body: '',
          imageSubject: 'a lamp',
        })),
      })),
      musicMood: 'warm',
    }),
    ...services,
  } as unknown as RemixServices
  const lines: string[] = []
  /** What the post's addresses still give. */
  const addresses = { files: [] as JsonRecord[], whyUnread: '' }
  const planner = createRemixPlanner({
    store,
    savePostImages: async (post) => store.put('post', { ...post, files: addresses.files }),
    whyUnread: () => addresses.whyUnread,
    remix,
    generate: async () => ({}),
    workspaceFor: (id) => ({ id, brand: 'Marke' }) as Workspace,
    aiRoute: () => ({ model: 'fast', effort: 'low' }),
    log: (line) => lines.push(line),
  })
  const plan = (options: JsonRecord = {}, workspaceId = 'main') =>
    planner(normalizeBrief({ sourceId: postId, language: 'de' }, 'remix'), { workspaceId, options })
  return { store, remix, lines, addresses, plan }
}

test('each original becomes a card that shows it, with the role it plays', async () => {
  const { lines, plan } = setUp()
  const { slides, plannerState, timings } = await plan({ variants: 2 })
  expect(slides).toMatchObject([
    { role: 'hook', title: 'Neu 0', still: `/media/${postId}-1.jpg`, sourceIndex: 0, imageIdea: 'a lamp' },
    {
      ...{ role: 'body', title: 'Neu 1', still: `/media/${postId}-2.jpg` },
      other: { title: 'Anders 1', variant: 1 },
    },
    { role: 'cta', title: 'Neu 2', still: `/media/${postId}-3.jpg` },
  ])
  expect(plannerState).toMatchObject({ remixInstructions: null, musicMood: 'warm', language: 'de' })
  expect(timings?.map(({ phase }) => phase)).toEqual(['analysis-batch', 'analysis', 'breakdown', 'text'])
  expect(lines.join()).toMatch(/storyboard=71234567 phase=text ms=\d+ model=fast effort=low exit=ok/)
  expect(lines.join()).not.toContain('secret')
})

test('wishes reorder the deck and insert slides that show what will be built', async () => {
  const deck = [
    { kind: 'source', sourceIndex: 2 },
    { kind: 'insert', title: 'Gratis' },
    { kind: 'source', sourceIndex: 0 },
  ]
  const { plan } = setUp({ interpretRemixInstructions: async () => ({ deck }) })
  const { slides } = await plan({ instructions: 'dreh es um' })
  expect(slides).toMatchObject([
    { title: 'Neu 2', sourceIndex: 2 },
    { title: 'Gratis', body: 'Jetzt testen', insert: deck[1] },
    { title: 'Neu 0', sourceIndex: 0 },
  ])
})

test("a version in the template's language reads the wishes in that language", async () => {
  const { remix, plan } = setUp()
  const { plannerState } = await plan({ sourceLanguage: true, instructions: 'kürzer' })
  expect(plannerState?.language).toBe('fr')
  expect(remix.interpretRemixInstructions).toHaveBeenCalledExactlyOnceWith(
    expect.objectContaining({ language: 'fr', slideCount: 3 }),
  )
})

test('a template that another brand captured first is read by the AI of the brand that plans', async () => {
  const analyze = vi.fn(async () => ({ blueprint: { slides: [french] } }))
  const { store, plan } = setUp({ analyze })
  store.put('post', { ...store.get('post', postId), id: postId, workspaceIds: ['main', 'kiln'] })
  await plan({}, 'kiln')
  expect(analyze).toHaveBeenCalledExactlyOnceWith(postId, expect.objectContaining({ workspaceId: 'kiln' }))
})

test('a faithful version does not wait for a breakdown, and no version fails without one', async () => {
  const never = setUp({ ensureBreakdown: () => new Promise(() => {}) })
  const { timings } = await never.plan({ mode: 'faithful' })
  expect(timings).toContainEqual({ phase: 'breakdown', exit: 'skipped' })
  const broken = setUp({ ensureBreakdown: async () => Promise.reject(new Error('busy')) })
  expect((await broken.plan()).slides).toHaveLength(3)
})

test('a template that is missing or not ready is refused', async () => {
  const { plan } = setUp({ analyze: async () => ({}) })
  await expect(plan({}, 'acme')).rejects.toMatchObject({ status: 404 })
  await expect(plan()).rejects.toThrow('noch nicht analysiert')
})

test('pictures that are not here yet are fetched; without any, the one who asked hears so', async () => {
  const { store, remix, addresses, plan } = setUp()
  const { files = [] } = store.get('post', postId) as { files?: JsonRecord[] }
  store.put('post', { id: postId, files: files.slice(0, 1) })
  await expect(plan()).rejects.toMatchObject({ status: 409, code: 'originals-missing' })
  addresses.whyUnread = 'Das Konto ist privat.'
  await expect(plan()).rejects.toMatchObject({ message: 'Das Konto ist privat.', code: 'originals-missing' })
  store.put('post', { id: postId, files: files.slice(0, 1), raw: { slideCount: 1 } })
  await expect(plan(), 'nothing more to read').rejects.toMatchObject({ status: 409, code: undefined })
  store.put('post', { id: postId, files: files.slice(0, 2), slides: ['a', 'b', 'c'] })
  addresses.files = files.slice(0, 2)
  await expect(plan({ instructions: 'kürzer' })).rejects.toMatchObject({ code: 'originals-missing' })
  expect(remix.interpretRemixInstructions).not.toHaveBeenCalled()
  addresses.files = files
  store.put('post', { id: postId, files: files.slice(0, 2), slides: ['a', 'b', 'c'] })
  expect((await plan()).slides).toHaveLength(3)
})
