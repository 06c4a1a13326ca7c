import { expect, test, vi } from 'vitest'
import type { JsonRecord } from '../../src/models/core/json.ts'
import { creatorPlanTask } from '../../src/models/creator/creator-plan.ts'
import { formatFromSlides, type SlideFormat } from '../../src/models/decks/slide-format.ts'
import type { SlideDesign } from '../../src/models/slide/slide-types.ts'
import type { Workspace } from '../../src/models/workspace/workspaces.ts'
import { openDocumentStore } from '../core/document-store.ts'
import { createDeckComposer } from './deck-composer.ts'
import { createSlideFormats } from './slide-formats.ts'
import { createTemplateDrafts } from './template-drafts.ts'

const workspace = { id: 'main', brand: 'Marke', benefit: 'Nutzen' } as Workspace

/** Another slideshow has shown the first one. */
const kitchens = {
  items: ['a', 'b', 'c'].map((name) => ({ url: `/media/${name}.jpg` })),
  usage: { '/media/a.jpg': 1 },
}

function setUp(designs: SlideDesign[]) {
  const store = openDocumentStore({ file: ':memory:' })
  const slides = designs.map((design, index) => ({
    title: `Alt ${index}`,
    body: 'Text',
    image: `/media/old-${index}.jpg`,
    design,
    layers: design.imagePlacement === 'none' ? [{ type: 'image', src: '/media/cell.jpg' }] : [],
  }))
  const content = formatFromSlides(slides, { source: { kind: 'draft', id: 'd' } })
  const stamps = { createdAt: '1', updatedAt: '1' }
  store.put('slide-format', { id: 'sf-1', workspaceId: 'main', ...content, ...stamps })
  store.put('asset', { id: 'a', workspaceId: 'main', url: '/media/own.jpg' })
  store.put('asset', { id: 'b', workspaceId: 'main', url: '/media/sticker.png', kind: 'sticker' })
  const generate = vi.fn(
    async ({ slideCount }: JsonRecord): Promise<JsonRecord> => ({
      slides: Array.from({ length: Number(slideCount) }, (_, index) => ({
        title: `Neu ${index}`,
        body: 'Ein Satz, der viel zu lang für eine Slide ist, weil er einfach nie zu einem Ende kommen will.',
      })),
    }),
  )
  const draw = vi.fn(() => [])
  const compose = createDeckComposer({
    store,
    generate,
    starterPhoto: async (file) => `/media/${file}`,
    legible: async (given) => [...given],
  })
  const make = createTemplateDrafts({
    store,
    compose,
    collections: {
      owned(id) {
        const collection = { 'ic-empty': { items: [] }, 'ic-kitchens': kitchens }[id]
        if (!collection) throw new Error('Sammlung nicht gefunden.')
        return collection
      },
      draw,
    },
    now: () => '2026-10-07T08:00:00.000Z',
  })
  const from = (input: JsonRecord) =>
    make({
      input: { template: { kind: 'format', id: 'sf-1' }, topic: 'Kaffee kochen', images: 'own', ...input },
      workspace,
      language: 'de',
      signal: new AbortController().signal,
    })
  return { store, generate, draw, compose, from }
}

test('texts that a full disk refused are paid for once', async () => {
  const { store, generate, from } = setUp([{}, {}])
  const full = Object.assign(new Error('disk full'), { code: 'ENOSPC' })
  vi.spyOn(store, 'put').mockImplementationOnce(() => {
    throw full
  })
  await expect(from({})).rejects.toBe(full)
  const { draft } = await from({})
  expect(store.get('draft', draft.id)).toMatchObject({ title: 'Neu 0' })
  expect(generate).toHaveBeenCalledTimes(1)
})

