import { expect, test, vi } from 'vitest'
import { sizingContext } from '../../models/slide/sizing-context.ts'
import type { Slide } from '../../models/slide/slide-types.ts'
import { createTyping, writeElementText } from './element-texts.ts'
import { createOpenDeck, type EditorHost } from './open-deck.ts'

vi.mock('../../render/page-fonts.ts', () => ({ measureContext: sizingContext }))

test('the frame of a heading stays as high with every letter that is typed', () => {
  const design = { titleHeight: 0.06, titleFontSize: 60 }
  let slide: Slide = { title: 'To', body: '', image: '', imagePrompt: '', design, layers: [] }
  const heights = ['Ton', 'Ton w', 'Ton wi', 'Ton wie'].map((title) => {
    slide = writeElementText(slide, 'title', title)
    return slide.design?.titleHeight
  })
  expect(new Set(heights).size).toBe(1)
})

test('a letter that is typed and deleted again leaves the slide as it was', () => {
  // Frames of templates are higher than their texts.
  const slide = {
    title: 'To',
    body: 'Be',
    image: '',
    imagePrompt: '',
    design: { titleHeight: 0.2 },
    layers: [],
  }
  const props = {
    slides: [slide] as Slide[],
    slideIndex: 0,
    setSlides(change: (slides: Slide[]) => Slide[]) {
      props.slides = change(props.slides)
    },
  }
  const deck = createOpenDeck({ props: () => props } as unknown as EditorHost)
  const typeText = createTyping(deck)
  for (const title of ['Ton', 'Tone', 'Ton', 'To']) typeText('title', title)
  expect(deck.slide()).toEqual(slide)

  typeText('title', 'Ton')
  deck.changeSlide((current) => ({ ...current, body: 'Not be' }))
  typeText('title', 'To')
  expect(deck.slide()).toMatchObject({ title: 'To', body: 'Not be' })
})

test('a text below a heading that stood alone is as readable as that', () => {
  const design = { titleColor: '#1a1a1a', ink: '#ffffff', bodyVisible: false }
  const slide: Slide = { title: 'Carrots', body: '', image: '', imagePrompt: '', design, layers: [] }
  expect(writeElementText(slide, 'body', 'And hummus').design).toMatchObject({
    bodyVisible: true,
    bodyColor: '#1a1a1a',
  })
  const styled = { ...slide, design: { ...design, bodyColor: '#5f6368' } }
  expect(writeElementText(styled, 'body', 'And hummus').design?.bodyColor).toBe('#5f6368')
})
