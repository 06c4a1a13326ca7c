import { expect, test, vi } from 'vitest'
import type { StudioEditorProps } from '../../features/frame/screen-props.ts'
import { setCurrentLocale } from '../../locales/translate.ts'
import { describeSlide } from '../../models/assistant/describe-slide.ts'
import { createManualSlide } from '../../models/editor/slide-list.ts'
import { createEditorContext } from '../../models/editor/slide-operations.ts'
import { setUnderlined } from '../../models/slide/editorial-underline.ts'
import { sizingContext } from '../../models/slide/sizing-context.ts'
import type { Slide } from '../../models/slide/slide-types.ts'
import { createEditorSurface } from './assistant-surface.ts'
import type { EditorState } from './editor-state.ts'
import { createOpenDeck, type EditorHost } from './open-deck.ts'

vi.mock('../../render/page-fonts.ts', () => ({ measureContext: sizingContext }))

function openEditor(titles: string[], { isWriting = false } = {}) {
  let slides: Slide[] = titles.map((title) => ({ ...createManualSlide(), title, design: {} }))
  let slideIndex = 0
  const editor = createEditorContext()
  const props = () =>
    ({
      editor,
      slides,
      slideIndex,
      draftId: 'draft',
      setSlides: (change: (current: Slide[]) => Slide[]) => {
        slides = change(slides)
      },
      answerSlides: async (change: (current: Slide[]) => Slide[]) => {
        const before = slides
        slides = change(slides)
        return slides === before ? null : 'shown'
      },
      setSlideIndex: (index: number) => {
        slideIndex = index
      },
    }) as unknown as StudioEditorProps
  const host = {
    props,
    state: () => ({ publishChannels: [] as string[] }) as unknown as EditorState,
    update: () => {},
    history: () => ({ endGesture: () => {} }),
  } as unknown as EditorHost
  const surface = createEditorSurface(host, createOpenDeck(host), () => isWriting)
  return {
    surface,
    titles: () => slides.map(({ title }) => title),
    at: () => slideIndex,
    slides: () => slides,
  }
}

test('texts keep the colours of the words that stay, and an emptied one is hidden', async () => {
  const { surface, titles, slides, at } = openEditor(['Eins', 'Ein [[#ffd84d|goldener]] Tag'])
  const changes = [
    { slide: 2, title: '  Der  goldener Morgen ', body: ' ' },
    { slide: 9, title: 'x' },
  ]
  expect(await surface.apply('editor.setTexts', { changes })).toEqual({ changed: 1 })
  expect(titles()).toEqual(['Eins', 'Der [[#ffd84d|goldener]] Morgen'])
  expect(slides()[1]?.design).toMatchObject({ titleVisible: true, bodyVisible: false })
  expect(at()).toBe(1)
})

test('a heading that the assistant empties takes the line under it along', async () => {
  const { surface, slides } = openEditor(['Eins'])
  slides()[0] = setUnderlined({ ...slides()[0]!, body: 'Tee' }, true)
  expect(slides()[0]?.layers).toHaveLength(1)
  await surface.apply('editor.setTexts', { changes: [{ slide: 1, title: '' }] })
  expect(slides()[0]).toMatchObject({ title: '', design: { titleVisible: false }, layers: [] })
})

test('a text that the assistant adds below a heading alone is as readable as that', async () => {
  const { surface, slides } = openEditor(['Karotten'])
  slides()[0]!.design = { titleColor: '#1a1a1a', bodyVisible: false }
  await surface.apply('editor.setTexts', { changes: [{ slide: 1, body: 'Mit Hummus' }] })
  expect(slides()[0]?.design).toMatchObject({ bodyVisible: true, bodyColor: '#1a1a1a' })
})

test('a text comes back up once the assistant has shortened the heading again', async () => {
  const { surface, slides } = openEditor(['Tee'])
  const design = { titleY: 0.1, titleHeight: 0.1, bodyY: 0.22, bodyHeight: 0.05 }
  slides()[0] = { ...slides()[0]!, body: 'Für zwei', design }
  const write = (title: string) => surface.apply('editor.setTexts', { changes: [{ slide: 1, title }] })
  await write('Warum lassen alle anderen ihren Tee so viel länger ziehen als du, und was haben sie davon?')
  expect(slides()[0]?.design?.bodyY).toBeGreaterThan(0.3)
  await write('Tee')
  expect(slides()[0]?.design).toEqual(design)
})