test('an idea takes the look of a saved format, slide by slide', async () => {
  const colours = ['#000000', '#111111', '#222222', '#333333']
  const { store, generate, from } = setUp(colours.map((background) => ({ background })))
  const { draft, notice } = await from({ slideCount: 6 })
  expect(draft.slides.map(({ design }) => design?.background)).toEqual([
    '#000000',
    '#111111',
    '#222222',
    '#111111',
    '#222222',
    '#333333',
  ])
  expect(draft).toMatchObject({
    title: 'Neu 0',
    idea: 'Kaffee kochen',
    template: { kind: 'format', id: 'sf-1' },
  })
  expect(draft.slides.every(({ image }) => image === '/media/own.jpg')).toBe(true)
  expect(draft.slides[1]?.body.split(' ').length).toBeLessThan(16)
  expect(notice).toBeNull()
  expect(store.get('draft', draft.id)).toEqual(draft)
  expect(generate.mock.lastCall?.[0].automationRules).toContain('Slide 1 (hook): 3-9 words.')
})

test('after weeks of posts with long titles, an AI can still be asked for the next one', async () => {
  const { store, compose, generate } = setUp([{}, {}, {}])
  const avoidHooks = Array.from(
    { length: 20 },
    (_, index) => `Diese ${index} Gewohnheiten machen deinen Feierabend sofort erholsamer`,
  )
  const request = {
    template: { kind: 'format', id: 'sf-1' },
    workspace,
    language: 'de',
    topic: 'Tee',
    slideCount: 5,
    photos: () => ['/media/a.jpg'],
  } as const
  await compose({ ...request, avoidHooks })
  const prompt = () => creatorPlanTask.describe(generate.mock.lastCall![0])
  expect(prompt()).toContain('Diese 19 Gewohnheiten')

  // What its owner wrote for the last slide of their template is asked for, unless the automation has a closing slide.
  const format = store.get<SlideFormat>('slide-format', 'sf-1')!
  const cta = { design: {}, titleOnly: true, text: '[[#ff0000|Folge]] Teehaus' }
  store.put('slide-format', { ...format, roles: { ...format.roles, cta } })
  await compose({ ...request, avoidHooks })
  expect(prompt()).toContain('Folge Teehaus')
  await compose({ ...request, closing: 'Komm vorbei' })
  expect(prompt()).not.toContain('Folge Teehaus')
})

test('for a template of titles alone, an AI is asked for no other texts, which would be left out', async () => {
  const { from, generate } = setUp([{}, { bodyVisible: false }, { bodyVisible: false }])
  await from({})
  const prompt = creatorPlanTask.describe(generate.mock.lastCall![0])
  expect(prompt).toContain('body must be an empty string')
  expect(prompt).not.toContain('body max')
})

test('a format of a slideshow brings its photos, and room for more words than it had', async () => {
  const narrow: SlideDesign = {
    titleX: 0.4,
    titleY: 0.2,
    titleWidth: 0.2,
    titleHeight: 0.1,
    titleFontSize: 60,
  }
  const collage: SlideDesign = { imagePlacement: 'none' }
  const { from, generate } = setUp([{}, { ...narrow, titleAlign: 'center' }, collage])
  generate.mockResolvedValue({ slides: Array(3).fill({ title: 'Drei Dinge für heute', body: '' }) })
  const { draft } = await from({ slideCount: 3, images: 'starter' })
  // The photo that a collage shows, not one that it hides.
  const photos = ['/media/old-0.jpg', '/media/old-1.jpg', '/media/cell.jpg']
  expect(draft.slides.map(({ image }) => image)).toEqual(photos)
  expect(draft.slides[1]?.design?.titleWidth).toBeGreaterThan(0.4)
  expect(draft.slides[2]?.design?.imagePlacement).toBe('full')
})

