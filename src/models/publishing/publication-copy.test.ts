import { createHash } from 'node:crypto'
import { describe, expect, test } from 'vitest'
import { measureCaption } from './caption-length.ts'
import { CHANNEL_CAPABILITIES } from './channel-capabilities.ts'
import { captionPreview, PREVIEW_TARGETS, previewTargets, safeRect } from './preview-targets.ts'
import {
  composeCaption,
  copySourceContent,
  copySourceHash,
  legacyPublishCopyView,
  parseHashtags,
  reviewedCopyHash,
  splitCaptionHashtags,
  uniqueCaptionHashtags,
} from './publication-copy.ts'

describe('hashtags', () => {
  const typed: [given: string | string[], hashtags: string[]][] = [
    ['#a b, #c', []],
    ['#summer vibes, #beach', ['#summer', '#vibes', '#beach']],
    [
      ['#Sommer', 'sommer', 'Strand'],
      ['#Sommer', '#Strand'],
    ],
    ["über-cool A++ x_y 12 don't", ['#über', '#cool', '#x_y', '#12', '#don']],
    ['#crème'.normalize('NFD'), ['#crème']],
    ['Kund:innen, #Patient*innen, Bäcker/-in', ['#KundInnen', '#PatientInnen', '#BäckerIn']],
    ['#नमस्ते #กาแฟดี 1️⃣', ['#नमस्ते', '#กาแฟดี']],
    ['x'.repeat(65), [`#${'x'.repeat(60)}`, '#xxxxx']],
  ]
  for (const [given, hashtags] of typed) {
    test(`${JSON.stringify(given)} gives ${hashtags.length}`, () => {
      expect(parseHashtags(given)).toEqual(hashtags)
    })
  }

  test('no caption takes more than thirty', () => {
    const words = Array.from({ length: 31 }, (_, index) => `wort${index}`)
    expect(parseHashtags(words)).toHaveLength(30)
  })

  test('only whole lines of hashtags leave the caption', () => {
    expect(splitCaptionHashtags('Text\r\n\r\n#a #bb\r\n#cc, #dd')).toEqual({
      body: 'Text',
      hashtags: ['#bb', '#cc', '#dd'],
    })
    expect(splitCaptionHashtags('Mit #inline\nEnde')).toEqual({ body: 'Mit #inline\nEnde', hashtags: [] })
    expect(splitCaptionHashtags('Text\n#ende.')).toEqual({ body: 'Text\n#ende.', hashtags: [] })
    expect(splitCaptionHashtags('नमस्ते\n#नमस्ते')).toEqual({ body: 'नमस्ते', hashtags: ['#नमस्ते'] })
  })

  test('a repeated one disappears with its gap', () => {
    expect(uniqueCaptionHashtags('#A x #a  y #A\nz')).toBe('#A x y\nz')
  })

  test('the caption gets those it does not hold yet', () => {
    expect(composeCaption('Am Meer #Sun', '#sun #sea')).toBe('Am Meer #Sun\n\n#sea')
    const fromPdf = 'Zum Frühstück #Käse'.normalize('NFD')
    expect(composeCaption(fromPdf, '#käse #tee')).toBe(`${fromPdf}\n\n#tee`)
    expect(composeCaption('', ['#sea'])).toBe('#sea')
    expect(composeCaption(' Am  Meer ')).toBe('Am Meer')
  })

  test.each([
    ['Guter #Tee. #Tee braucht #Tee-Zeit.', 'Guter #Tee. Tee braucht Tee-Zeit.'],
    [
      'Mehr #Tee!\n#Tee, der wärmt: Wir lieben „#Tee“ und #Tee.',
      'Mehr #Tee!\nTee, der wärmt: Wir lieben „Tee“ und Tee.',
    ],
    // Lists of hashtags lose what repeats.
    ['Mehr #Tee heute #kanne #tee #tasse', 'Mehr #Tee heute #kanne #tasse'],
    ['#tee #kanne  #tee Folge uns', '#tee #kanne Folge uns'],
  ])('a sentence keeps all its words: %s', (typed, posted) => {
    expect(composeCaption(typed)).toBe(posted)
  })
})

