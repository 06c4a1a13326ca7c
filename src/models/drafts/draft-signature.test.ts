import { expect, test } from 'vitest'
import { draftSignature } from './draft-signature.ts'

const layer = { id: 'l1', type: 'text', text: 'Hello', x: 0.5, y: 0.5, width: 0.4 }
const slide = { title: 'Tea', body: '', layers: [layer] }
const draft = { title: 'Tea', format: 'Story', theme: 'paper', brand: 'Loma', slides: [slide] }

const changes = [
  { name: 'a slide text', other: { ...draft, slides: [{ ...slide, title: 'Coffee' }] }, counts: true },
  {
    name: 'the fourth decimal of a layer',
    other: { ...draft, slides: [{ ...slide, layers: [{ ...layer, x: 0.5001 }] }] },
    counts: true,
  },
  {
    name: 'the fifth decimal of a layer',
    other: { ...draft, slides: [{ ...slide, layers: [{ ...layer, x: 0.50001 }] }] },
    counts: false,
  },
  {
    name: 'an image from elsewhere',
    other: { ...draft, slides: [{ ...slide, image: 'blob:x' }] },
    counts: false,
  },
  { name: 'the caption', other: { ...draft, caption: 'New' }, counts: true },
  {
    name: 'the order of the keys',
    other: Object.fromEntries(Object.entries(draft).reverse()),
    counts: false,
  },
  { name: 'a default written out', other: { ...draft, language: 'de', idea: 'Tea' }, counts: false },
]
for (const { name, other, counts } of changes) {
  test(`${name} ${counts ? 'is' : 'is no'} change to save`, () =>
    expect(draftSignature(other) !== draftSignature(draft)).toBe(counts))
}

test('a title is compared as far as it is stored', () => {
  const titled = (title: string) => draftSignature({ ...draft, slides: [{ ...slide, title }] })
  expect(titled('a'.repeat(151))).toBe(titled('a'.repeat(150)))
})

test('a photo of the program is the same before and after the service copies it', () => {
  const showing = (image: string) => draftSignature({ ...draft, slides: [{ ...slide, image }] })
  expect(showing('/ui/starter/pets-1.jpg')).toBe(showing('/media/starter-pets-1-e1b3032817b9e2f3.jpg'))
  expect(showing('/ui/starter/pets-1.jpg')).not.toBe(showing('/ui/starter/pets-2.jpg'))
})