test('a template brings all of its photos and no others, also once its slideshow has others or is deleted', async () => {
  const { store, from } = setUp([{}, {}])
  const photos = Array.from({ length: 8 }, (_, index) => `/media/old-${index}.jpg`)
  const slides = photos.map((image) => ({ title: 'Alt', body: '', image }))
  // It began with a built-in template, whose photos its owner has replaced.
  store.put('draft', { id: 'd', workspaceId: 'main', slides, starterTemplate: { id: 'money-habits' } })
  const { id } = createSlideFormats({ store, now: () => '1' }).fromDraft('main', {
    draftId: 'd',
    name: 'Alt',
  })
  const changes = [
    () => {},
    () => store.put('draft', { id: 'd', workspaceId: 'main', slides: [{ image: '/media/new.jpg' }] }),
    () => store.removeDoc('draft', 'd'),
  ]
  for (const change of changes) {
    change()
    const { draft } = await from({ template: { kind: 'format', id }, slideCount: 10, images: 'starter' })
    expect(draft.slides.map(({ image }) => image)).toEqual([...photos, ...photos.slice(0, 2)])
  }
})

test('a template that was saved while its slideshow’s pictures were being made brings those that followed', async () => {
  const { store, from } = setUp([{}, {}])
  const showing = (images: string[], secondPlacement: SlideDesign['imagePlacement']) =>
    store.put('draft', {
      ...{ id: 'd', workspaceId: 'main' },
      slides: images.map((image, index) => ({
        ...{ title: 'Alt', body: '', image },
        design: { imagePlacement: index === 1 ? secondPlacement : 'full' },
      })),
    })
  showing(['/media/a.jpg', '/media/hidden.jpg', '', ''], 'none')
  const { id } = createSlideFormats({ store, now: () => '1' }).fromDraft('main', { draftId: 'd' })
  showing(['/media/new.jpg', '/media/new-2.jpg', '/media/b.jpg', '/media/c.jpg'], 'full')
  const { draft } = await from({ template: { kind: 'format', id }, slideCount: 4, images: 'starter' })
  expect(draft.slides.map(({ image }) => image)).toEqual(['/media/a.jpg', '', '/media/b.jpg', '/media/c.jpg'])
})

const themes = [
  { theme: 'blue', image: '', design: { background: '#365cf5', imagePlacement: 'none' } },
  { theme: 'photo', image: '/media/a.jpg', design: { bodyColor: '#fffdf5', imagePlacement: 'full' } },
]
for (const { theme, image, design } of themes) {
  test(`a template keeps the colour theme “${theme}” of its slideshow`, async () => {
    const { store, from } = setUp([{}, {}])
    const slide = { title: 'Alt', body: 'Text', image, design: null }
    store.put('draft', { id: 'd', workspaceId: 'main', theme, image: '', slides: [slide, slide] })
    const { id } = createSlideFormats({ store, now: () => '1' }).fromDraft('main', { draftId: 'd' })
    const { draft } = await from({ template: { kind: 'format', id }, slideCount: 3, images: 'starter' })
    expect(draft.slides).toMatchObject(Array(3).fill({ image, design }))
  })
}

