import { expect, test } from 'vitest'
import type { JsonRecord } from '../core/json.ts'
import { mergeReference } from './capture-merge.ts'

const slides = (count: number, picture = 'p') =>
  Array.from({ length: count }, (_, n) => `https://cdn.example/${picture}${n}~tplv.jpeg`)

const stored: JsonRecord = {
  id: '1',
  caption: 'Lang',
  format: 'Liste',
  slides: slides(7),
  files: [{ index: 1, url: '/media/1-1.jpg' }],
  blueprint: { slides: [] },
  views: 5000,
  likes: 10,
  observedAt: '2026-10-20T00:00:00.000Z',
  raw: { metricKind: 'profile-views', capturedSlides: 7 },
}
const later = { id: '1', observedAt: '2026-10-21T00:00:00.000Z', raw: {} }

test('a look at the post page adds likes and never loses the views of the profile', () => {
  const merged = mergeReference(stored, {
    ...later,
    format: 'Unsortiert',
    caption: '',
    slides: [],
    views: null,
    likes: 99,
    raw: { metricKind: 'labelled-post-detail' },
  })
  expect(merged).toMatchObject({
    caption: 'Lang',
    format: 'Liste',
    views: 5000,
    likes: 99,
    slides: stored.slides,
    files: stored.files,
    raw: {
      viewsMetricKind: 'profile-grid',
      viewMetricKind: 'profile-grid',
      likesMetricKind: 'labelled-post-detail',
      likesObservedAt: later.observedAt,
    },
  })
})

test('a caption stays until another one is read', () => {
  const capture = { ...later, slides: slides(7) }
  expect(mergeReference(stored, { ...capture, caption: '' }).caption).toBe('Lang')
  expect(mergeReference(stored, { ...capture, caption: 'Neu' }).caption).toBe('Neu')
})

test('an older observation never replaces a newer one', () => {
  const before = {
    ...later,
    observedAt: '2026-10-01T00:00:00.000Z',
    views: 1,
    raw: { metricKind: 'profile-views' },
  }
  expect(mergeReference(stored, before).views).toBe(5000)
  expect(mergeReference(stored, { ...before, observedAt: stored.observedAt }).views).toBe(1)
})

test('saved originals stay with their pictures and go with them', () => {
  const capture = (pictures: string[]) => mergeReference(stored, { ...later, slides: pictures })
  expect(capture(slides(4))).toMatchObject({ slides: stored.slides, files: stored.files })
  expect(capture(slides(9))).toMatchObject({ slides: slides(9), files: stored.files })
  expect(capture(slides(7, 'other'))).toMatchObject({ files: [], blueprint: null })
})
