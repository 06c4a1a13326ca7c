import { describe, expect, test } from 'vitest'
import {
  generatedMediaDisclosure,
  imageBrief,
  localImage,
  observedSourceMetadata,
  sourceSnapshot,
  sourceSocialCopyGuidance,
} from './source-snapshot.ts'

test('only a file name directly in the media store is a local image', () => {
  expect(localImage('/media/a-1.png')).toBe('/media/a-1.png')
  for (const address of [
    '/ui/a.png',
    'https://cdn.example/media/a.png',
    '/media/a/b.png',
    '/media/',
    '/media/a.png\n',
    7,
    null,
  ]) {
    expect(localImage(address)).toBe('')
  }
})

test('a snapshot keeps what was captured and survives being read again', () => {
  const post = {
    id: '7123456789',
    url: 'https://example.com/p',
    handle: 'creator',
    caption: 'Guten Morgen #Kaffee #neu',
    views: 1200,
    notes: 'Starker Einstieg',
    raw: { tags: ['#kaffee', ' Morgen ', '', 7], sound: { id: '99', title: '' } },
    files: [
      { index: 1, url: '/media/7123456789-1.jpg' },
      { index: 2, url: 'https://cdn.example/2.jpg' },
    ],
    secret: 'not taken',
  }
  const snapshot = sourceSnapshot(post)
  expect(snapshot).toEqual({
    id: '7123456789',
    url: 'https://example.com/p',
    handle: 'creator',
    caption: 'Guten Morgen #Kaffee #neu',
    views: 1200,
    likes: null,
    analysis: 'Starker Einstieg',
    blueprint: null,
    sourceMetadata: {
      caption: 'Guten Morgen #Kaffee #neu',
      title: '',
      hashtags: ['#kaffee', 'Morgen', '#neu'],
      music: { trackId: '99' },
      format: null,
    },
    files: [
      { index: 1, url: '/media/7123456789-1.jpg' },
      { index: 2, url: '' },
    ],
  })
  expect(observedSourceMetadata(snapshot)).toEqual(snapshot?.sourceMetadata)
  expect(sourceSnapshot(null)).toBeNull()
})

test('20 listed hashtags count, and all of the caption', () => {
  const hashtags = Array.from({ length: 25 }, (_, n) => `#tag${n}`)
  const observed = observedSourceMetadata({ hashtags, caption: '#eins #TAG3 #zwei' }).hashtags
  expect(observed).toEqual([...hashtags.slice(0, 20), '#eins', '#zwei'])
})

describe('disclosure of generated images', () => {
  const cases = [
    { records: [], status: 'unknown', provenance: null },
    { records: [{ generator: 'camera' }], status: 'unknown', provenance: null },
    { records: [{ native: true }], status: 'known', provenance: 'native Codex ImageGen' },
    {
      records: [{ provenance: { generator: 'codex-native-imagegen' } }, { generator: 'provider-imagegen' }],
      status: 'known',
      provenance: 'commercial AI image generation',
    },
  ]
  for (const { records, status, provenance } of cases) {
    test(`${JSON.stringify(records)} is ${status}`, () =>
      expect(generatedMediaDisclosure(records)).toMatchObject({ status, provenance }))
  }
})

test('the image brief names the observed look unless the user chose a style', () => {
  const slide = {
    title: 'Kaffee am Fenster',
    body: 'Ruhe',
    design: {
      textZone: 'top',
      background: '#112233',
      imageStyle: {
        medium: 'film photo',
        lighting: 'soft',
        palette: ['#aabbcc', '#001122'],
        avoid: ['text'],
      },
    },
  }
  const observed = imageBrief(slide, 1, 'Acme')
  expect(observed).toContain('9:16 film photo, soft background for slide 2 of a carousel for Acme.')
  expect(observed).toContain('Visual subject: Kaffee am Fenster Context: Ruhe Use only this observed palette')
  expect(observed).toContain(
    '#aabbcc, #001122. Avoid: text. Use this abstract visual structure: leave the top',
  )
  expect(imageBrief(slide, 1, 'Acme', 'Natural UGC photo')).toContain('9:16 Natural UGC photo background')

  const plain = imageBrief({ title: 'A', body: '' }, 0, 'Acme')
  expect(plain).toContain('9:16 Editorial photo background for slide 1')
  expect(plain).not.toMatch(/palette|Avoid|structure/)
})

test('social copy prefers the music that was heard, and names the language of the draft', () => {
  const heard = { trackId: '99', title: 'Calm' }
  const guidance = sourceSocialCopyGuidance(
    { caption: 'Hallo #tag', raw: { music: heard } },
    { language: 'fr' },
  )
  expect(guidance).toMatchObject({
    sourceHashtags: ['#tag'],
    musicPreference: { mode: 'same-if-available-else-similar', sourceTrack: heard },
  })
  expect(guidance.instruction).toContain('French')
  expect(sourceSocialCopyGuidance(null)).toMatchObject({
    musicPreference: { mode: 'similar-if-available', sourceTrack: null, status: 'selection-required' },
  })
})