const [light, dark] = ['#ffffff', '#1d1b18']
const cream: SlideDesign = { imagePlacement: 'none', background: '#fffaf0' }
const cropped: SlideDesign = { imageCrop: { x: 0.5, y: 0.2, zoom: 2 } }
const unseen: { what: string; texts?: JsonRecord; design: SlideDesign; made: SlideDesign }[] = [
  {
    what: 'a heading that was hidden on plain ground',
    design: { ...cream, titleVisible: false, titleFontStyle: 'oswald', titleColor: light, bodyColor: dark },
    made: { titleFontStyle: 'oswald', titleColor: dark },
  },
  {
    what: 'a heading that was hidden on a part of a photo',
    design: { ...cropped, titleVisible: false, titleColor: light, bodyColor: dark },
    made: { ...cropped, titleColor: dark },
  },
  {
    what: 'a heading that was faded out',
    design: { titleOpacity: 0 },
    made: { titleOpacity: 1 },
  },
  {
    what: 'a sentence that was empty',
    texts: { body: '' },
    design: { ...cream, titleColor: dark, bodyColor: light, bodyTextLook: 'tiktok-plain' },
    made: { bodyColor: dark, bodyTextLook: undefined },
  },
  {
    what: 'all words of a plain slide that had none',
    texts: { title: '', body: '' },
    design: { ...cream, titleColor: light, bodyColor: light },
    made: { titleColor: '#111118', bodyColor: '#111118' },
  },
  {
    what: 'all words of a part of a photo that had none',
    texts: { title: '', body: '' },
    design: cropped,
    made: { imageCrop: undefined },
  },
  {
    what: 'a heading on a plate that was hidden on photos in frames',
    texts: { layers: [{ type: 'image', src: '/media/cell.jpg' }] },
    design: { ...cream, titleVisible: false, titleHighlight: 'light' },
    made: { imagePlacement: 'full', titleHighlight: 'light' },
  },
  {
    what: 'dark letters with a shadow, which may get a dark photo',
    design: { titleColor: dark, titleTextLook: 'tiktok-plain' },
    made: { titleColor: dark, titleTextLook: undefined },
  },
  {
    what: "a brand's red letters, which stand out from their shadow",
    design: { titleColor: '#e0312b', titleTextLook: 'tiktok-plain' },
    made: { titleColor: '#e0312b', titleTextLook: 'tiktok-plain' },
  },
]
for (const { what, texts, design, made } of unseen) {
  test(`can be read, or be made readable, in an own template's slideshow: ${what}`, async () => {
    const { store, from } = setUp([{}, {}])
    const slide = { title: 'Alt', body: 'Text', image: '/media/a.jpg', design: {} }
    const slides = [slide, { ...slide, ...texts, design }, slide]
    store.put('draft', { id: 'd', workspaceId: 'main', slides })
    const { id } = createSlideFormats({ store, now: () => '1' }).fromDraft('main', { draftId: 'd' })
    const { draft } = await from({ template: { kind: 'format', id }, slideCount: 3, images: 'starter' })
    const { bodyTextLook, titleTextLook, imageCrop, ...others } = draft.slides[1]?.design ?? {}
    expect({ bodyTextLook, titleTextLook, imageCrop, ...others }).toMatchObject(made)
  })
}

for (const { count, ctaLast } of [
  { count: 2, ctaLast: false },
  { count: 6, ctaLast: false },
  { count: 10, ctaLast: true },
]) {
  test(`an own template of ${count} slides keeps the crop of the last photo${ctaLast ? ', a call to action' : ''}`, async () => {
    const { store, from } = setUp([{}, {}])
    const photos = Array.from({ length: count }, (_, index) => `/media/own-${index}.jpg`)
    const slides = photos.map((image, index) => ({
      ...{ title: 'Alt', body: 'Text', image },
      design: index === count - 1 ? cropped : {},
    }))
    store.put('draft', { id: 'd', workspaceId: 'main', slides })
    const formats = createSlideFormats({ store, now: () => '1' })
    const { id } = formats.fromDraft('main', { draftId: 'd', ctaLast })
    const { draft } = await from({ template: { kind: 'format', id }, slideCount: count, images: 'starter' })
    expect(draft.slides.map(({ image }) => image)).toEqual(photos)
    expect(draft.slides.at(-1)?.design).toMatchObject(cropped)
  })
}

test('an own template that noted no photos yet brings those of its preview first, whatever its slideshow shows by now', async () => {
  const { store, from } = setUp([{}, {}])
  const photos = Array.from({ length: 6 }, (_, index) => `/media/own-${index}.jpg`)
  const slides = photos.map((image) => ({ title: 'Alt', body: 'Text', image }))
  store.put('draft', { id: 'd', workspaceId: 'main', slides })
  const { photos: _noted, ...format } = createSlideFormats({ store, now: () => '1' }).fromDraft('main', {
    draftId: 'd',
  })
  store.put('slide-format', format)
  store.put('draft', {
    id: 'd',
    workspaceId: 'main',
    slides: slides.with(0, { ...slides[0]!, image: '/media/new.jpg' }),
  })
  const { draft } = await from({
    template: { kind: 'format', id: format.id },
    slideCount: 6,
    images: 'starter',
  })
  expect(draft.slides.map(({ image }) => image)).toEqual([...photos.slice(0, 4), '/media/new.jpg', photos[4]])
})

