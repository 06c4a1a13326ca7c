import { describe, expect, test } from 'vitest'
import { CREATOR_FORMATS } from './creator-formats.ts'
import { CREATOR_STYLES } from './creator-looks.ts'
import { formatGuides } from './format-guides.ts'
import {
  matchStylePreset,
  presetCreateOptions,
  presetPhotoUrl,
  STYLE_GUIDES,
  STYLE_PRESETS,
  stylePresetById,
  suggestStylePreset,
} from './style-presets.ts'

describe('the preset that an idea asks for', () => {
  const ideas: [idea: string, preset: string, format: string | null][] = [
    ['POV: dein erster Tag', 'story', null],
    ['Mein Flur: Vorher / Nachher', 'story', 'Vorher/Nachher'],
    ['before or after breakfast', 'passend', null],
    ['Irrtümer über Schlaf', 'liste', 'Mythos & Wahrheit'],
    // A word that begins like a verse counts as one.
    ['Versicherung für Eltern', 'zitat', null],
    ['Unsere neue App', 'produkt', null],
    ['Packliste fürs Wochenende', 'notiz', null],
    ['5 Fehler beim Backen', 'liste', null],
    ['Abend am See', 'passend', null],
  ]
  for (const [idea, preset, format] of ideas) {
    test(`"${idea}" suggests ${preset}`, () => {
      expect(suggestStylePreset(idea)).toMatchObject({ preset: { id: preset }, format })
    })
  }

  test('blanks suggest nothing', () => expect(suggestStylePreset('  ')).toBeNull())
})

const options = [
  { given: { preset: 'liste', format: 'Checkliste', style: 'box' }, id: 'liste', adjusted: false },
  { given: { preset: 'liste', format: 'Tipp-Liste', style: 'editorial' }, id: 'liste', adjusted: true },
  { given: { format: 'Zitat-Stack', style: 'bold' }, id: 'zitat', adjusted: true },
  { given: { format: 'Erfunden', style: 'tiktok' }, id: 'passend', adjusted: false },
]
for (const { given, id, adjusted } of options) {
  test(`${JSON.stringify(given)} is ${adjusted ? 'an adjusted' : 'the'} preset ${id}`, () => {
    expect(matchStylePreset(given)).toMatchObject({ preset: { id }, adjusted })
  })
}

test('a preset in another structure takes that structure’s slide count', () => {
  const preset = stylePresetById('liste')
  expect(presetCreateOptions(preset)).toMatchObject({ format: 'Tipp-Liste', slideCount: 7 })
  expect(presetCreateOptions(preset, { format: 'POV-Story' })).toMatchObject({
    format: 'POV-Story',
    slideCount: 6,
  })
  expect(presetPhotoUrl(preset, { small: false })).toBe('/ui/starter/food-1.jpg')
  expect(presetPhotoUrl(stylePresetById('notiz'))).toBe('')
})

test('every look and format has its guide, and every preset names real ones', () => {
  const looks = CREATOR_STYLES.map(({ id }) => id)
  const formats = CREATOR_FORMATS.map(({ value }) => value)
  expect(Object.keys(STYLE_GUIDES).sort()).toEqual(looks.toSorted())
  expect(Object.keys(formatGuides).sort()).toEqual(formats.toSorted())
  for (const { style, format } of STYLE_PRESETS) {
    expect(looks).toContain(style)
    expect(formats).toContain(format)
  }
})
