import { afterEach, beforeEach, describe, expect, test } from 'vitest'
import { getCurrentLocale, setCurrentLocale } from '../../locales/translate.ts'
import { OWN_SUBJECT, withPlannedWords } from '../creator/picture-scene.ts'
import {
  displayDate,
  displayRelativeDate,
  draftContentState,
  draftDisplayTitle,
  draftSearchText,
} from './draft-presentation.ts'

const before = getCurrentLocale()
beforeEach(() => setCurrentLocale('de'))
afterEach(() => setCurrentLocale(before))

describe('the title a draft is listed under', () => {
  const titles = [
    {
      draft: { title: 'Eigene VERSION', slides: [{ title: '[[#ff0000|Fünf]] Tipps' }] },
      shows: 'Fünf Tipps',
    },
    {
      draft: { title: 'My version · Progress so far', firstTitle: 'Less is more' },
      shows: 'My version · Progress so far',
    },
    { draft: { title: 'Neuer Entwurf', slides: [{ title: '' }] }, shows: 'Neuer Entwurf' },
    { draft: { title: ' Die *besten* Tipps  #3 ', slides: [] }, shows: 'Die besten Tipps 3' },
    {
      draft: {
        title: 'Unbenannt',
        slides: [{ title: '', layers: [{ type: 'text', text: 'Tomaten ziehen' }] }],
      },
      shows: 'Tomaten ziehen',
    },
    { draft: { title: 'Unbenannt', slides: [{ title: '' }] }, shows: 'Unbenannter Entwurf' },
  ]
  for (const { draft, shows } of titles) {
    test(`is "${shows}"`, () => expect(draftDisplayTitle(draft)).toBe(shows))
  }
})

test('recent days have names, even over midnight', () => {
  const justAfterMidnight = new Date(2026, 9, 25, 0, 1)
  const relative = (...day: [number, number, number, number]) =>
    displayRelativeDate(new Date(...day), justAfterMidnight)
  expect(relative(2026, 9, 25, 0)).toBe('Heute')
  expect(relative(2026, 9, 24, 23)).toBe('Gestern')
  expect(relative(2026, 9, 26, 9)).toBe('26.10.2026')
  expect(displayRelativeDate('bald')).toBe('Datum nicht erfasst')
  expect(displayDate(undefined)).toBe('Datum nicht erfasst')
  expect(displayDate(new Date(2026, 9, 25, 9, 5))).toBe('25.10.26, 09:05')
  setCurrentLocale('en')
  expect(relative(2026, 2, 4, 9)).toBe('03/04/2026')
})

describe('what a draft lacks', () => {
  const text = { title: 'Titel' }
  const ownSubject = { ...text, body: '', imagePrompt: `${OWN_SUBJECT}. Scene: Meer` }
  const states = [
    { draft: {}, detail: 'Noch keine Slides' },
    { draft: { slides: [text, {}, { body: ' ' }] }, detail: '2 leere Slides' },
    { draft: { slides: [{ layers: [{ type: 'icon' }] }] }, detail: 'Texte ohne Hintergrundbilder' },
    {
      draft: { slides: [{ layers: [{ type: 'text', text: 'x', visible: false }] }] },
      detail: '1 leere Slide',
    },
    { draft: { slides: [{ ...text, imagePrompt: 'Meer' }] }, detail: '1 geplantes Bild fehlt' },
    { draft: { slides: [withPlannedWords(ownSubject)] }, detail: 'Texte ohne Hintergrundbilder' },
    {
      draft: { image: '/media/a.png', slides: [{ ...text, imagePrompt: 'Meer' }] },
      detail: 'Vor Veröffentlichung ansehen',
    },
  ]
  for (const { draft, detail } of states) {
    test(detail, () => expect(draftContentState(draft).detail).toBe(detail))
  }
})

test('a draft is found by every word on its slides', () => {
  const layers = [
    { type: 'text', text: '[[#ff0000|BUNT]]' },
    { type: 'icon', text: 'nicht' },
  ]
  const text = draftSearchText({ title: 'Titel', brand: 'Acme', slides: [{ title: 'Äpfel', layers }] })
  for (const word of ['titel', 'acme', 'äpfel', 'bunt']) expect(text).toContain(word)
  expect(text).not.toContain('nicht')
})