test('photos of a collection count as used only where slides show them', async () => {
  const { store, draw, from } = setUp([{}, {}])
  const slides = (['full', 'none', 'none'] as const).map((imagePlacement) => ({
    ...{ title: 'Alt', body: 'Text', image: '/media/a.jpg' },
    design: { imagePlacement },
  }))
  store.put('draft', { id: 'd', workspaceId: 'main', slides })
  const { id } = createSlideFormats({ store, now: () => '1' }).fromDraft('main', { draftId: 'd' })
  await from({ template: { kind: 'format', id }, images: 'collection', collectionId: 'ic-kitchens' })
  expect(draw).toHaveBeenCalledExactlyOnceWith('ic-kitchens', 'main', 1)
})

test('after the cover, titles that differ take the style of the others', async () => {
  const style = (titleFontStyle: SlideDesign['titleFontStyle'], more = {}) => ({ titleFontStyle, ...more })
  const { from } = setUp([
    style('bungee'),
    style('inter'),
    style('caveat', { titleHighlight: 'dark' }),
    style('inter'),
  ])
  const { draft } = await from({ slideCount: 4 })
  expect(draft.slides.map(({ design }) => design?.titleFontStyle)).toEqual([
    'bungee',
    'inter',
    'inter',
    'inter',
  ])
  expect(draft.slides[2]?.design).not.toHaveProperty('titleHighlight')
})

test('an empty collection gives way to the photos of built-in templates, and says so', async () => {
  const { from } = setUp([{}, {}])
  const { draft, notice } = await from({ images: 'collection', collectionId: 'ic-empty' })
  expect(notice).toEqual({ code: 'collection-empty' })
  expect(draft.slides[0]?.image).toMatch(/^\/media\/[\w-]+\.jpg$/)
})

test('photos of a collection come as the brief shows them, and only a finished slideshow has used them', async () => {
  const { from, draw, generate } = setUp([{}, {}])
  const wish = { images: 'collection', collectionId: 'ic-kitchens', slideCount: 2 }
  generate.mockRejectedValueOnce(new Error('Guthaben verbraucht'))
  await expect(from(wish)).rejects.toThrow()
  expect(draw).not.toHaveBeenCalled()
  const { draft } = await from(wish)
  expect(draft.slides.map(({ image }) => image)).toEqual(['/media/b.jpg', '/media/c.jpg'])
  expect(draw).toHaveBeenCalledExactlyOnceWith('ic-kitchens', 'main', 2)

  // Deleted while the texts were written.
  draw.mockImplementationOnce(() => {
    throw new Error('Sammlung nicht gefunden.')
  })
  expect((await from(wish)).draft.slides[0]).toMatchObject({ title: 'Neu 0', image: '/media/b.jpg' })
})

const refused = [
  { input: { template: null }, code: 'template-missing' },
  { input: { topic: 'K ' }, code: 'topic-missing' },
  { input: { template: { kind: 'format', id: 'sf-2' } }, code: 'look-missing' },
  { input: { template: { kind: 'starter', id: 'none' } }, code: 'look-missing' },
  { input: { collectionId: 'ic-gone' }, code: 'collection-missing' },
]
for (const { input, code } of refused) {
  test(`nothing is written or stored: ${code}`, async () => {
    const { store, generate, from } = setUp([{}, {}])
    await expect(from(input)).rejects.toMatchObject({ code })
    expect(generate).not.toHaveBeenCalled()
    expect(store.list('draft')).toEqual([])
  })
}
