import { expect, test } from 'vitest'
import { AppError } from '../core/app-error.ts'
import {
  needsContentReanalysis,
  needsReferenceReanalysis,
  needsStyleReanalysis,
  normalizeImageStyle,
  normalizeSourceContent,
  STYLE_CORE,
} from './source-analysis.ts'

const content = {
  sourceLanguage: ' English ',
  meaning: 'Bedeutung',
  naturalTranslation: 'Übersetzung',
  uncertainty: '',
  intent: 'hook',
}
const imageStyle = Object.fromEntries(
  STYLE_CORE.map((key) => [key, key === 'palette' ? ['#ffffff'] : 'Foto']),
)

test('an observed image style is stored trimmed, a longer palette refused', () => {
  expect(normalizeImageStyle({ medium: ' Linolschnitt ', palette: [' warm '], confidence: 0.876 })).toEqual({
    medium: 'Linolschnitt',
    palette: ['warm'],
    confidence: 0.88,
  })
  const refused: [unknown, string][] = [
    [[], 'Ungültiger Bildstil.'],
    [{ medium: ' ' }, 'Ungültiger Bildstil.'],
    [{ palette: Array(9).fill('warm') }, 'Ungültige Stilpalette.'],
    [{ mood: 'x' }, 'Unbekanntes Bildstilfeld.'],
  ]
  for (const [style, message] of refused)
    expect(() => normalizeImageStyle(style)).toThrow(new AppError(message))
})

test('the meaning of a slide needs everything but its visible words', () => {
  expect(normalizeSourceContent(content)).toEqual({
    ...content,
    sourceLanguage: 'English',
    visibleText: null,
  })
  const refused: [object, string][] = [
    [{ ...content, meaning: undefined }, 'Ungültige Inhaltsbedeutung.'],
    [{ ...content, intent: 'joke' }, 'Ungültige Inhaltsabsicht.'],
    [{ ...content, mood: 1 }, 'Unbekanntes Inhaltsfeld.'],
  ]
  for (const [value, message] of refused) {
    expect(() => normalizeSourceContent(value)).toThrow(new AppError(message))
  }
})

test('a template is read again while words or pictures are not understood', () => {
  const slide = { content: { ...content, visibleText: null }, imageStyle }
  expect(needsReferenceReanalysis({ imageStyle, slides: [slide] })).toBe(false)
  const unread = [undefined, {}, { slides: [] }, { slides: [{ content }] }, { slides: [slide, null] }]
  for (const blueprint of unread) expect(needsContentReanalysis(blueprint)).toBe(true)
  expect(needsStyleReanalysis({ slides: [slide] })).toBe(true)
  const withoutPalette = { ...slide, imageStyle: { ...imageStyle, palette: [] } }
  expect(needsStyleReanalysis({ imageStyle, slides: [withoutPalette] })).toBe(true)
})