test('a list in which the assistant changes a word stays a list', async () => {
  const { surface, slides, titles } = openEditor(['100 g  Reis\n2 Eier\n\n1. Kochen'])
  const { title } = describeSlide(slides()[0]!, 0)
  const changes = [{ slide: 1, title: String(title).replace('2 Eier', '3 Eier') }]
  await surface.apply('editor.setTexts', { changes })
  expect(titles()).toEqual(['100 g Reis\n3 Eier\n\n1. Kochen'])
})

test('whoever writes on another slide by then is not led away from it', async () => {
  const { surface, titles, slides, at } = openEditor(['Eins', 'Zwei', 'Drei'], { isWriting: true })
  await surface.apply('editor.setTexts', { changes: [{ slide: 2, title: 'Neu' }] })
  await surface.apply('editor.addSlide', { position: 'end', title: 'Folge mir' })
  expect(titles()).toEqual(['Eins', 'Neu', 'Drei', 'Folge mir'])
  // Of several pictures, the next one begins minutes later.
  slides()[2]!.imagePending = 'c1:2'
  await expect(surface.apply('editor.replaceImage', { slide: 3, prompt: 'Tee' })).rejects.toThrow()
  expect(at()).toBe(0)
  await surface.apply('editor.addSlide', { position: 1, title: 'Vorn' })
  expect(titles()[at()]).toBe('Eins')
})

test('new texts leave alone what was written while they were made', async () => {
  const { surface, titles } = openEditor(['Von Hand', 'Zwei'])
  const asked = ['Eins', 'Zwei'].map((title) => ({ title, body: '' }))
  const changes = [1, 2].map((slide) => ({ slide, title: `Neu ${slide}`, before: asked[slide - 1] }))
  expect(await surface.apply('editor.setTexts', { changes })).toEqual({ changed: 1 })
  expect(titles()).toEqual(['Von Hand', 'Neu 2'])
  await expect(surface.apply('editor.setTexts', { changes })).rejects.toThrow('inzwischen geändert')
})

test.each([
  ['first', '1', ['Neu', 'Eins', 'Zwei']],
  ['last', 'end', ['Eins', 'Zwei', 'Neu']],
])('a slide is added as the %s', async (_, position, expected) => {
  const { surface, titles } = openEditor(['Eins', 'Zwei'])
  const answer = await surface.apply('editor.addSlide', { position, title: ' Neu ', logo: true })
  expect(answer).toEqual({ slide: expected.indexOf('Neu') + 1, missingLogo: true })
  expect(titles()).toEqual(expected)
})

test('a slide that the assistant adds shows the photo of the one before it as that does', async () => {
  const { surface, slides } = openEditor(['Eins'])
  const photo = { image: '/media/tee.png', design: { imageCrop: { x: 0.2, y: 0.5, zoom: 2 } } }
  slides()[0] = { ...slides()[0]!, ...photo }
  await surface.apply('editor.addSlide', { position: 'end', title: 'Neu' })
  expect(slides()[1]).toMatchObject(photo)
})

test('no second picture is paid for while the creation of a slideshow makes that of its slide', async () => {
  const { surface, slides } = openEditor(['Eins'])
  slides()[0]!.imagePending = 'c1:0'
  const order = surface.apply('editor.replaceImage', { slide: 1, prompt: 'Tea' })
  await expect(order).rejects.toThrow('entsteht gerade')
})

test.each([
  ['editor.goToSlide', { slide: 3 }, 'Slide 3 gibt es nicht.'],
  ['editor.setTexts', { changes: [{ slide: 1 }] }, 'Keine Textänderung erkannt.'],
  ['editor.removeSlide', { slide: 1 }, 'Die letzte Slide bleibt.'],
  ['editor.replaceImage', { slide: 1, prompt: ' ' }, 'Beschreib das Bild.'],
  ['toString', {}, 'Diese Änderung kann ich im Editor nicht ausführen.'],
])('%s says why it can’t', async (command, args, message) => {
  setCurrentLocale('de')
  const { surface, titles } = openEditor(['Eins'])
  await expect(surface.apply(command, args)).rejects.toThrow(message)
  expect(titles()).toEqual(['Eins'])
})
