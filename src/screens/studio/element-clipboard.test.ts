import { expect, test } from 'vitest'
import type { Slide } from '../../models/slide/slide-types.ts'
import { elementsPayload } from './element-clipboard.ts'

test('a copied heading has the weight and the capitals that its slide shows', () => {
  const slide = { title: 'Straße', body: 'Text', design: { titleTextTransform: 'uppercase' }, layers: [] }
  const copied = elementsPayload(slide as unknown as Slide, ['title', 'body'])
  expect(copied?.items).toMatchObject([
    { text: 'STRASSE', weight: 700 },
    { text: 'Text', weight: 400 },
  ])
})
