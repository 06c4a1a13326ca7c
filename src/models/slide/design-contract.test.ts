import { describe, expect, test } from 'vitest'
import { AppError } from '../core/app-error.ts'
import { normalizeLayers, normalizeNativeTypography, normalizeReferenceDesign } from './design-contract.ts'

describe('slide design', () => {
  test('is stored in a fixed order, rounded, without empty fields', () => {
    const design = {
      titleFontSize: 33.456,
      background: '#ABCDEF',
      textX: 0.123456,
      ink: null,
      titleTextLook: 'none',
      imageCrop: { x: 1.4, y: -0.2, zoom: 7 },
      bodyLookAmount: 1,
    }
    expect(JSON.stringify(normalizeReferenceDesign(design))).toBe(
      '{"background":"#ABCDEF","titleFontSize":33.46,"textX":0.1235,"bodyLookAmount":1,"imageCrop":{"x":1,"y":0,"zoom":5}}',
    )
    expect(normalizeReferenceDesign(null)).toBeNull()
    expect(
      normalizeReferenceDesign({ titleFontSize: 160, titleRotation: -180, titleAlign: 'right' }),
    ).toBeTruthy()
  })

  const refused: [unknown, string][] = [
    [[], 'Ungültige Slide-Gestaltung.'],
    [{ align: 'right' }, 'Ungültige Textausrichtung.'],
    [{ layout: 'x' }, 'visual.layout muss editorial, glass oder centered sein.'],
    [{ titleFontSize: 160.5 }, 'Ungültige Schriftgröße.'],
    [{ bodyFontSize: '40' }, 'Ungültige Schriftgröße.'],
    [{ titleRotation: -180.01 }, 'Ungültige Textdrehung.'],
    [{ progressCount: 36 }, 'Ungültige Fortschrittsanzeige.'],
    [{ imageCrop: { x: 0.5, y: 0.5 } }, 'Ungültiger Bildausschnitt.'],
    [{ imageCrop: { x: 0.5, y: 0.5, zoom: 1, tilt: 0 } }, 'Ungültiger Bildausschnitt.'],
    [
      { later: 1, titleTextLook: 'neon' },
      'visual.titleTextLook ist ungültig ("neon"); erlaubt: none, tiktok-classic, tiktok-box, tiktok-plain, tiktok-bar.',
    ],
    [{ ink: '#000000', later: null }, 'visual.later ist kein unterstütztes Gestaltungsfeld.'],
  ]
  for (const [design, message] of refused) {
    test(`${JSON.stringify(design)} is refused`, () => {
      expect(() => normalizeReferenceDesign(design)).toThrow(new AppError(message))
    })
  }
})

describe('layers', () => {
  test('texts are stored as they are drawn', () => {
    const [plain, boxed] = normalizeLayers([
      {
        type: 'text',
        x: '0.5',
        size: 300,
        weight: 450.5,
        color: 'red',
        look: 'tiktok-plain',
        boxColor: '#ABCDEF',
      },
      {
        type: 'text',
        text: 7,
        weight: 950,
        look: 'tiktok-box',
        boxColor: '#ABCDEF',
        lookAmount: 2.6,
        later: 1,
      },
    ])
    expect(plain).toMatchObject({ id: 'layer-1', x: 0.1, size: 160, weight: 400, color: '#ffffff' })
    expect(plain).not.toHaveProperty('boxColor')
    expect(boxed).toMatchObject({ text: '7', weight: 900, boxColor: '#ABCDEF', lookAmount: 2 })
    expect(boxed).not.toHaveProperty('later')
  })

  const icon = { type: 'icon', name: 'heart', color: '#000000' }
  const refused: [string, unknown, string][] = [
    ['too many', Array(21).fill({ type: 'text' }), 'Ungültige Ebenenstruktur.'],
    ['no layer', [[]], 'Ungültige Ebene.'],
    ['an id twice', [{ ...icon, id: 'layer-2' }, icon], 'Ebenen-IDs müssen eindeutig sein.'],
    ['an unknown type', [{ type: 'video' }], 'Ungültiger Ebenentyp.'],
    ['a layer out of range', [{ type: 'text', x: 0.98 }], 'Ungültige Ebenenposition.'],
    ['a layer over the edge', [{ type: 'text', x: 0.5, width: 0.6 }], 'Ebene liegt außerhalb der Slide.'],
    ['an unknown icon', [{ ...icon, name: 'rocket' }], 'Unbekanntes Bibliotheks-Icon.'],
    ['an icon without colour', [{ ...icon, color: undefined }], 'Ungültige Icon-Farbe.'],
    ['a line without colour', [{ type: 'line' }], 'Ungültige Linienfarbe.'],
    ...[
      'https://example.org/a.png',
      'data:image/gif;base64,AAAA',
      '/media/a b.png',
      '/media/../a.png',
      undefined,
    ].map((src): [string, unknown, string] => [
      `a picture from ${src}`,
      [{ type: 'image', src }],
      'Bildebenen dürfen nur lokale Medien oder sichere Data-URLs verwenden.',
    ]),
  ]
  for (const [name, layers, message] of refused) {
    test(`${name} is refused`, () => expect(() => normalizeLayers(layers)).toThrow(new AppError(message)))
  }
})

test('the typography of an older theme slide is checked by name', () => {
  expect(normalizeNativeTypography({ titleFontSize: 22.5, bodyColor: null })).toEqual({ titleFontSize: 23 })
  expect(normalizeNativeTypography(null)).toBeUndefined()
  const path = 'slides[0].nativeTypography'
  const refused: [unknown, string][] = [
    ['x', `${path} muss ein Objekt sein.`],
    [{ titleFontSize: 21.9 }, `${path}.titleFontSize ist eine ungültige Schriftgröße.`],
    [{ lineHeight: 1 }, `${path}.lineHeight ist kein unterstütztes Gestaltungsfeld.`],
  ]
  for (const [typography, message] of refused) {
    expect(() => normalizeNativeTypography(typography, path)).toThrow(new AppError(message))
  }
})