test('older copy suggests five hashtags, those of TikTok first', () => {
  const view = legacyPublishCopyView({
    captions: { instagram: 'I\n#i1 #i2 #i3', tiktok: 'T\n#t1 #t2 #t3' },
    music: 'ruhig',
  })
  expect(view).toMatchObject({
    publishCopy: { instagram: 'I', tiktok: 'T', hashtags: ['#t1', '#t2', '#t3', '#i1', '#i2'] },
    musicPreference: 'ruhig',
  })
  expect(legacyPublishCopyView(null).status).toBe('idle')
})

describe('the hash of reviewed copy', () => {
  const draft = { title: 'Titel', language: 'de', slides: [{ title: 'Eins', body: 'Zwei' }] }

  test('covers exactly the visible texts and facts of the draft', () => {
    expect(copySourceContent({ ...draft, brand: null, source: { sourceMetadata: { b: 1, 2: 'x' } } })).toBe(
      '{"policyRevision":"topical-or-observed-hashtags-v5","title":"Titel","brand":null,"language":"de","sourceMetadata":{"2":"x","b":1},"slides":[{"title":"Eins","body":"Zwei"}]}',
    )
  })

  test('is the same for interface and service, and colours do not change it', async () => {
    const coloured = { ...draft, slides: [{ title: '[[#ff0000|Eins]]', body: 'Zwei' }] }
    const digits = createHash('sha256').update(copySourceContent(draft)).digest('hex')
    expect(await reviewedCopyHash(coloured)).toBe(digits)
    expect(copySourceHash(draft)).toBe(digits)
    expect(copySourceHash({ ...draft, slides: [{ title: 'Eins', body: 'Drei' }] })).not.toBe(digits)
  })
})

test('a channel counts captions its own way, and bytes where it has a second bound', () => {
  const family = '👨‍👩‍👧‍👦'
  const { bluesky, instagram } = CHANNEL_CAPABILITIES
  expect(measureCaption(family.repeat(100), bluesky.caption)).toMatchObject({ length: 100, tooLong: false })
  expect(measureCaption(family.repeat(300), bluesky.caption)).toMatchObject({ length: 300, tooLong: true })
  expect(measureCaption('x'.repeat(301), bluesky.caption).tooLong).toBe(true)
  expect(measureCaption('x'.repeat(59), instagram.caption).tooShort).toBe(true)
})

describe('the preview of a platform', () => {
  const tiktok = PREVIEW_TARGETS.tiktok
  const folds: [name: string, caption: string, visible: number][] = [
    ['a short caption stays whole', 'x'.repeat(80), 80],
    ['a word without end is cut', 'x'.repeat(100), 80],
    ['the last space before the fold is used', `${'x'.repeat(60)} ${'x'.repeat(60)}`, 60],
    ['unless it hides too much', `${'x'.repeat(40)} ${'x'.repeat(60)}`, 80],
    ['a line break folds at once', 'Kurz\nlang', 4],
  ]
  for (const [name, caption, visible] of folds) {
    test(name, () => expect(captionPreview(caption, tiktok).visible).toHaveLength(visible))
  }

  test('counts what no post can hold', () => {
    const preview = captionPreview('x'.repeat(2300), PREVIEW_TARGETS['instagram-carousel'])
    expect(preview).toMatchObject({ length: 2300, limit: 2200, overLimit: 100 })
  })

  test('leaves free what the controls cover', () => {
    expect(safeRect(PREVIEW_TARGETS['instagram-carousel'])).toEqual({
      x: 54,
      y: 68,
      width: 972,
      height: 1215,
    })
  })

  test('has a tab for each selected channel, always in one order', () => {
    const tabs = previewTargets({
      channels: ['instagram', 'tiktok'],
      youtubeEnabled: true,
      instagramMediaType: 'reel',
    })
    expect(tabs.map(({ id }) => id)).toEqual(['tiktok', 'instagram-reel', 'youtube'])
    expect(previewTargets().map(({ id }) => id)).toEqual(['tiktok'])
  })
})
