import { expect, test } from 'vitest'
import { setSlideLook } from '../../models/editor/slide-look.ts'
import { setUnderlined, underlineLayer } from '../../models/slide/editorial-underline.ts'
import { showPhoto } from '../../models/slide/photo-crop.ts'
import { sizingContext } from '../../models/slide/sizing-context.ts'
import type { Slide } from '../../models/slide/slide-types.ts'
import { openStoredSlides } from '../../models/slide/stored-slide.ts'
import { validateTextFrames } from '../../models/slide/text-frames.ts'
import { drawnTextSizing } from '../../models/slide/text-sizing.ts'
import {
  changeFont,
  newTextLayer,
  removeElements,
  setElementLook,
  storable,
  withDesign,
  withLayer,
} from './deck-operations.ts'

const text = { type: 'text', text: 'Layer', x: 0.1, y: 0.7, width: 0.3, height: 0.1 }
const [slide] = openStoredSlides([
  {
    title: 'Title',
    body: 'Body',
    design: { titleTextLook: 'tiktok-box', titleLookAmount: 0.5 },
    layers: [{ ...text, id: 'layer-1', look: 'tiktok-box', lookAmount: 0.5 }],
  },
])

test('another look begins with its own strength, another colour keeps it', () => {
  const strengths = ({ design, layers: [layer] }: typeof slide & object) => [
    design?.titleLookAmount,
    layer?.type === 'text' && layer.lookAmount,
  ]
  const setBoth = (look: 'tiktok-box' | 'tiktok-classic') =>
    ['title', 'layer-1'].reduce((changed, id) => setElementLook(changed, id, { look }, null), slide!)
  expect(strengths(setBoth('tiktok-classic'))).toEqual([undefined, undefined])
  expect(strengths(setBoth('tiktok-box'))).toEqual([0.5, 0.5])
  expect(strengths(setSlideLook(slide!, { look: 'tiktok-plain' }))).toEqual([undefined, undefined])
})

test('a heading that grows, moves or is deleted takes its underline along, unless somebody has moved it', () => {
  const design = { titleY: 0.1, titleHeight: 0.1 }
  const taller = (slide: Slide) =>
    storable(slide, { ...slide, design: { ...slide.design, titleHeight: 0.22 } })
  const underlined = setUnderlined({ ...slide!, design }, true)
  expect(underlineLayer(underlined)?.y).toBeCloseTo(0.218)
  expect(underlineLayer(taller(underlined))?.y).toBeCloseTo(0.338)
  const moved = withLayer(underlined, underlineLayer(underlined)!.id, { y: 0.6 })
  expect(underlineLayer(taller(moved))?.y).toBe(0.6)
  const aside = storable(underlined, {
    ...underlined,
    design: { ...design, titleX: 0.16, titleY: 0.3, titleWidth: 0.6 },
  })
  const centre = ({ x, width }: { x: number; width: number }) => x + width / 2
  expect(centre(underlineLayer(aside)!)).toBeCloseTo(0.46)
  expect(underlineLayer(aside)?.y).toBeCloseTo(0.418)
  // Its frame is fitted to the text on the way.
  const { design: fitted, layers } = withDesign(underlined, { titleY: 0.3, titleWidth: 0.6 }, sizingContext())
  expect(fitted?.titleHeight).not.toBe(0.1)
  expect(layers.at(-1)?.y).toBeCloseTo(0.3 + fitted!.titleHeight! + 0.018, 3)
  const leftBy = (slide: Slide, id: string) => underlineLayer(removeElements(slide, [id]))?.y
  expect([leftBy(underlined, 'title'), leftBy(moved, 'title')]).toEqual([undefined, 0.6])
  expect(leftBy(underlined, 'body')).toBeCloseTo(0.218)
})

test('whoever tries fonts and looks finds the text below where it was, uncovered, and a heading alone in its size', () => {
  const heading = { titleX: 0.25, titleY: 0.2, titleWidth: 0.4, titleHeight: 0.13, titleFontSize: 76 }
  const sentence = { bodyX: 0.2, bodyY: 0.35, bodyWidth: 0.6, bodyHeight: 0.1 }
  const design = { ...heading, ...sentence }
  const both = { title: '1. Savings come first', body: 'Move 20 over.', design }
  const [before, alone] = openStoredSlides([both, { ...both, body: '' }])
  const context = sizingContext()
  const inWideFont = (slide: Slide) => changeFont(slide, 'bungee', 400, context)
  const inBox = (slide: Slide) => setElementLook(slide, 'title', { look: 'tiktok-box' }, context)
  for (const style of [inWideFont, inBox]) {
    expect(validateTextFrames(style(before!)).issues).toEqual([])
    expect(changeFont(style(before!), 'classic', 700, context).design).toMatchObject({ bodyY: 0.35 })
    expect(drawnTextSizing(context, style(alone!), 'title').fit.size).toBe(76)
  }
})

test('a photo that takes the place of another one is not cropped as that one was', () => {
  const crop = { x: 0.8, y: 0.2, zoom: 3 }
  const cropped = (imagePlacement: 'full' | 'none') =>
    withDesign({ ...slide!, image: '/media/new.jpg' }, { imagePlacement, imageCrop: crop }, null)
  for (const placement of ['full', 'none'] as const) {
    const { design } = showPhoto(cropped(placement))
    expect(design).toMatchObject({ imagePlacement: 'full', titleTextLook: 'tiktok-box' })
    expect(design).not.toHaveProperty('imageCrop')
  }
})

test('a new text can be read on a slide without a picture, whatever the theme', () => {
  const color = (design: object, image = '') => {
    const [empty] = openStoredSlides([{ title: '', body: '', image, design }])
    const layer = newTextLayer(empty!, { text: 'New', theme: 'photo', lightBehind: () => null })
    return layer.type === 'text' && layer.color
  }
  expect(color({ layout: 'centered' })).toBe('#ffffff')
  expect(color({ background: '#fbfaf6' })).toBe('#20214e')
  expect(color({ background: '#fbfaf6', ink: '#7a3b1d' })).toBe('#7a3b1d')
  expect(color({ layout: 'centered' }, '/media/kiln.jpg')).toBe('#20214e')
  // The cards of a template that has photos, too.
  const card = { background: '#eef3e6', ink: '#ffffff', imagePlacement: 'none' }
  expect(color(card, '/media/kiln.jpg')).toBe('#20214e')
  expect(color({ ...card, imagePlacement: 'full' }, '/media/kiln.jpg')).toBe('#ffffff')
})
