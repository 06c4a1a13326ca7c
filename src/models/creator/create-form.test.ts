/*
 * Pins down what the create form offers for a given input, and the small rules for costs, photo
 * order and photo source beside it. The form cases sit in one table that a loop turns into tests,
 * so a new rule usually needs just another row. The functions are called directly with plain
 * values, without a screen or a provider.
 */
import { describe, expect, test } from 'vitest'
import {
  collectionPhotoOrder,
  createFormState,
  estimateCostUsd,
  photoSource,
  slidePhotos,
  usageLine,
} from './create-form.ts'

describe('the form', () => {
  const topic = 'Ruhiger Abend'
  // Each row holds a test name, the input and the part of the state that matters. Fields left out
  // of the input take their defaults: 6 slides, AI on, key status unknown. That is why one idea
  // costs 1 text call and 6 images, and three variants cost 3 and 18. The rows also cover the
  // limits: 9 slides without AI become 5, and in a template 0 becomes 6 and 12 becomes 10.
  const forms: [name: string, input: Parameters<typeof createFormState>[0], shows: object][] = [
    [
      'plans a storyboard before any image is paid for',
      { topic },
      {
        usage: { textCalls: 1, images: 6 },
        primary: { action: 'create-images', label: 'Storyboard planen', disabled: false },
      },
    ],
    [
      'makes three variants at once',
      { topic, variants: true },
      {
        series: 3,
        usage: { textCalls: 3, images: 18 },
        primary: { label: '{count} Varianten erstellen', values: { count: 3 } },
      },
    ],
    [
      'rewrites texts once, whatever the switch for variants says',
      { topic, mode: 'rewrite', variants: true },
      { series: 1, usage: { textCalls: 1, images: 0 }, primary: { action: 'rewrite' } },
    ],
    [
      'asks for a key before it asks for an idea',
      { keyStatus: 'unavailable' },
      {
        needsKey: true,
        primary: { action: 'connect-ai', reason: null, disabled: false },
        secondary: { action: 'offline' },
      },
    ],
    [
      'works without AI in small',
      { topic, ai: false, slideCount: 9, keyStatus: 'missing' },
      { slideCount: 5, primary: { action: 'offline', disabled: false } },
    ],
    [
      'cannot create away from the Mac',
      { topic, cloud: true },
      { primary: { disabled: true, reason: 'Erstellen geht in Radarez auf deinem Mac.' } },
    ],
    [
      'asks AI for no pictures while own photos are on their way',
      { topic, awaitsPhotos: true },
      { primary: { disabled: true, reason: 'Bilder werden hochgeladen' } },
    ],
    [
      'needs photos in the chosen collection',
      { topic, photos: 'collection' },
      {
        usage: { images: 0 },
        primary: { action: 'create-text', reason: 'Füge zuerst Fotos zu deiner Sammlung hinzu.' },
      },
    ],
    [
      'needs none for a look without photos',
      { topic, photos: 'collection', style: 'notes' },
      { primary: { reason: null } },
    ],
    [
      'waits while a creation starts',
      { busy: true },
      { primary: { label: 'Entwurf entsteht …', disabled: true, reason: null } },
    ],
    [
      'opens the example of a template without an idea',
      { template: true, slideCount: 0 },
      { slideCount: 6, usage: null, primary: { action: 'template-example', disabled: false } },
    ],
    [
      'writes into a template',
      { template: true, topic, slideCount: 12 },
      { slideCount: 10, usage: { textCalls: 1, images: 0 }, primary: { action: 'template' } },
    ],
    [
      'begins nothing with a template that was deleted',
      { template: true, templateGone: true, topic, keyStatus: 'missing' },
      {
        primary: { action: 'template', disabled: true, reason: 'Diese Vorlage ist nicht mehr verfügbar.' },
        secondary: null,
      },
    ],
    [
      'leaves the remix brief its own button',
      { mode: 'source', topic },
      { primary: { action: 'none', disabled: true, reason: null } },
    ],
  ]
  for (const [name, input, shows] of forms) {
    // toMatchObject compares the named fields only, so a row stays valid when the state gains
    // others.
    test(name, () => expect(createFormState(input)).toMatchObject(shows))
  }
})

test('costs are told as they are or not at all', () => {
  // 3 × 0.004 + 18 × 0.04 = 0.732, rounded to cents.
  expect(estimateCostUsd({ textCalls: 3, images: 18 }, { text: 0.004, image: 0.04 })).toBe(0.73)
  expect(estimateCostUsd({ textCalls: 0, images: 0 }, { text: 1, image: 1 })).toBeNull()
  expect(usageLine({ textCalls: 0, images: 0 })).toBeNull()
  // With photos from a collection the line names text calls alone, so values has no images.
  expect(usageLine({ textCalls: 1, images: 0 }, 'key', { collection: true })?.values).toEqual({ text: 1 })
})

test('photos not shown yet come first, then those shown longest ago', () => {
  // The second 'a' and the empty URL must both drop out.
  const items = ['a', 'b', 'c', 'a', ''].map((url) => ({ url }))
  const order = collectionPhotoOrder(items, { b: 5, c: 2 })
  // 'a' has no recorded use and leads; 'c' with 2 was shown before 'b' with 5.
  expect(order).toEqual(['a', 'c', 'b'])
  // Three photos for five slides: the fourth slide starts over with 'a'.
  expect(slidePhotos(order, 5)).toEqual(['a', 'c', 'b', 'a', 'c'])
  expect(slidePhotos([], 5)).toEqual([])
})

test('only a named collection replaces generated images', () => {
  expect(photoSource({ photos: { source: 'collection', collectionId: 'ic-1' } })).toBe('collection')
  // Without a collectionId the choice doesn't count, and the defaults lead to AI.
  expect(photoSource({ photos: { source: 'collection' } })).toBe('ai')
  expect(photoSource(null, { generateImages: false })).toBe('text')
})
